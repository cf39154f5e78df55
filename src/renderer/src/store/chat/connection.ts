/*
 * Keeps a project's chat state in step with the core through three followers: one for the history,
 * one for schedules, one for approvals. The listeners are in place before the three requests go
 * out, so a change that comes while an answer is on its way is queued in that follower's
 * `waiting`. When the request is settled, the queue is merged in and `waiting` becomes null; from
 * then on events go straight to the state. The followers share `isOpen`, which turns answers away
 * once the connection has ended.
 */
import { errorText } from '../../../../shared/texts.ts'
import type { ChatApproval, ChatSchedule } from '../../../../shared/types.ts'
import type { Chats } from './chats.ts'
import { isConversationMissing, removeConversation } from './conversations.ts'
import { applyHistory, type HistoryEvent } from './history.ts'
import { applyClear, mergeIncomingMessages } from './messages.ts'
import {
  mergeChatApprovals,
  mergeChatConversations,
  mergeChatSchedules,
  orphanApprovalsFor,
  reconcileApprovalActions,
} from './rules.ts'

/**
 * Loads a project's chat and follows it until the returned function is called. What is announced before its list has
 * come waits, and is laid over the list. A list that can't be had keeps nothing waiting.
 */
export function connect(chats: Chats, projectId: string): () => void {
  const { on } = chats.api
  const before = chats.of(projectId)
  // Numbers this connection: after a stored epoch of 4 it is 5. The approvals write it to
  // `approvalsSyncedEpoch` when their list arrives, and the history hands it to applyHistory, so
  // data can be told apart by the connection it came with.
  const epoch = before.connectEpoch + 1
  let alive = true
  chats.past.note('connected', projectId)
  chats.patch(projectId, {
    messagesByConversation: {},
    loadedConversations: {},
    connectEpoch: epoch,
    loading: true,
    error: null,
    schedulesLoading: true,
    schedulesError: null,
    approvalsLoading: true,
    approvalsLoaded: false,
    approvalsError: null,
  })

  const isOpen = (): boolean => alive
  const approvals = followApprovals(chats, projectId, epoch, isOpen)
  const schedules = followSchedules(chats, projectId, isOpen)
  const history = followHistory(chats, projectId, epoch, isOpen)

  const unsubscribe = [
    on.chatChanged((message) => {
      if (message.projectId === projectId) history.announce({ kind: 'message', message })
    }),
    on.chatCleared((cleared) => {
      if (cleared.projectId !== projectId) return
      const conversationId = cleared.conversationId ?? null
      // Goes ahead of the history event, which may have to queue until the snapshot is there. The
      // approvals leave the conversation now in either case.
      approvals.detach(conversationId)
      history.announce({ kind: 'cleared', conversationId })
    }),
    on.chatConversationChanged((conversation) => {
      if (conversation.projectId === projectId) history.announce({ kind: 'conversation', conversation })
    }),
    on.chatConversationRemoved(({ projectId: of, conversationId }) => {
      if (of !== projectId) return
      approvals.detach(conversationId)
      history.announce({ kind: 'removed', conversationId })
    }),
    on.chatScheduleChanged((schedule) => {
      if (schedule.projectId === projectId) schedules.changed(schedule)
    }),
    on.chatScheduleRemoved(({ projectId: of, id }) => {
      if (of === projectId) schedules.removed(id)
    }),
    on.chatApprovalChanged((approval) => {
      if (approval.projectId === projectId) approvals.changed(approval)
    }),
  ]
  history.load(before.activeConversationId)
  schedules.load()
  approvals.load()

  return () => {
    // Ending the subscriptions stops events, but requests already sent still answer. With the flag
    // down their handlers return before they touch the state, which a newer connection may own by
    // then.
    alive = false
    for (const end of unsubscribe) end()
  }
}

