/*
 * Shows one document with its toolbar, its text, the foot for refining it and, on request, the
 * planner's revisions. The entry leads to two lookups, the planner task in the store and the text
 * from `useDocumentText`, whose results are handed down to the parts that need them. The planner's
 * run state then decides whether the status line shows and which buttons can be pressed.
 */
import { FolderOpen, History, ListTodo, Plus, Trash2 } from 'lucide-react'
import { errorText } from '../../../../shared/texts.ts'
import type { DocumentEntry, Project, Task } from '../../../../shared/types.ts'
import { Button } from '../../kit/Button.tsx'
import { Loading } from '../../kit/Loading.tsx'
import { LongMarkdown } from '../../components/LongMarkdown.tsx'
import { scrollingEdge } from '../../components/readingEdge.ts'
import { Spinner } from '../../kit/Spinner.tsx'
import { RunTimeline } from '../../components/timeline/RunTimeline.tsx'
import { toast } from '../../kit/toast.tsx'
import { cn } from '../../lib/cn.ts'
import { useStore } from '../../store/useStore.ts'
import { DocumentFoot } from './DocumentFoot.tsx'
import { openTask } from './openTask.ts'
import { taskFromPlan } from './taskFromPlan.ts'
import { useDocumentText, type DocumentText } from './useDocumentText.ts'

interface DocumentReaderProps {
  readonly project: Project
  readonly entry: DocumentEntry
  /**
   * Held by the parent, so the choice outlasts a change of document. It has no effect while the
   * document has no planner.
   */
  readonly revisionsOpen: boolean
  readonly onToggleRevisions: () => void
  readonly onDelete: () => void
}

export function DocumentReader(props: DocumentReaderProps) {
  const { project, entry, revisionsOpen } = props
  // Undefined in two cases: the entry names no task, or the store does not hold the task it names.
  // The foot, the status line and the revisions treat both alike.
  const planner = useStore(({ tasks }) => (entry.taskId === null ? undefined : tasks[entry.taskId]))
  const content = useDocumentText(project.id, entry)
  return (
    <section aria-label={entry.title} className="flex min-w-0 flex-1 flex-col [--reading:760px]">
      <Toolbar {...props} planner={planner} content={content} />
      {planner?.runState === 'running' && (
        <p
          role="status"
          className="flex flex-none items-center gap-2 border-b border-line bg-running/7 px-4 py-1.5 text-sm text-running"
        >
          <Spinner /> The planner is revising this document…
        </p>
      )}
      {/* Without room at the side, the revisions lie below. */}
      <div className="flex min-h-0 flex-1 @max-[960px]:flex-col">
        <div className="flex min-h-0 min-w-0 flex-1 flex-col">
          <div className="@container min-h-0 flex-1">
            {/* Another document begins at its top. */}
            <div key={entry.path} className={cn('h-full', scrollingEdge)}>
              <Content {...content} />
            </div>
          </div>
          <DocumentFoot planner={planner} />
        </div>
        {planner && revisionsOpen && (
          <aside
            aria-label="Revisions"
            className="@container w-[400px] flex-none border-l border-line @max-[960px]:h-2/5 @max-[960px]:w-auto @max-[960px]:border-t @max-[960px]:border-l-0"
          >
            <RunTimeline key={planner.id} taskId={planner.id} />
          </aside>
        )}
      </div>
    </section>
  )
}

/**
 * An error is shown even if there is a text. Null means that no text has arrived yet; an empty
 * document is not null and goes to the Markdown view.
 */
function Content({ text, error }: DocumentText) {
  if (error !== null) return <p className="py-6 wrap-anywhere text-failed select-text">{error}</p>
  if (text === null) return <Loading text="Loading document…" className="h-4/5 justify-center" />
  return <LongMarkdown document text={text} className="pt-6 pb-10" />
}

/**
 * The planner and the content are passed in and not looked up again, so the toolbar acts on the
 * same text that the reader shows.
 */
interface ToolbarProps extends DocumentReaderProps {
  readonly planner: Task | undefined
  readonly content: DocumentText
}

function Toolbar({ project, entry, planner, content, revisionsOpen, onToggleRevisions, onDelete }: ToolbarProps) {
  const { taskId } = entry
  // Without a planner both flags are false, so a document that has no task is not held back by
  // them.
  const running = planner?.runState === 'running'
  const needsInput = planner?.runState === 'needs_input'
  const { text, current } = content
  // Creates nothing by itself: it opens the new task form, filled in from the plan. The check for
  // null also narrows the type for `taskFromPlan`.
  const implement = (): void => {
    if (text === null) return
    useStore.getState().set({ newTaskOpen: true, newTaskPrefill: taskFromPlan(project, entry, text) })
  }
  const reveal = (): void => {
    // Nothing awaits this call, so a failure is caught here and shown as a toast; otherwise the
    // rejection would go unhandled.
    kivo.documents.reveal(project.id, entry.path).catch((error: unknown) => toast.error(errorText(error)))
  }
  // Creating a task needs a loaded text, `current` to be true, and a planner that neither runs nor
  // waits for an answer. Deleting is blocked by a running planner alone.
  return (
    <header className="flex h-11 flex-none items-center gap-1 border-b border-line pr-2.5 pl-4">
      {/* A disabled button has no tooltip of its own. */}
      <span title={busyTitle(running, needsInput)} className="mr-2 flex">
        <Button
          variant="gradient"
          size="sm"
          icon={<Plus />}
          disabled={text === null || !current || running || needsInput}
          onClick={implement}
        >
          Create task from plan
        </Button>
      </span>
      {taskId !== null && (
        <Button
          variant="ghost"
          size="sm"
          title="Open task"
          icon={<ListTodo />}
          onClick={() => openTask(project.id, taskId)}
        >
          <ToolName>Open task</ToolName>
        </Button>
      )}
      <Button variant="ghost" size="sm" title="Reveal in Finder" icon={<FolderOpen />} onClick={reveal}>
        <ToolName>Reveal in Finder</ToolName>
      </Button>
      {planner && (
        <Button
          variant="ghost"
          size="sm"
          title="Show follow-up prompts and planner output"
          icon={<History />}
          aria-pressed={revisionsOpen}
          onClick={onToggleRevisions}
        >
          <ToolName>Revisions</ToolName>
        </Button>
      )}
      <Button
        variant="ghost"
        size="icon-sm"
        title="Delete document"
        icon={<Trash2 />}
        disabled={running}
        onClick={onDelete}
        className="ml-auto"
      />
    </header>
  )
}

/** In a narrow place the icon stands alone. */
function ToolName({ children }: { readonly children: string }) {
  // `sr-only` hides the text from sight but leaves it to screen readers, so the button keeps its
  // name.
  return <span className="@max-[760px]:sr-only">{children}</span>
}

/**
 * Gives the tooltip for a planner that holds back the new task, or undefined for none. Both flags
 * come from one run state and are never true together. A text that is still missing gets no
 * tooltip.
 */
function busyTitle(running: boolean, needsInput: boolean): string | undefined {
  if (needsInput) return 'The planner is waiting for your answer — the plan is mid-revision'
  return running ? 'The planner is still revising this plan' : undefined
}
