import { useCallback, useEffect, useRef, useState, type RefObject } from 'react'
import { useStore } from 'zustand'
import { inBackground } from '../../lib/inBackground.ts'
import { useLatest } from '../../lib/useLatest.ts'
import type { ChatStore } from '../../store/chat/state.ts'
import type { RegisterApproval } from './approvals/ChatApprovalCard.tsx'
import { chatNow, useChat } from './useChat.ts'

const HIGHLIGHT_MS = 2500
/** The first messages of a long conversation take a while. */
const DRAWN_WITHIN_MS = 5000
/** Messages out of sight have an estimated height until the log comes near them, so that the first aim may miss. */
const AIMS = 12

export interface ApprovalFocusing {
  readonly highlighted: string | null
  readonly register: RegisterApproval
  /** Leads to an approval, in whatever conversation it stands. */
  readonly jump: (approvalId: string) => void
}

/** Brings approvals into view: when the user presses a link to one, and when a notification was clicked. */
export function useApprovalFocus(
  chatStore: ChatStore,
  projectId: string,
  connectedEpoch: RefObject<number | null>,
  /** The log is about to move to a card. It may do so several times, and the user may have opened something since the first. */
  onShow: (isFirst: boolean) => void,
): ApprovalFocusing {
  const cards = useRef(new Map<string, HTMLElement>())
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const frame = useRef(0)
  const [highlighted, setHighlighted] = useState<string | null>(null)
  const latestOnShow = useLatest(onShow)
  useEffect(
    () => () => {
      clearTimeout(timer.current)
      cancelAnimationFrame(frame.current)
    },
    [],
  )

  const register = useCallback<RegisterApproval>((approvalId, card) => {
    if (card) cards.current.set(approvalId, card)
    else cards.current.delete(approvalId)
  }, [])

  const show = useCallback(
    (approvalId: string, opened = false): void => {
      latestOnShow.current(true)
      const last = performance.now() + DRAWN_WITHIN_MS
      let aims = opened ? AIMS : 1
      const aim = (): void => {
        const card = cards.current.get(approvalId)
        if (card) {
          aims--
          // A miss near its end has the log follow again what comes.
          latestOnShow.current(false)
          scrollToMiddle(card, opened)
          setHighlighted(approvalId)
          clearTimeout(timer.current)
          timer.current = setTimeout(() => setHighlighted(null), HIGHLIGHT_MS)
        }
        if (aims > 0 && performance.now() <= last) frame.current = requestAnimationFrame(aim)
      }
      cancelAnimationFrame(frame.current)
      aim()
    },
    [latestOnShow],
  )

  const jump = useCallback(
    (approvalId: string): void => {
      const { approvals, activeConversationId } = chatNow(chatStore, projectId)
      const conversationId = approvals.find(({ id }) => id === approvalId)?.conversationId ?? null
      if (conversationId === null || conversationId === activeConversationId) {
        show(approvalId)
        return
      }
      latestOnShow.current(true)
      chatStore.focusApproval(projectId, approvalId, conversationId)
    },
    [chatStore, projectId, show, latestOnShow],
  )

  const request = useStore(chatStore.store, ({ focusApproval }) => focusApproval)
  const chat = useChat(chatStore, projectId, (now) => ({
    shown: now.activeConversationId,
    approvals: now.approvals,
    conversations: now.conversations,
    busy: now.loading || now.approvalsLoading || now.switchingConversation,
    synced: Math.min(now.historySyncedEpoch, now.approvalsSyncedEpoch),
  }))
  useEffect(() => {
    if (request?.projectId !== projectId) return
    // What an earlier connection has left may be out of date.
    if (connectedEpoch.current === null || chat.busy || chat.synced < connectedEpoch.current) return
    const { approvalId, nonce } = request
    const approval = chat.approvals.find(({ id }) => id === approvalId)
    const target = request.conversationId ?? approval?.conversationId ?? null
    if (target !== null && target !== chat.shown && chat.conversations.some(({ id }) => id === target)) {
      inBackground(chatStore.selectConversation(projectId, target))
      return
    }
    if (approval) show(approvalId, true)
    chatStore.clearFocusApproval(nonce)
  }, [request, chat, chatStore, projectId, connectedEpoch, show])

  return { highlighted, register, jump }
}

/** Moves the log only: `scrollIntoView` would also move whatever lies around it. */
function scrollToMiddle(card: HTMLElement, atOnce: boolean): void {
  const log = card.closest('[role=log]')
  if (!log) return
  const above = card.getBoundingClientRect().top - log.getBoundingClientRect().top
  const space = (log.clientHeight - card.offsetHeight) / 2
  const still = atOnce || matchMedia('(prefers-reduced-motion: reduce)').matches
  log.scrollTo({ top: log.scrollTop + above - Math.max(space, 12), behavior: still ? 'instant' : 'smooth' })
}