function followHistory(chats: Chats, projectId: string, epoch: number, isOpen: () => boolean) {
  const { history } = chats.api.chat
  // Remembers which switch was current when this connection began. If the user picks a
  // conversation meanwhile, showConversation raises the number, `now` no longer equals `chosen`,
  // and applyHistory is told so through `switched`.
  const chosen = chats.switches.raise(projectId)
  // Marked before the request is sent, and kept for a second `ask`, so whatever is noted while
  // either answer is on its way counts as later than it.
  const asked = chats.past.now()
  let waiting: HistoryEvent[] | null = []

  const apply = (event: HistoryEvent): void => {
    switch (event.kind) {
      case 'message':
        // A message that is being sent brings its own conversation, and the text written meanwhile along with it.
        mergeIncomingMessages(chats, projectId, [event.message], { adopt: !chats.of(projectId).sending })
        return
      case 'cleared':
        applyClear(chats, projectId, event.conversationId)
        return
      case 'removed':
        removeConversation(chats, projectId, event.conversationId)
        return
      case 'conversation':
        // showConversation looks for this note when the connection's own history could not be had:
        // it keeps conversations announced since its request and leaves out those of an earlier
        // connection.
        chats.past.note('announced', event.conversation.id)
        chats.patch(projectId, {
          conversations: mergeChatConversations(chats.of(projectId).conversations, [event.conversation], projectId),
        })
    }
  }

  const ask = (wanted: string | null): void => {
    const answer = wanted === null ? history(projectId) : history(projectId, wanted)
    answer.then(
      (snapshot) => {
        if (!isOpen()) return
        const events = waiting ?? []
        waiting = null
        const switched = chats.switches.now(projectId) !== chosen
        applyHistory(chats, projectId, { snapshot, asked, events, epoch, wanted, switched })
      },
      (error: unknown) => {
        if (!isOpen()) return
        // The wanted conversation can have been deleted since it was last shown. The history is
        // then asked for without naming one, and `waiting` is left as it is, so events go on
        // queuing for the second answer. That call has `wanted` null and can't end up here again.
        if (wanted !== null && isConversationMissing(error)) {
          ask(null)
          return
        }
        const events = waiting ?? []
        waiting = null
        // The failure is recorded first, then the queued events are applied in the order they
        // came, so what was announced during the request is not lost with the list.
        chats.patch(projectId, { loading: false, loaded: false, error: errorText(error) })
        for (const event of events) apply(event)
      },
    )
  }

  return {
    load: (shown: string | null) => {
      // A conversation that openConversation left in `toOpen` wins over the one shown last. The
      // wish is deleted as it is read, so a later connection doesn't follow it again.
      const wanted = chats.toOpen.get(projectId) ?? shown
      chats.toOpen.delete(projectId)
      ask(wanted)
    },
    announce: (event: HistoryEvent) => {
      if (waiting) waiting.push(event)
      else apply(event)
    },
  }
}

type ScheduleEvent = { readonly changed: ChatSchedule } | { readonly removed: string }

function followSchedules(chats: Chats, projectId: string, isOpen: () => boolean) {
  let waiting: ScheduleEvent[] | null = []

  const withEvent = (schedules: readonly ChatSchedule[], event: ScheduleEvent): readonly ChatSchedule[] => {
    if ('changed' in event) return mergeChatSchedules(schedules, [event.changed], projectId)
    chats.past.note('removed', event.removed)
    return schedules.filter(({ id }) => id !== event.removed)
  }
  const settle = (list: readonly ChatSchedule[]): readonly ChatSchedule[] => {
    // Lays the queued events over the list in their order. With a list of s1 and s2 and a queued
    // removal of s1, the result is s2 alone. `waiting` is null afterwards, so `announce` patches
    // the state directly.
    const events = waiting ?? []
    waiting = null
    return events.reduce(withEvent, list)
  }
  const announce = (event: ScheduleEvent): void => {
    if (waiting) waiting.push(event)
    else chats.patch(projectId, { schedules: withEvent(chats.of(projectId).schedules, event) })
  }

  return {
    load: () => {
      chats.api.chat.schedules(projectId).then(
        (list) => {
          if (!isOpen()) return
          const schedules = settle(mergeChatSchedules([], list, projectId))
          chats.patch(projectId, { schedules, schedulesLoading: false, schedulesLoaded: true, schedulesError: null })
        },
        (error: unknown) => {
          if (!isOpen()) return
          // Without a list, the schedules already in the state serve as the base for the queued
          // events.
          const schedules = settle(chats.of(projectId).schedules)
          chats.patch(projectId, {
            schedules,
            schedulesLoading: false,
            schedulesLoaded: false,
            schedulesError: errorText(error),
          })
        },
      )
    },
    changed: (schedule: ChatSchedule) => announce({ changed: schedule }),
    removed: (id: string) => announce({ removed: id }),
  }
}

