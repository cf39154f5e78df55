import { useEffect } from 'react'
import { hasOpenOverlay } from '../kit/overlays.ts'
import { mod } from '../lib/format.ts'
import { takesText } from '../lib/takesText.ts'
import { PROJECT_TABS, type Store } from '../store/state.ts'
import { useStore } from '../store/useStore.ts'

type KeyPress = Pick<KeyboardEvent, 'key' | 'metaKey' | 'ctrlKey' | 'shiftKey' | 'altKey'>

export interface Place {
  /** The key was pressed in a text field or the terminal. */
  readonly typing: boolean
  /** A dialog, menu or drag is under way. */
  readonly covered: boolean
  /** In text fields there, Control with a letter moves the caret or deletes. */
  readonly onMac: boolean
}

const onMac = mod === '⌘'

/** What a key press does in the whole window, or null. */
export function shortcutFor(press: KeyPress, store: Store, { typing, covered, onMac }: Place): (() => void) | null {
  const { activeProjectId, selectedTaskId, set } = store
  const key = press.key.toLowerCase()
  const command = press.metaKey || (press.ctrlKey && !(onMac && typing))
  if (command && key === 'k') return () => set({ paletteOpen: !store.paletteOpen })
  if (press.ctrlKey && key === '`') return () => store.toggleTerminal()
  // What these open or change would lie below.
  if (covered) return null

  const step = { arrowleft: -1, arrowright: 1 }[key]
  if (step && isCommandAlone(press) && activeProjectId) {
    if (typing) return null
    const at = PROJECT_TABS.indexOf(store.projectTab[activeProjectId] ?? 'tasks')
    const next = PROJECT_TABS.at((at + step) % PROJECT_TABS.length) ?? 'tasks'
    return () => store.setProjectTab(activeProjectId, next)
  }
  if (command && press.shiftKey && key === 'e' && selectedTaskId) return () => store.toggleDrawerExpanded()
  if (command && key === 'n' && activeProjectId) return () => set({ newTaskOpen: true })
  if (command && key === ',' && activeProjectId) return () => set({ settingsOpen: true })
  if (command && /^[1-9]$/.test(key)) {
    const project = store.projects[Number(key) - 1]
    return project ? () => store.setActiveProject(project.id) : null
  }
  if (key === 'escape' && selectedTaskId && !typing) return () => store.selectTask(null)
  return null
}

function isCommandAlone({ metaKey, ctrlKey, shiftKey, altKey }: KeyPress): boolean {
  return metaKey && !ctrlKey && !shiftKey && !altKey
}

/** With these letters the browser that draws the window prints, saves, reloads, or opens windows of its own. */
const BROWSER_LETTERS: ReadonlySet<string> = new Set(onMac ? 'ntpsoujry' : 'ntpsoujrh')

function isBrowserKey({ key, metaKey, ctrlKey, shiftKey }: KeyboardEvent): boolean {
  const letter = key.toLowerCase()
  if (key === 'F5') return true
  if (!(onMac ? metaKey : ctrlKey)) return false
  // It closes the window. Only on a Mac the agents go on without one.
  if (letter === 'w') return !onMac || hasOpenOverlay()
  return BROWSER_LETTERS.has(letter) || (letter === 'c' && shiftKey)
}

export function useShortcuts(): void {
  useEffect(() => {
    // Before any element sees the key: in the terminal it means something else.
    const onFirst = (event: KeyboardEvent): void => {
      const toggles = event.key.toLowerCase() === 't' && isCommandAlone(event)
      if (toggles && !event.repeat) useStore.getState().toggleTerminal()
      // A stray Escape would reach the shell as the first half of another key.
      const own = isInUntouchedTerminal(event.target) && (answer(event) || event.key === 'Escape')
      if (!toggles && !own) return
      event.preventDefault()
      event.stopImmediatePropagation()
    }
    const onLast = (event: KeyboardEvent): void => {
      if (event.defaultPrevented || event.isComposing) return
      if (answer(event) || isBrowserKey(event)) event.preventDefault()
    }
    addEventListener('keydown', onFirst, true)
    addEventListener('keydown', onLast)
    return () => {
      removeEventListener('keydown', onFirst, true)
      removeEventListener('keydown', onLast)
    }
  }, [])
}

/** Does what the key stands for. False: nothing. */
function answer(event: KeyboardEvent): boolean {
  const place = { typing: takesText(event.target), covered: hasOpenOverlay(), onMac }
  const act = shortcutFor(event, useStore.getState(), place)
  if (act && !event.repeat) act()
  return act !== null
}

function isInUntouchedTerminal(target: EventTarget | null): boolean {
  return target instanceof Element && target.closest('[data-untouched]') !== null
}
