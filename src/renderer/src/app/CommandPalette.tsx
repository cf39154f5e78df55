/*
 * Draws a palette over the window that searches commands, projects and the tasks of the active
 * project. It is mounted only while `paletteOpen` is set in the store, so each opening starts with
 * an empty search. cmdk filters and orders the rows with `match`; tasks are ranked and cut with
 * the same function beforehand, so that few of them are drawn. Choosing a row closes the palette
 * first and then runs the row's action.
 */
import { Command, defaultFilter, useCommandState } from 'cmdk'
import {
  Bot,
  CreditCard,
  FileText,
  Folder,
  FolderPlus,
  Plus,
  Search,
  Settings,
  Smartphone,
  SquareKanban,
  SquareTerminal,
  Wallet,
} from 'lucide-react'
import { useMemo, useRef, type ReactNode } from 'react'
import { createPortal, flushSync } from 'react-dom'
import { Kbd } from '../kit/Kbd.tsx'
import { useModalFocus } from '../kit/modalFocus.ts'
import { useOverlay } from '../kit/overlays.ts'
import { pressBeside } from '../kit/pressBeside.ts'
import { DETAILS_ID, focusDetails } from '../lib/details.ts'
import { mod } from '../lib/format.ts'
import { addProject } from '../store/addProject.ts'
import type { SettingsTab } from '../store/state.ts'
import { useStore } from '../store/useStore.ts'

/** Every command, project and task, a few keys away. */
export function CommandPalette() {
  const open = useStore((state) => state.paletteOpen)
  // The hooks for the overlay and the focus sit in the inner component, so they run only while the
  // palette is there. The portal keeps the panel out of the clipping and stacking of whatever
  // draws this component.
  return open ? createPortal(<Palette />, document.body) : null
}

/** Letters strewn over a text match it too, but so weakly that the row only hides the better ones. */
function match(text: string, search: string): number {
  // cmdk hides a row whose score is 0. A score of 0.05 therefore becomes 0 and the row goes, while
  // one of exactly 0.1 stays.
  const score = defaultFilter(text, search)
  return score < 0.1 ? 0 : score
}

/**
 * Lives outside the components, so it is the same function at every render, and `Item` can use it
 * as well as the backdrop.
 */
const close = (): void => useStore.getState().set({ paletteOpen: false })

function Palette() {
  const panel = useRef<HTMLDivElement>(null)
  // Both hooks get a fixed `true`, since this component does not exist while the palette is
  // closed.
  useOverlay(true, close)
  useModalFocus(panel, true)
  return (
    <div
      className="fixed inset-0 z-(--z-palette) bg-backdrop backdrop-blur-(--backdrop-blur) transition-opacity duration-(--t-fast) starting:opacity-0"
      onMouseDown={pressBeside(close)}
    >
      <Command
        ref={panel}
        role="dialog"
        aria-modal="true"
        aria-label="Commands"
        label="Commands"
        loop
        filter={match}
        // Ctrl+K and Ctrl+N belong to the window.
        vimBindings={false}
        className="mx-auto mt-[14vh] w-[580px] max-w-[calc(100vw-32px)] overflow-hidden rounded-lg bg-pop shadow-dialog outline-none"
      >
        <div className="flex h-[46px] items-center gap-2.5 border-b border-line px-4">
          <Search size={16} className="text-faint" />
          <Command.Input
            placeholder="Type a command or search…"
            className="min-w-0 flex-1 bg-transparent text-lg outline-none placeholder:text-faint"
          />
        </div>
        <Command.List className="max-h-[380px] scroll-py-1.5 overflow-y-auto px-1.5 pt-1 pb-1.5">
          <Command.Empty className="py-6 text-center text-sm text-faint">Nothing found.</Command.Empty>
          <Actions />
          <Projects />
          <Tasks />
        </Command.List>
      </Command>
    </div>
  )
}

/**
 * Rows that act on a project are left out while none is active. The others work without one.
 */
function Actions() {
  const projectId = useStore((state) => state.activeProjectId)
  const { set, setProjectTab, toggleTerminal } = useStore.getState()
  // Gives back a handler and does nothing yet: `settings('workers')` is called while drawing, and
  // the store changes only when the row is chosen.
  const settings = (tab: SettingsTab) => () => set({ globalSettingsOpen: true, globalSettingsTab: tab })
  return (
    <Group heading="Actions">
      {projectId && (
        <>
          <Item icon={<Plus />} hotkey={`${mod}N`} onSelect={() => set({ newTaskOpen: true })}>
            New task
          </Item>
          <Item icon={<FileText />} onSelect={() => set({ newTaskOpen: true, newTaskPrefill: { mode: 'plan' } })}>
            New plan
          </Item>
          <Item icon={<FileText />} onSelect={() => setProjectTab(projectId, 'documents')}>
            Go to Documents
          </Item>
        </>
      )}
      <Item icon={<SquareTerminal />} hotkey="⌘T" onSelect={() => toggleTerminal()}>
        Toggle terminal
      </Item>
      {projectId && (
        <Item icon={<Settings />} hotkey={`${mod},`} onSelect={() => set({ settingsOpen: true })}>
          Project settings
        </Item>
      )}
      <Item icon={<CreditCard />} onSelect={settings('subscriptions')}>
        Settings: Subscriptions
      </Item>
      <Item icon={<Bot />} onSelect={settings('workers')}>
        Settings: Models & tiers
      </Item>
      <Item icon={<Wallet />} onSelect={settings('openrouter')}>
        Settings: OpenRouter & spending
      </Item>
      <Item icon={<Smartphone />} onSelect={settings('remote')}>
        Settings: Remote access
      </Item>
      <Item icon={<FolderPlus />} onSelect={addProject}>
        Add project folder
      </Item>
    </Group>
  )
}

