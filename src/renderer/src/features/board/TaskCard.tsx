/*
 * Draws one task as a card. `TaskCardView` draws the frame, whose look follows the run state, the
 * column and the `selected`, `dragging` and `overlay` flags, and puts the memoized `Inside` in it
 * for all that depends on the task itself. The action comes in as a prop and becomes a button, an
 * empty place or nothing. Opening and lifting are not handled here: `SortableTaskCard` passes
 * those handlers, which land on the `article`, so the buttons inside have to keep their own
 * presses from reaching it.
 */
import { ArrowUpRight, Check, FileText, Play, ShieldQuestionMark, Square } from 'lucide-react'
import { memo, useMemo, type ComponentProps } from 'react'
import { WORKSPACE_TARGET } from '../../../../shared/settings.ts'
import type { RunState, Task } from '../../../../shared/types.ts'
import { Button, type ButtonProps } from '../../kit/Button.tsx'
import { Chip } from '../../kit/Chip.tsx'
import { Age } from '../../components/Age.tsx'
import { RunStateBadge } from '../../components/RunStateBadge.tsx'
import { cn } from '../../lib/cn.ts'
import { reasonFirst } from '../../lib/format.ts'
import { needsInputPreview } from '../../lib/needsInput.ts'
import { isTaskPermissionRequest } from '../../lib/permissionRequest.ts'
import { InPlaceChip } from '../../components/task/InPlaceChip.tsx'
import { approveTask, markDone, type ReviewAction } from '../../components/task/reviewAction.ts'
import { useOneAtATime } from '../../kit/useOneAtATime.ts'
import { useStore } from '../../store/useStore.ts'
import { preplannedTier } from './preplannedTier.ts'

/** `loading`: there will be one, and its place is kept. */
export type CardAction = ReviewAction | 'loading' | null

/**
 * Whatever else an `article` takes, such as `ref`, `tabIndex` and the pointer and key handlers,
 * goes through `rest` onto the element. `className` is taken out first and joined to the card's
 * own classes, or it would replace them all.
 */
interface TaskCardViewProps extends ComponentProps<'article'> {
  readonly task: Task
  readonly action: CardAction
  /** The drawer shows it. */
  readonly selected?: boolean
  /** The copy that follows the pointer. */
  readonly overlay?: boolean
  /** Marks where the dragged card will land. */
  readonly dragging?: boolean
}

/**
 * Each run state needs an entry here: the `Record` type makes a state without one a type error.
 */
const FRAMES: Readonly<Record<RunState, string>> = {
  idle: 'inset-ring-line',
  running: 'inset-ring-running/42',
  waiting: 'inset-ring-waiting/22',
  needs_input: 'inset-ring-waiting/62',
  failed: 'inset-ring-failed/45',
}

/** A task at a glance: what it is, what its agents do or ask, and the one step that takes it forward. */
export function TaskCardView({
  task,
  action,
  selected = false,
  overlay = false,
  dragging = false,
  className,
  ...rest
}: TaskCardViewProps) {
  const { runState, column } = task
  // A card in Done fades, but not while its agents run again: with `column` 'done' and `runState`
  // 'running' this is false, and the card keeps its full strength.
  const done = column === 'done' && runState !== 'running'
  return (
    <article
      data-state={runState}
      className={cn(
        'group relative overflow-hidden rounded-md bg-card px-3 py-2.5 inset-ring focus-visible:-outline-offset-2',
        'transition-[opacity,translate,background-color] duration-(--t-base) ease-snap hover:bg-card-hover',
        'starting:translate-y-1.5 starting:opacity-0',
        FRAMES[runState],
        done && 'opacity-70 [--faint:var(--muted)] hover:opacity-100 focus-visible:opacity-100',
        selected && 'opacity-100 ring-3 ring-accent/22 inset-ring-accent',
        dragging && 'opacity-30 hover:opacity-30',
        overlay && 'scale-103 rotate-[1.5deg] opacity-100 shadow-drag',
        className,
      )}
      {...rest}
    >
      <Inside task={task} action={action} overlay={overlay} />
    </article>
  )
}

/**
 * These three props are all that `memo` compares for `Inside`. `selected`, `dragging` and
 * `className` stay out, so a change in them redraws the frame alone. Passing a fresh object or an
 * inline function here would undo that.
 */
type InsideProps = Required<Pick<TaskCardViewProps, 'task' | 'action' | 'overlay'>>

