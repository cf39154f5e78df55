/*
 * Draws the navigation column from the store: the project list, then the tasks that need input,
 * then the children, and a settings button while a project is active. The parts subscribe to the
 * store separately, so a change of tasks need not render the project list's own component. Clicks
 * write back to the store, which moves the highlight, opens the settings sheet or leads to a task.
 */
import { CircleQuestionMark, FolderPlus, Settings } from 'lucide-react'
import type { ReactNode } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { Button } from '../../kit/Button.tsx'
import { addProject } from '../../store/addProject.ts'
import { useStore } from '../../store/useStore.ts'
import { needsInputPreview } from '../../lib/needsInput.ts'
import { SidebarProject } from './SidebarProject.tsx'
import { askingTasks } from './sidebarTasks.ts'

/** The left column: all projects, whoever waits for an answer, and below them what the window puts there. */
export function Sidebar({ children }: { readonly children: ReactNode }) {
  // Needed only to tell whether there is a project whose settings could be opened.
  const activeProjectId = useStore((state) => state.activeProjectId)
  const set = useStore((state) => state.set)
  return (
    <nav aria-label="Projects" className="flex w-(--sidebar) flex-none flex-col bg-chrome px-2 pb-2">
      <div className="flex h-8 flex-none items-center pl-2">
        <h2 className="caption">Projects</h2>
        <Button
          variant="ghost"
          size="icon"
          title="Add project folder"
          className="ml-auto"
          icon={<FolderPlus />}
          onClick={addProject}
        />
      </div>
      <ProjectList />
      <NeedsInput />
      {children}
      {activeProjectId !== null && (
        <Button
          variant="ghost"
          className="w-full justify-start gap-2 px-2 text-sm"
          icon={<Settings />}
          onClick={() => set({ settingsOpen: true })}
        >
          Project settings
        </Button>
      )}
    </nav>
  )
}

/**
 * Rows and the highlight behind them share one grid. The highlight is a single element that is
 * moved rather than drawn per row, which is what lets it slide.
 */
function ProjectList() {
  const projects = useStore((state) => state.projects)
  // Keeps the invitation to add a first project from showing while the list is empty merely
  // because the store is not ready yet.
  const ready = useStore((state) => state.ready)
  const activeProjectId = useStore((state) => state.activeProjectId)
  // It is -1 when no project is active, and then there is no highlight. Otherwise the highlight
  // moves down by this index times its own height plus the 1px gap of the grid: with rows of 46px,
  // index 2 gives 94px. This holds only while all rows are equally high and the gap stays 1px;
  // change the gap in both places.
  const at = projects.findIndex(({ id }) => id === activeProjectId)
  return (
    // What goes on below the edge fades out there. At the end only the padding does.
    // The scroll bar lies beside the rows, which are as wide with it as without.
    <div className="relative -mr-2 grid min-h-[116px] flex-1 auto-rows-max grid-cols-[calc(var(--sidebar)-16px)] content-start gap-px overflow-x-hidden overflow-y-auto mask-b-from-[calc(100%-12px)] pb-3">
      {at >= 0 && (
        // As large as the first row, from which it slides to that of the active project.
        <i
          className="absolute inset-0 col-start-1 col-end-2 row-start-1 row-end-2 rounded-[8px] bg-selected transition-[translate] duration-(--t-spring) ease-spring"
          style={{ translate: `0 calc(${at} * (100% + 1px))` }}
        />
      )}
      {projects.map((project) => (
        <SidebarProject key={project.id} project={project} active={project.id === activeProjectId} />
      ))}
      {ready && projects.length === 0 && (
        <button
          type="button"
          onClick={addProject}
          className="mx-1 mt-1 grid justify-items-center gap-2 rounded-md border border-dashed border-line-strong px-3 py-5 text-sm text-faint transition-colors duration-(--t-fast) hover:border-line-hover hover:text-fg"
        >
          <FolderPlus size={20} />
          Add your first project folder
        </button>
      )}
    </div>
  )
}

function NeedsInput() {
  // Serves to put a project's name under each task; the name stays blank if the project is not in
  // the list.
  const projects = useStore((state) => state.projects)
  // The list is compared item by item, so a store change that leaves the same task objects in the
  // same order does not render this again.
  const asking = useStore(useShallow((state) => askingTasks(state.tasks)))
  // Without such tasks the heading goes, too. This has to come after the hooks, which must run in
  // the same order on every render.
  if (asking.length === 0) return null
  return (
    <section aria-label="Needs input" className="flex-none pt-2 pb-1">
      <h2 className="caption flex items-center gap-1.5 px-2 pb-[5px] text-waiting">
        <CircleQuestionMark size={12} />
        Needs input · {asking.length}
      </h2>
      <ul className="-mr-2 max-h-[148px] overflow-x-hidden overflow-y-auto *:w-[calc(var(--sidebar)-16px)]">
        {asking.map((task) => (
          <li key={task.id}>
            <button
              type="button"
              title={needsInputPreview(task.statusText, 300) || undefined}
              onClick={() => {
                // Read at the click, so the component does not subscribe to these actions. The
                // project is made active before its tab is set and the task selected.
                const { setActiveProject, setProjectTab, selectTask } = useStore.getState()
                setActiveProject(task.projectId)
                setProjectTab(task.projectId, 'tasks')
                // Last, because a change of project clears the selection.
                selectTask(task.id)
              }}
              className="block w-full rounded-sm px-2 py-1 text-left transition-colors duration-(--t-fast) hover:bg-hover focus-visible:-outline-offset-2"
            >
              <span dir="auto" className="block truncate text-sm/4">
                {task.title}
              </span>
              <span className="block truncate text-cap/4 text-faint">
                {projects.find(({ id }) => id === task.projectId)?.name}
              </span>
            </button>
          </li>
        ))}
      </ul>
    </section>
  )
}