/**
 * The path is part of the search value, so a project is found by its folder too, and two projects
 * with the same name remain two rows for cmdk. The hotkeys follow the order of the list: index 0
 * shows 1, index 8 shows 9, and a tenth project shows none. `shortcutFor` counts the same list in
 * the same way.
 */
function Projects() {
  const projects = useStore((state) => state.projects)
  if (projects.length === 0) return null
  return (
    <Group heading="Projects">
      {projects.map(({ id, name, path }, index) => (
        <Item
          key={id}
          value={`project ${name} ${path}`}
          icon={<Folder />}
          hotkey={index < 9 ? `${mod}${index + 1}` : undefined}
          onSelect={() => useStore.getState().setActiveProject(id)}
        >
          {name}
        </Item>
      ))}
    </Group>
  )
}

/** Who finds a task by keyboard goes on in its drawer, and not where the closing palette puts the focus. */
function showTask(id: string): void {
  // `Item` runs this right after `close`, in the same click or key press. The timeout lets that
  // finish, so the closing palette cannot take the focus back afterwards.
  setTimeout(() => {
    // Without the flush the drawer might not be in the document yet when the next line looks for
    // it.
    flushSync(() => useStore.getState().selectTask(id))
    // If the focus is inside the details already, it stays on the element that has it.
    if (!document.getElementById(DETAILS_ID)?.contains(document.activeElement)) focusDetails()
  })
}

/** More rows than anybody reads would only make the keys slow. */
const MAX_TASKS = 60

/**
 * Cuts the rows only after ranking them over all tasks of the project. Left to cmdk alone, the
 * search would see just the rows that are drawn, and a task beyond the first 60 could not be
 * found.
 */
function Tasks() {
  const projectId = useStore((state) => state.activeProjectId)
  const all = useStore((state) => state.tasks)
  // This hook needs the context of `Command`, so the search can be read only in a component drawn
  // inside it.
  const search = useCommandState((state) => state.search)
  const tasks = useMemo(() => {
    const rows = Object.values(all)
      .filter((task) => task.projectId === projectId)
      // Titles can be the same.
      .map(({ id, title }) => ({ id, title, value: `task ${title} ${id}` }))
    // With nothing typed there is nothing to rank by, so the first 60 appear in the order the
    // store gives them.
    if (search === '') return rows.slice(0, MAX_TASKS)
    // Scores the same value with the same function that cmdk gets, so both agree on which rows
    // fit. Of three rows with the raw scores 0.4, 0.05 and 0.9, the second drops to 0 and is
    // filtered out.
    const ranked = rows.map((row) => ({ ...row, score: match(row.value, search) })).filter(({ score }) => score > 0)
    // Those two then come as 0.9 and 0.4. Sorting has to come before the cut, or a good match far
    // down would be lost. It sorts in place, but on an array made just above, so the store is not
    // touched.
    return ranked.sort((a, b) => b.score - a.score).slice(0, MAX_TASKS)
  }, [all, projectId, search])
  if (tasks.length === 0) return null
  return (
    <Group heading="Tasks">
      {tasks.map(({ id, title, value }) => (
        <Item key={id} value={value} icon={<SquareKanban />} onSelect={() => showTask(id)}>
          {title}
        </Item>
      ))}
    </Group>
  )
}

function Group({ heading, children }: { readonly heading: string; readonly children: ReactNode }) {
  return (
    <Command.Group heading={<span className="caption block px-2.5 pt-2 pb-[5px]">{heading}</span>}>
      {children}
    </Command.Group>
  )
}

interface ItemProps {
  readonly icon: ReactNode
  /**
   * `undefined` is allowed by name because `Projects` passes it for rows after the ninth.
   */
  readonly hotkey?: string | undefined
  /** What the search looks at; without it the text. */
  readonly value?: string
  readonly onSelect: () => void
  /**
   * Plain text and not any node, because it also serves as the tooltip and, without `value`, as
   * what the search looks at.
   */
  readonly children: string
}

function Item({ icon, hotkey, value, onSelect, children }: ItemProps) {
  return (
    <Command.Item
      value={value ?? children}
      className="flex h-8 items-center gap-[9px] rounded-[5px] px-2.5 data-[selected=true]:bg-selected"
      onSelect={() => {
        // The order matters to `showTask`, which counts on the palette having been told to close
        // before it sets its timeout.
        close()
        onSelect()
      }}
    >
      <span className="grid w-3.5 flex-none place-items-center text-faint">{icon}</span>
      <span title={children} className="truncate">
        {children}
      </span>
      {hotkey && <Kbd className="ml-auto">{hotkey}</Kbd>}
    </Command.Item>
  )
}
