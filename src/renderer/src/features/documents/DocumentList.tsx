/*
 * Draws the side column of a project's documents: plans still being written on top, then the
 * documents themselves. The entries and their loading state come from the parent, while the task
 * store tells which plans and rows are running. A press on a row passes its path to
 * `selectDocument`, and the marked row is the one the parent hands back as `selected`.
 */
import { FileText, Plus } from 'lucide-react'
import { useShallow } from 'zustand/react/shallow'
import { docsDir } from '../../../../shared/settings.ts'
import type { DocumentEntry, Project } from '../../../../shared/types.ts'
import { Button } from '../../kit/Button.tsx'
import { EmptyState } from '../../kit/EmptyState.tsx'
import { Loading } from '../../kit/Loading.tsx'
import { Notice } from '../../kit/Notice.tsx'
import { PathText } from '../../kit/PathText.tsx'
import { Spinner } from '../../kit/Spinner.tsx'
import { Age } from '../../components/Age.tsx'
import { useInSight } from '../../lib/useInSight.ts'
import { useStore } from '../../store/useStore.ts'
import { selectDocument, type Documents } from './useDocuments.ts'

interface DocumentListProps {
  readonly project: Project
  readonly documents: Documents
  /**
   * Must be the very object held in `documents.entries`, as the rows compare by identity; a copy
   * would mark none of them.
   */
  readonly selected: DocumentEntry | undefined
}

export function DocumentList({ project, documents, selected }: DocumentListProps) {
  return (
    <section
      aria-label="Documents"
      className="flex w-[280px] flex-none flex-col border-r border-line @max-[960px]:w-56"
    >
      <header className="flex h-11 flex-none items-center justify-between pr-2 pl-3">
        <h2 className="caption">Documents</h2>
        <Button variant="ghost" size="sm" icon={<Plus />} onClick={newPlan}>
          New plan
        </Button>
      </header>
      <div className="flex min-h-0 flex-1 flex-col overflow-y-auto px-2 pb-2">
        <PlansBeingWritten projectId={project.id} />
        <Entries project={project} documents={documents} selected={selected} />
      </div>
    </section>
  )
}

/**
 * Creates no task yet: it opens the new task form with the mode set to `plan`. The header and the
 * empty list share it.
 */
function newPlan(): void {
  useStore.getState().set({ newTaskOpen: true, newTaskPrefill: { mode: 'plan' } })
}

/**
 * Covers running plans whose `documentPath` is still null. A plan leaves these rows once its path
 * is set or its run ends, so a planner revising an existing document does not appear here.
 */
function PlansBeingWritten({ projectId }: { readonly projectId: string }) {
  // Picks out titles, not tasks: equal strings let `useShallow` see an unchanged list when other
  // fields of a task change.
  const titles = useStore(
    useShallow(({ tasks }) =>
      Object.values(tasks)
        .filter((task) => task.projectId === projectId && task.mode === 'plan' && task.runState === 'running')
        .filter(({ documentPath }) => documentPath === null)
        .map(({ title }) => title),
    ),
  )
  return titles.map((title, at) => (
    // Two plans may have one title, and nothing in the row has a state of its own.
    <p key={at} title={title} className="flex min-h-9 flex-none items-center gap-2 px-2 text-sm text-running">
      <Spinner />
      <span className="truncate">Planning: {title}</span>
    </p>
  ))
}

/**
 * The order of the checks matters. Loading and errors come before the test for an empty list, so
 * that nobody is told there are no documents when they are still loading or could not be read.
 */
function Entries({ project, documents: { entries, loading, error, refresh }, selected }: DocumentListProps) {
  if (loading) return <Loading text="Loading documents…" className="px-2 py-2" />
  if (error !== null) {
    return (
      <Notice tone="failed">
        <p className="select-text">{error}</p>
        <Button size="sm" className="mt-2" onClick={refresh}>
          Retry
        </Button>
      </Notice>
    )
  }
  if (entries.length === 0) {
    return (
      <EmptyState
        className="flex-1 px-2"
        icon={<FileText />}
        action={
          <Button size="sm" icon={<Plus />} onClick={newPlan}>
            New plan
          </Button>
        }
      >
        Choose “Create plan” when creating a task. The agent saves a Markdown plan in{' '}
        <span className="machine wrap-anywhere">{docsDir(project.settings)}/</span>.
      </EmptyState>
    )
  }
  return (
    <ul className="grid grid-cols-[minmax(0,1fr)] gap-0.5">
      {entries.map((entry) => (
        <li key={entry.path}>
          <EntryButton
            entry={entry}
            selected={entry === selected}
            onSelect={() => selectDocument(project.id, entry.path)}
          />
        </li>
      ))}
    </ul>
  )
}

interface EntryButtonProps {
  readonly entry: DocumentEntry
  readonly selected: boolean
  readonly onSelect: () => void
}

function EntryButton({ entry: { path, title, modifiedAt, taskId }, selected, onSelect }: EntryButtonProps) {
  // The selector yields a boolean, so other changes to the task do not redraw the row. A document
  // without a task, or whose task is not in the store, counts as not running.
  const running = useStore(({ tasks }) => taskId !== null && tasks[taskId]?.runState === 'running')
  const row = useInSight<HTMLButtonElement>(selected)
  // `aria-current` is undefined and not false on the other rows: React would write false out as an
  // attribute, and the `aria-[current]` style matches its mere presence.
  return (
    <button
      ref={row}
      type="button"
      aria-current={selected || undefined}
      onClick={onSelect}
      className="grid w-full grid-cols-[14px_minmax(0,1fr)_auto] items-center gap-x-2 rounded-sm px-2 py-1.5 text-left hover:bg-hover focus-visible:-outline-offset-2 aria-[current]:bg-selected"
    >
      <span className="grid place-items-center text-faint">
        {running ? <Spinner className="text-running" /> : <FileText aria-hidden />}
      </span>
      <span title={title} className="col-span-2 truncate font-ui">
        {title}
      </span>
      <PathText title={path} className="machine col-start-2 text-[10.5px]/[15px] text-faint">
        {path}
      </PathText>
      <Age since={modifiedAt} className="text-cap/[15px] text-faint" />
    </button>
  )
}
