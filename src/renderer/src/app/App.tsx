import { useEffect, type ComponentType } from 'react'
import { AskHost } from '../components/ask.tsx'
import { ToastHost } from '../components/toast.tsx'
import { Tooltips } from '../components/Tooltips.tsx'
import { CommandPalette } from '../features/board/CommandPalette.tsx'
import { NewTaskDialog } from '../features/board/NewTaskDialog.tsx'
import { PendingMoveDialog } from '../features/board/PendingMoveDialog.tsx'
import { useShortcuts } from '../features/board/shortcuts.ts'
import { ProjectSettingsSheet } from '../features/projects/ProjectSettingsSheet.tsx'
import { Sidebar } from '../features/projects/Sidebar.tsx'
import { GlobalSettings } from '../features/settings/GlobalSettings.tsx'
import { ApplyDialog } from '../features/task/ApplyDialog.tsx'
import { TaskDrawer } from '../features/task/TaskDrawer.tsx'
import { TerminalPanel } from '../features/terminal/TerminalPanel.tsx'
import { useActiveProject, useStore } from '../store/useStore.ts'
import { ErrorBoundary } from './ErrorBoundary.tsx'
import { ProjectTabs } from './ProjectTabs.tsx'
import { TabScreen } from './TabScreen.tsx'
import { TitleBar } from './TitleBar.tsx'
import { useOpenChat } from './useOpenChat.ts'

/** Always there; each shows itself when the store says so. */
const DIALOGS: readonly (readonly [label: string, dialog: ComponentType])[] = [
  ['New task', NewTaskDialog],
  ['Moving a task', PendingMoveDialog],
  ['Apply to main', ApplyDialog],
  ['Project settings', ProjectSettingsSheet],
  ['Settings', GlobalSettings],
  ['Commands', CommandPalette],
]

export function App() {
  useShortcuts()
  useStart()
  useOpenChat()
  return (
    <div className="flex h-full flex-col">
      <TitleBar />
      <div className="flex min-h-0 flex-1">
        <Sidebar />
        <Main />
      </div>
      {DIALOGS.map(([label, Dialog]) => (
        <ErrorBoundary key={label} label={label}>
          <Dialog />
        </ErrorBoundary>
      ))}
      <AskHost />
      <ToastHost />
      <Tooltips />
    </div>
  )
}

function Main() {
  const ready = useStore((state) => state.ready)
  const project = useActiveProject()
  const tab = useStore((state) => (project && state.projectTab[project.id]) || 'tasks')
  const covered = useStore((state) => state.drawerExpanded && state.selectedTaskId !== null) && tab === 'tasks'
  return (
    <main className="relative flex min-w-0 flex-1 flex-col overflow-hidden rounded-tl-[10px] border-t border-l border-line bg-canvas">
      <div className="relative flex min-h-0 flex-1">
        <div className="@container flex min-w-0 flex-1 flex-col">
          {ready && project && <ProjectTabs key={project.id} projectId={project.id} tab={tab} />}
          <div className="min-h-0 flex-1" inert={covered}>
            {ready && <TabScreen key={`${project?.id} ${tab}`} project={project} tab={tab} />}
          </div>
        </div>
        {tab === 'tasks' && (
          <ErrorBoundary label="Task details">
            <TaskDrawer />
          </ErrorBoundary>
        )}
      </div>
      <ErrorBoundary label="Terminal">
        <TerminalPanel />
      </ErrorBoundary>
    </main>
  )
}

function useStart(): void {
  const init = useStore((state) => state.init)
  useEffect(() => {
    init().catch((error: unknown) => console.error('The window could not load its data', error))
    if ('Notification' in globalThis && Notification.permission === 'default') {
      Notification.requestPermission().catch(() => undefined)
    }
  }, [init])
}
