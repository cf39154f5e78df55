/*
 * Listens for keys on the whole window while the component using `useShortcuts` is mounted. One
 * listener takes a single key in the capture phase, before the elements; the other waits until
 * they have had their turn and skips what they have claimed. It asks `shortcutFor`, which only
 * decides and returns the deed as a function, so that the browser's own action is prevented just
 * where there is something to do.
 */
import { useEffect } from 'react'
import { hasOpenOverlay } from '../../components/overlays.ts'
import type { ProjectTabId } from '../../store/storage.ts'
import type { Store } from '../../store/state.ts'
import { useStore } from '../../store/useStore.ts'

export const TAB_ORDER: readonly ProjectTabId[] = ['tasks', 'chat', 'repos', 'documents']

export type KeyPress = Pick<KeyboardEvent, 'key' | 'metaKey' | 'ctrlKey' | 'shiftKey' | 'altKey'>

export interface Place {
  /** The key was pressed in a text field or the terminal. */
  readonly typing: boolean
  /** A dialog, menu or drag is under way. */
  readonly covered: boolean
}

/** What a key press does in the whole window, or null. */
export function shortcutFor(press: KeyPress, store: Store, { typing, covered }: Place): (() => void) | null {
  // The order of the checks matters: the two above the `covered` test work over an open dialog
  // too, which lets the palette's key close it again.
  const { activeProjectId, selectedTaskId, set } = store
  const key = press.key.toLowerCase()
  const command = press.metaKey || press.ctrlKey
  if (command && key === 'k') return () => set({ paletteOpen: !store.paletteOpen })
  if (press.ctrlKey && key === '`') return () => store.toggleTerminal()
  // What these open or change would lie below.
  if (covered) return null

  const step = { arrowleft: -1, arrowright: 1 }[key]
  if (step && isCommandAlone(press) && activeProjectId) {
    // In a text field these keys move the cursor, so they are left to it.
    if (typing) return null
    const at = TAB_ORDER.indexOf(store.projectTab[activeProjectId] ?? 'tasks')
    // Wraps around at both ends: from 'tasks' (0) to the left gives -1, which `at` reads as
    // 'documents'; from 'documents' (3) to the right gives 4 % 4 = 0, 'tasks'.
    const next = TAB_ORDER.at((at + step) % TAB_ORDER.length) ?? 'tasks'
    return () => store.setProjectTab(activeProjectId, next)
  }
  if (command && press.shiftKey && key === 'e' && selectedTaskId) return () => store.toggleDrawerExpanded()
  if (command && key === 'n' && activeProjectId) return () => set({ newTaskOpen: true })
  if (command && key === ',' && activeProjectId) return () => set({ settingsOpen: true })
  if (command && /^[1-9]$/.test(key)) {
    // Key 1 is the project at index 0. For a number without a project, null leaves the key to the
    // browser.
    const project = store.projects[Number(key) - 1]
    return project ? () => store.setActiveProject(project.id) : null
  }
  if (key === 'escape' && selectedTaskId && !typing) return () => store.selectTask(null)
  return null
}

/**
 * Stricter than `command` above: Ctrl does not count in place of Meta.
 */
function isCommandAlone({ metaKey, ctrlKey, shiftKey, altKey }: KeyPress): boolean {
  return metaKey && !ctrlKey && !shiftKey && !altKey
}

export function useShortcuts(): void {
  useEffect(() => {
    // Before any element sees it: in the terminal the same key means something else.
    const onTerminalKey = (event: KeyboardEvent): void => {
      if (event.key.toLowerCase() !== 't' || !isCommandAlone(event)) return
      event.preventDefault()
      event.stopImmediatePropagation()
      // A held key is swallowed as well, but toggles only once.
      if (!event.repeat) useStore.getState().toggleTerminal()
    }
    const onKeyDown = (event: KeyboardEvent): void => {
      // An Escape that `useCardDrag` claimed during a drag ends here, and so do keys that belong
      // to an input method's composition.
      if (event.defaultPrevented || event.isComposing) return
      const place = { typing: isTyping(event.target), covered: hasOpenOverlay() }
      // The store is read at the press, so the listeners can be added once and still see the
      // current state.
      const act = shortcutFor(event, useStore.getState(), place)
      if (!act) return
      event.preventDefault()
      if (!event.repeat) act()
    }
    addEventListener('keydown', onTerminalKey, true)
    addEventListener('keydown', onKeyDown)
    return () => {
      // Needs the same capture flag as when it was added, or the listener would stay.
      removeEventListener('keydown', onTerminalKey, true)
      removeEventListener('keydown', onKeyDown)
    }
  }, [])
}

function isTyping(target: EventTarget | null): boolean {
  return target instanceof Element && target.closest('input, textarea, select, [contenteditable], .xterm') !== null
}
