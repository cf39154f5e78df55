/*
 * Draws the bar at the top of the window, with the application menu at its end. The project's name
 * and the button for a new task are there only while a project is active. That button just sets
 * `newTaskOpen` in the store; the dialog itself is not drawn here.
 */
import { Plus } from 'lucide-react'
import { Button } from '../kit/Button.tsx'
import { AppMenu } from './AppMenu.tsx'
import { useActiveProject, useStore } from '../store/useStore.ts'

export function TitleBar() {
  const project = useActiveProject()
  const set = useStore((state) => state.set)
  return (
    <header className="flex h-(--titlebar) flex-none items-center gap-2 bg-chrome pr-2 pl-4">
      <span className="text-lg font-[640] tracking-[-0.02em]">kivo</span>
      {project && (
        <>
          <span className="font-[300] text-faint">/</span>
          <h1 title={project.name} className="truncate text-muted">
            {project.name}
          </h1>
        </>
      )}
      <span className="flex-1" />
      {project && (
        <Button variant="gradient" size="sm" icon={<Plus />} onClick={() => set({ newTaskOpen: true })}>
          New task
        </Button>
      )}
      <AppMenu />
    </header>
  )
}