function followApprovals(chats: Chats, projectId: string, epoch: number, isOpen: () => boolean) {
  // Replaced rather than pushed to, since `detach` has to rewrite approvals that are still
  // waiting.
  let waiting: readonly ChatApproval[] | null = []
  /** Conversations emptied or removed before the list came, which may still show their approvals in them. */
  const cleared = new Set<string>()
  let clearedAll = false

  // Approvals and the actions pending on them go into the same patch, so the state doesn't show
  // one without the other.
  const put = (approvals: readonly ChatApproval[]) => ({
    approvals,
    approvalActions: reconcileApprovalActions(chats.of(projectId).approvalActions, approvals),
  })

  return {
    load: () => {
      chats.api.chat.approvals(projectId).then(
        (list) => {
          if (!isOpen()) return
          const events = waiting ?? []
          waiting = null
          // An approval announced with a conversation is newer knowledge than the list and stays
          // attached. Say c1 is cleared and then a2 is announced in c1: a2 keeps its place, while
          // a1, which the list alone still puts in c1, is detached.
          const attached = new Set(events.filter(({ conversationId }) => conversationId !== null).map(({ id }) => id))
          const approvals = orphanApprovalsFor(
            mergeChatApprovals([], list, projectId),
            ({ id, conversationId }) => !attached.has(id) && (clearedAll || cleared.has(conversationId ?? '')),
          )
          chats.patch(projectId, {
            ...put(mergeChatApprovals(approvals, events, projectId)),
            approvalsLoading: false,
            approvalsLoaded: true,
            approvalsSyncedEpoch: epoch,
            approvalsError: null,
          })
        },
        (error: unknown) => {
          if (!isOpen()) return
          const events = waiting ?? []
          waiting = null
          chats.patch(projectId, {
            ...put(mergeChatApprovals(chats.of(projectId).approvals, events, projectId)),
            approvalsLoading: false,
            approvalsLoaded: false,
            approvalsError: errorText(error),
          })
        },
      )
    },
    changed: (approval: ChatApproval) => {
      if (waiting) waiting = [...waiting, approval]
      else chats.patch(projectId, put(mergeChatApprovals(chats.of(projectId).approvals, [approval], projectId)))
    },
    /**
     * Takes the approvals of a conversation out of it when it is emptied or removed; null: those of all. At once, since
     * new ones can come before the history does.
     */
    detach: (conversationId: string | null) => {
      const isGone = (approval: ChatApproval): boolean =>
        conversationId === null || approval.conversationId === conversationId
      if (waiting) {
        // The list on its way may have been put together before the clearing, so the clearing is
        // remembered until `load` can apply it to the list as well.
        if (conversationId === null) clearedAll = true
        else cleared.add(conversationId)
        waiting = orphanApprovalsFor(waiting, isGone)
      }
      const { approvals } = chats.of(projectId)
      const detached = orphanApprovalsFor(approvals, isGone)
      // Compares by identity, so a call that detaches nothing causes no patch.
      if (detached !== approvals) chats.patch(projectId, { approvals: detached })
    },
  }
}
