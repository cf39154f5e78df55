import { CircleQuestionMark, ShieldQuestionMark } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { PERMISSION_ALLOW_ANSWER } from '../../../shared/needsInput.ts'
import type { Task } from '../../../shared/types.ts'
import { cn } from '../lib/cn.ts'
import { mod } from '../lib/format.ts'
import { useInPlace } from '../lib/useInPlace.ts'
import { useOneAtATime } from '../kit/useOneAtATime.ts'
import { Button } from '../kit/Button.tsx'
import { Chip } from '../kit/Chip.tsx'
import { FollowUpComposer } from './FollowUpComposer.tsx'
import { Kbd } from '../kit/Kbd.tsx'
import { Label } from '../kit/Label.tsx'
import { Markdown } from '../kit/Markdown.tsx'
import { useMessageDraft } from './messageDraft.ts'
import { readingEdge } from './readingEdge.ts'
import { resolveNeedsInputQuestion, type ResolvedNeedsInput } from './timeline/resolveNeedsInput.ts'
import type { RunFeed } from './timeline/runFeed.ts'
import { ROLE_TITLE } from './timeline/runLabels.ts'
import { useTaskRuns } from './timeline/useTaskRuns.ts'

interface NeedsInputPanelProps {
  readonly task: Task
  /** The core has taken the answer. */
  readonly onAnswered?: (() => void) | undefined
  /** `panel` fills the height it is given; `docked` takes what it needs, up to the limit of the place around it. */
  readonly layout?: 'panel' | 'docked'
  /** The task's runs, where they are at hand; else the panel loads them. */
  readonly feed?: RunFeed
}

/** What an agent asks, and the place to answer. */
export function NeedsInputPanel({ feed, ...props }: NeedsInputPanelProps) {
  return feed ? <Panel {...props} feed={feed} /> : <LoadingPanel {...props} />
}

function LoadingPanel(props: Omit<NeedsInputPanelProps, 'feed'>) {
  return <Panel {...props} feed={useTaskRuns(props.task.id)} />
}

function Panel({ task, onAnswered, layout = 'panel', feed }: NeedsInputPanelProps & { readonly feed: RunFeed }) {
  const asked = resolveNeedsInputQuestion(task, feed)
  const permission = asked.kind === 'permission'
  const plan = task.mode === 'plan'
  const Icon = permission ? ShieldQuestionMark : CircleQuestionMark
  const panel = useRef<HTMLElement>(null)
  // In a low window the field below takes the focus, and the question out of sight.
  useEffect(() => {
    panel.current?.scrollTo(0, 0)
  }, [task.id])
  return (
    <section
      ref={panel}
      aria-label={permission ? 'Agent permission request' : 'Agent question'}
      className={cn(
        'flex min-h-0 flex-col gap-2.5 overflow-y-auto pt-3.5 pb-4',
        readingEdge,
        layout === 'panel' && 'h-full [container-type:size]',
      )}
    >
      <header className="flex-none">
        <h3 className="flex items-center gap-2 font-title">
          <Icon size={16} aria-hidden className="flex-none text-waiting" />
          {heading(plan, asked)}
          {!plan && (asked.askerRole === 'orchestrator' || asked.askerRole === 'worker') && (
            <Chip>{ROLE_TITLE[asked.askerRole]}</Chip>
          )}
        </h3>
        <p className="mt-2 text-sm text-muted [@container(height<198px)]:hidden">
          {permission
            ? 'Choose whether to allow this action so the agent can continue.'
            : 'Reply below with your decision or details so the agent can continue.'}
        </p>
      </header>
      {/* Some lines of a long question stay in sight in a low window, and so does the answer that takes one press. */}
      <div
        className={cn(
          'overflow-y-auto',
          permission
            ? 'min-h-[calc-size(max-content,min(size,44px))]'
            : 'min-h-[calc-size(max-content,min(size,100px))]',
        )}
      >
        <Markdown className={cn('text-fg!', permission && 'text-lg/[22px] font-[520]')}>
          {asked.question ||
            (permission
              ? 'The agent paused and is asking for permission to continue.'
              : 'The agent paused and needs your guidance to continue.')}
        </Markdown>
        {asked.contextText !== null && (
          <div className="mt-3 rounded-md bg-card px-3 pt-2.5 pb-[11px] inset-ring inset-ring-line">
            <h4 className="caption">{asked.contextLabel ?? 'Context'}</h4>
            <p className="mt-1.5 text-sm wrap-anywhere whitespace-pre-wrap text-soft select-text">
              {asked.contextText}
            </p>
          </div>
        )}
      </div>
      <footer className="flex-none">
        {permission ? (
          // Another question starts clean.
          <PermissionAnswers key={`${task.id} ${task.statusText}`} task={task} onAnswered={onAnswered} />
        ) : (
          <>
            <Label
              hint={
                <>
                  <Kbd>{mod}</Kbd> <Kbd>↵</Kbd> to send
                </>
              }
            >
              Your answer
            </Label>
            <FollowUpComposer
              task={task}
              variant="answer"
              autoFocus
              placeholder={plan ? 'Answer the planner’s question…' : 'Type your answer so the agent can continue…'}
              onSent={onAnswered}
            />
          </>
        )}
      </footer>
    </section>
  )
}

function heading(plan: boolean, { kind, askerRole }: ResolvedNeedsInput): string {
  if (kind === 'question') return plan ? 'The planner needs your answer' : 'The agent needs your answer'
  if (plan) return 'The planner is asking for permission'
  return askerRole === 'worker' ? 'The worker is asking for permission' : 'The agent is asking for permission'
}

const DENY_ANSWER = 'No'

function PermissionAnswers({ task, onAnswered }: Pick<NeedsInputPanelProps, 'task' | 'onAnswered'>) {
  const [busy, run] = useOneAtATime()
  const [answer, setAnswer] = useState('')
  // What the user is writing when the request comes stays in sight, and goes on.
  const written = useMessageDraft(task.id).text !== ''
  const [custom, setCustom] = useState(written)
  const disabled = !useInPlace(task.updatedAt) || busy
  const send = (text: string): void =>
    run('Could not send the answer', async () => {
      setAnswer(text)
      await kivo.tasks.requestChanges(task.id, text)
      onAnswered?.()
    })
  const label = (text: string): string => (busy && answer === text ? 'Sending…' : text)
  return (
    <>
      <div className="flex gap-2">
        <Button variant="primary" disabled={disabled} onClick={() => send(PERMISSION_ALLOW_ANSWER)}>
          {label(PERMISSION_ALLOW_ANSWER)}
        </Button>
        <Button disabled={disabled} onClick={() => send(DENY_ANSWER)}>
          {label(DENY_ANSWER)}
        </Button>
      </div>
      <button
        type="button"
        disabled={busy}
        aria-expanded={custom}
        onClick={() => setCustom(!custom)}
        className="mt-2.5 rounded-xs text-sm text-muted hover:text-fg disabled:opacity-42"
      >
        {custom ? 'Hide custom message' : 'Or reply with a custom message'}
      </button>
      {custom && (
        <div className="mt-2">
          <FollowUpComposer
            task={task}
            variant="answer"
            autoFocus
            placeholder={
              task.mode === 'plan' ? 'Reply to the planner…' : 'Type a custom reply so the agent can continue…'
            }
            onSent={onAnswered}
          />
        </div>
      )}
    </>
  )
}