/** While a card is carried around, all cards are drawn again and again, but only their frames change. */
const Inside = memo(function Inside({ task, action, overlay }: InsideProps) {
  const { runState, column } = task
  // Decides on the moving line at the top and, together with the column, on the corner button: a
  // running task has one in every column, an idle one only in the backlog. The overlay copy has
  // none.
  const running = runState === 'running'
  return (
    <>
      {running && (
        <i className="absolute top-0 left-0 h-0.5 w-[45%] animate-travel bg-[linear-gradient(90deg,transparent,var(--running),transparent)] motion-reduce:w-full" />
      )}
      <div className="flex items-start gap-2">
        <h3
          dir="auto"
          // Fitted to the pixels of an ordinary screen, the dots of the i's would melt into their stems.
          className="line-clamp-2 min-w-0 flex-1 leading-[18px] font-[540] tracking-[-0.003em] wrap-anywhere [text-rendering:geometricPrecision]"
        >
          {task.title}
        </h3>
        {runState === 'needs_input' && <AskMark permission={isTaskPermissionRequest(task)} />}
      </div>
      <SecondLine task={task} />
      <Facts task={task} />
      {action && <ActionButton task={task} action={action} />}
      {!overlay && (running || column === 'backlog') && <CornerButton task={task} />}
    </>
  )
})

function AskMark({ permission }: { readonly permission: boolean }) {
  return (
    <span
      title={permission ? 'Permission requested' : 'The agent needs your input'}
      className="grid size-[18px] flex-none place-items-center rounded-full bg-waiting text-sm/none font-[750] text-ink"
    >
      {permission ? <ShieldQuestionMark size={12} strokeWidth={1.75} /> : '?'}
    </span>
  )
}

/** A running task tells something else every second: its card keeps its height, or all cards below would jump. */
const STATUS_TEXT: Partial<Record<RunState, string>> = { running: 'min-h-[2lh] text-running', failed: 'text-failed' }

/** Fills two lines of the widest card. Of a pasted log, the browser would lay out every line for seconds. */
const BEGINNING = 1000

/** What is to be done, and from the first run on what its agents say. */
function SecondLine({ task: { column, runState, description, statusText } }: { readonly task: Task }) {
  const asking = runState === 'needs_input'
  // The hook stands above the returns below because it has to run on every draw, whichever line is
  // shown in the end. The preview is made anew only when `asking` or `statusText` changes, and
  // outside 'needs_input' it is not made at all.
  const question = useMemo(() => (asking ? needsInputPreview(statusText, 160) : ''), [asking, statusText])
  const line = 'mt-1 line-clamp-2 text-sm text-wrap wrap-anywhere text-muted'
  // The column is tested before the run state, so a backlog card shows its description even if its
  // task asks something. Without a description there is no paragraph, and `statusText` does not
  // step in.
  if (column === 'backlog') return description && <p className={line}>{description.slice(0, BEGINNING)}</p>
  // An empty preview leaves the line out; it does not fall through to the raw `statusText` below.
  if (asking) return question && <p className={cn(line, 'text-waiting')}>{question}</p>
  return (
    statusText && <p className={cn(line, 'machine text-[11px]/4', STATUS_TEXT[runState])}>{reasonFirst(statusText)}</p>
  )
}

