/*
 * Lays out the window: title bar, sidebar with usage, the active project's screen, and the
 * terminal below it. What is shown follows from the store, which gives the active project, its
 * tab, the selected task and the terminal's height. Dialogs are mounted all the time, each in its
 * own error boundary, and the hooks for the window as a whole run once at the top. When the
 * expanded task drawer covers the screen, the screen turns inert and the focus moves to the
 * drawer.
 */
import { useEffect, useLayoutEffect, useRef, type ComponentType } from 'react'
import { AskHost } from '../kit/ask.tsx'
import { ToastHost } from '../kit/toast.tsx'
import { Tooltips } from '../kit/Tooltips.tsx'
import { useBrowserMenu } from './browserMenu.ts'
import { useDoubleClicks } from './doubleClicks.ts'
import { useShortcuts } from './shortcuts.ts'
import { Sidebar } from '../features/projects/Sidebar.tsx'
import { UsagePanel } from '../features/usage/UsagePanel.tsx'
import { DETAILS_ID } from '../lib/details.ts'
import { useLostFocus } from '../lib/useLostFocus.ts'
import { useActiveProject, useStore } from '../store/useStore.ts'
import { ErrorBoundary } from './ErrorBoundary.tsx'
import { later } from './later.tsx'
import { ProjectTabs } from './ProjectTabs.tsx'
import { TabScreen } from './TabScreen.tsx'
import { TitleBar } from './TitleBar.tsx'
import { useChatViewState } from './useChatViewState.ts'
import { useOpenChat } from './useOpenChat.ts'

const TaskDrawer = later((views) => views.TaskDrawer)
/**
 * TerminalSpace is defined further down and can be used here because function declarations are
 * hoisted; as a const it would throw on load.
 */
const TerminalPanel = later((views) => views.TerminalPanel, TerminalSpace)

/** Always there; each shows itself when the store says so. */
const DIALOGS: readonly (readonly [label: string, dialog: ComponentType])[] = [
  ['New task', later((views) => views.NewTaskDialog)],
  ['Moving a task', later((views) => views.PendingMoveDialog)],
  ['Apply to main', later((views) => views.ApplyDialog)],
  ['Project settings', later((views) => views.ProjectSettingsSheet)],
  ['Settings', later((views) => views.GlobalSettings)],
  ['Commands', later((views) => views.CommandPalette)],
]

/**
 * The label serves as React key and as the boundary's name, so labels in DIALOGS must differ.
 */
export function App() {
  useShortcuts()
  useBrowserMenu()
  useDoubleClicks()
  useNotices()
  useOpenChat()
  useChatViewState()
  return (
    <div className="flex h-full flex-col">
      <TitleBar />
      <div className="flex min-h-0 flex-1">
        <Sidebar>
          <UsagePanel />
        </Sidebar>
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
  // Falls back to 'tasks' with no active project and for a project whose tab was not stored yet.
  const tab = useStore((state) => (project && state.projectTab[project.id]) || 'tasks')
  const screen = useRef<HTMLDivElement>(null)
  useLostFocus(screen, (_, giveBack) => giveBack())
  // All three must hold: drawer expanded, a task selected, tasks tab open. On another tab the
  // drawer is not rendered, so an inert screen would leave nothing to use.
  const covered = useStore((state) => state.drawerExpanded && state.selectedTaskId !== null) && tab === 'tasks'
  // A layout effect runs before the paint, while the active element can still be the one inside
  // the screen that has just become inert. Focus elsewhere is left alone, and without a button in
  // the details nothing happens.
  useLayoutEffect(() => {
    if (!covered || !screen.current?.contains(document.activeElement)) return
    document.getElementById(DETAILS_ID)?.querySelector<HTMLElement>('button')?.focus({ preventScroll: true })
  }, [covered])
  // The key joins project id and tab, so switching either one mounts a fresh TabScreen and drops
  // the state of the old one. Until the store is ready, neither the tabs nor the screen is drawn.
  return (
    <main className="relative flex min-w-0 flex-1 flex-col overflow-hidden rounded-tl-[10px] border-t border-l border-line bg-canvas">
      <div className="relative flex min-h-0 flex-1">
        <div className="@container flex min-w-0 flex-1 flex-col">
          {ready && project && <ProjectTabs projectId={project.id} tab={tab} />}
          <div ref={screen} className="min-h-0 flex-1" inert={covered}>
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

/** As high as the terminal will be, so that nothing moves when it comes. */
function TerminalSpace() {
  const project = useActiveProject()
  // Closed gives undefined, so the inner strip sets the height. Open uses the stored height,
  // capped by the class: in a window 800 px high, at most 580 px.
  const height = useStore((state) => (state.terminalOpen ? state.terminalHeight : undefined))
  return (
    project && (
      <div className="max-h-[calc(100vh-220px)] flex-none border-t border-line bg-sunken" style={{ height }}>
        <div className="h-(--terminal-closed)" />
      </div>
    )
  )
}

function useNotices(): void {
  useEffect(() => {
    // Asks just while the user has not decided; 'granted' and 'denied' are left alone. The first
    // check covers places without the Notification API, where reading permission would throw.
    if ('Notification' in globalThis && Notification.permission === 'default') {
      // A refused or failed request is swallowed, so it does not surface as an unhandled
      // rejection.
      Notification.requestPermission().catch(() => undefined)
    }
  }, [])
}
