/*
 * Chooses the screen for a tab and wraps it in an error boundary that names it. Without a project
 * it is the welcome screen, whatever the tab. The board is imported directly, while the other
 * three views go through `later` and stay empty until their code has come.
 */
import type { Project } from '../../../shared/types.ts'
import { Board } from '../features/board/Board.tsx'
import type { ProjectTabId } from '../store/state.ts'
import { ErrorBoundary } from './ErrorBoundary.tsx'
import { later } from './later.tsx'
import { Welcome } from './Welcome.tsx'

/**
 * Made once, outside any component: a call while drawing would give a new component type each
 * time, and React would throw away the view's state.
 */
const ChatView = later((views) => views.ChatView)
const ReposView = later((views) => views.ReposView)
const DocumentsView = later((views) => views.DocumentsView)

const LABELS: Readonly<Record<ProjectTabId, string>> = {
  tasks: 'Board',
  chat: 'Chat',
  repos: 'Repos',
  documents: 'Documents',
}

interface TabScreenProps {
  readonly project: Project | null
  readonly tab: ProjectTabId
}

export function TabScreen({ project, tab }: TabScreenProps) {
  return <ErrorBoundary label={LABELS[project ? tab : 'tasks']}>{screen(project, tab)}</ErrorBoundary>
}

function screen(project: Project | null, tab: ProjectTabId) {
  if (!project) return <Welcome />
  switch (tab) {
    case 'chat':
      return <ChatView project={project} />
    case 'repos':
      return <ReposView project={project} />
    case 'documents':
      return <DocumentsView project={project} />
    default:
      return <Board />
  }
}