function Facts({ task }: { readonly task: Task }) {
  const { mode, runState, repo, branch, appliedCommit } = task
  const soft = task.column === 'done' ? 'text-soft' : ''
  const tier = preplannedTier(task)
  // The branch shows only in 'idle' and the state badge only outside it, so the two never share
  // the row. The repository chip depends on this too: next to a branch it is capped at two fifths
  // of the width and doesn't shrink, otherwise it may shrink.
  const showsBranch = branch !== null && runState === 'idle'
  // The order here is the order on the card. A plan shows neither the review nor the direct chip,
  // whatever its flags say. Two entries use the key `repo`, which works because their conditions
  // exclude each other; a repo of '.' gets no chip. `preplannedTier` gives null as soon as a repo
  // is set, so tier and repository don't meet either. The final filter drops the entries that
  // don't apply, since the spacing below goes by `chips.length`.
  const chips = [
    mode === 'plan' && (
      <Chip key="plan" icon={<FileText />} className={soft}>
        Plan
      </Chip>
    ),
    mode !== 'plan' && task.skipReview && (
      <Chip key="review" className={soft}>
        No AI review
      </Chip>
    ),
    mode !== 'plan' && task.direct && (
      <Chip key="direct" className={soft}>
        Direct
      </Chip>
    ),
    tier && (
      <Chip key="tier" shrink className={soft}>
        Preplanned · {tier}
      </Chip>
    ),
    runState !== 'idle' && <RunStateBadge key="state" state={runState} />,
    repo === WORKSPACE_TARGET && <InPlaceChip key="repo" projectId={task.projectId} className={soft} />,
    repo && repo !== '.' && repo !== WORKSPACE_TARGET && (
      <Chip
        key="repo"
        mono
        shrink={!showsBranch}
        title={`Repository: ${repo}`}
        className={cn(soft, showsBranch && 'max-w-2/5')}
      >
        {repo}
      </Chip>
    ),
    showsBranch && (
      <Chip key="branch" mono shrink title={branch} className={soft}>
        {branch.replace(/^kivo\//, '')}
      </Chip>
    ),
    appliedCommit && (
      <Chip key="commit" mono className="text-success">
        {appliedCommit}
      </Chip>
    ),
  ].filter(Boolean)
  return (
    <div className={cn('flex items-end gap-[5px]', chips.length > 0 ? 'mt-2' : 'mt-1')}>
      {/* Long names give way down to a few letters, and only then a second line begins. */}
      <div className="flex min-w-0 flex-1 flex-wrap items-center gap-[5px] [&>.shrink]:max-w-max [&>.shrink]:grow [&>.shrink]:basis-14">
        {chips}
      </div>
      <Age
        since={task.updatedAt}
        className={cn('flex-none text-cap whitespace-nowrap text-faint', chips.length > 0 && 'leading-[18px]')}
      />
    </div>
  )
}

/**
 * `ActionButton` looks its label and icon up here by action. A new `ReviewAction` needs an entry
 * here and a case in the switch of `act`.
 */
const ACTIONS = {
  apply: { label: 'Apply to main', icon: <ArrowUpRight /> },
  approve: { label: 'Approve', icon: <Check /> },
  mark_done: { label: 'Mark done', icon: <ArrowUpRight /> },
}

/** A button on a card neither lifts nor opens the card. */
function CardButton({ onClick, ...rest }: ButtonProps & { readonly onClick: () => void }) {
  // The handlers come after `rest`, so a caller can't replace them by accident. A press that
  // bubbled up would make the card capture the pointer and pass the press to its drag listeners.
  // Key presses do bubble, but the card opens on Enter only if it is the event's target itself.
  return (
    <Button
      {...rest}
      onPointerDown={(event) => event.stopPropagation()}
      onClick={(event) => {
        // Without this, the click would go on to the card's own `onClick` and select the task as
        // well.
        event.stopPropagation()
        onClick()
      }}
    />
  )
}

interface ActionButtonProps {
  readonly task: Task
  readonly action: Exclude<CardAction, null>
}

function ActionButton({ task, action }: ActionButtonProps) {
  // Called before the return for 'loading', because the same mounted component goes from 'loading'
  // to a real action, and React needs the same hooks on each draw.
  const [busy, run] = useOneAtATime()
  // Has the same top margin as the button that takes its place, so the card need not jump when the
  // action is known.
  if (action === 'loading') return <div className="mt-[9px] h-(--h-sm)" />
  const { label, icon } = ACTIONS[action]
  const act = (): void => {
    switch (action) {
      case 'apply':
        // Only notes in the store which task is to be applied. Nothing is awaited, so unlike the
        // other two cases it doesn't go through `run`.
        return useStore.getState().set({ applyTaskId: task.id })
      case 'approve':
        return run('Could not approve the task', () => approveTask(task))
      case 'mark_done':
        return run('Could not finish the task', () => markDone(task))
    }
  }
  return (
    <CardButton size="sm" icon={icon} busy={busy} className="mt-[9px] w-full" onClick={act}>
      {label}
    </CardButton>
  )
}

/**
 * Out of sight until the card is hovered or the button has the keyboard focus. It is hidden by
 * opacity alone and so can still be reached with Tab.
 */
function CornerButton({ task: { id, runState } }: { readonly task: Task }) {
  const [busy, run] = useOneAtATime()
  const running = runState === 'running'
  return (
    <CardButton
      variant="ghost"
      size="icon-sm"
      title={running ? 'Stop agents' : 'Run'}
      icon={running ? <Square /> : <Play />}
      busy={busy}
      className="absolute top-1.5 right-1.5 bg-raised text-fg opacity-0 group-hover:opacity-100 hover:bg-raised focus-visible:opacity-100"
      onClick={() => {
        // Icon, title and call all follow the `runState` of the last draw, so a click does what
        // the button showed.
        if (running) run('Could not stop the agents', () => kivo.tasks.cancel(id))
        else run('Could not start the task', () => kivo.tasks.start(id))
      }}
    />
  )
}
