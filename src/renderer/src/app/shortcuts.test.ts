/*
 * Checks `shortcutFor` against the real store. `press` writes a starting state, turns text such as
 * "Control+Shift+N" into a key press, runs the action that comes back and returns just the store
 * values that changed. An empty object therefore means that the key did nothing.
 */
import { expect, test } from 'vitest'
import { projects } from '../../dev/data.ts'
import type { StoreData } from '../store/state.ts'
import { useStore } from '../store/useStore.ts'
import { shortcutFor, type Place } from './shortcuts.ts'

/**
 * Written into the store before each press that names no other state. Fields not listed here keep
 * what the press before left. The empty `projectTab` counts as the tasks tab.
 */
const BOARD: Partial<StoreData> = {
  projects,
  activeProjectId: 'ferry',
  projectTab: {},
  selectedTaskId: 'task',
  newTaskOpen: false,
  paletteOpen: false,
  settingsOpen: false,
}
const FREE: Place = { typing: false, covered: false, onMac: false }

/** Presses "Meta+Shift+x" and gives what has changed. */
function press(keys: string, { place = FREE, state = BOARD }: { place?: Place; state?: Partial<StoreData> } = {}) {
  const parts = keys.split('+')
  const held = (name: string): boolean => parts.includes(name)
  useStore.setState(state)
  const before = useStore.getState()
  const modifiers = { metaKey: held('Meta'), ctrlKey: held('Control'), shiftKey: held('Shift'), altKey: held('Alt') }
  // The last part is the key, passed on in the case it was written in. Where there is no shortcut,
  // null comes back and nothing is called.
  shortcutFor({ key: parts.at(-1)!, ...modifiers }, before, place)?.()
  // Compares by identity with the state taken after the starting values were written, so these do
  // not show up as changes.
  return Object.fromEntries(
    Object.entries(useStore.getState()).filter(([name, value]) => value !== before[name as keyof StoreData]),
  )
}

// Going left from tasks, the first tab, gives index -1, which `at` reads as the last one,
// documents. `Control+ArrowRight` does nothing because the arrows want Meta alone.
test.each([
  ['Control+k', { paletteOpen: true }],
  ['Control+`', { terminalOpen: false }],
  ['Meta+ArrowLeft', { projectTab: { ferry: 'documents' } }],
  ['Meta+ArrowRight', { projectTab: { ferry: 'chat' } }],
  ['Control+ArrowRight', {}],
  ['Meta+Shift+E', { drawerExpanded: true }],
  ['Control+Shift+N', { newTaskOpen: true }],
  ['Meta+,', { settingsOpen: true }],
  ['Control+2', { activeProjectId: 'tide', selectedTaskId: null }],
  ['Control+9', {}],
  ['n', {}],
  ['Escape', { selectedTaskId: null }],
])('%s on the board', (keys, changed) => {
  expect(press(keys)).toEqual(changed)
})

// One step right of the last tab is the length of the list, and the remainder by that length is 0,
// the first tab.
test('the tabs go round in a circle', () => {
  const state = { ...BOARD, projectTab: { ferry: 'documents' as const } }
  expect(press('Meta+ArrowRight', { state })).toEqual({ projectTab: { ferry: 'tasks' } })
})

// Arrows and Escape stay with the field. Control with a letter does so only on a Mac, where Meta
// still works.
test('a text field keeps the keys that mean something there', () => {
  const place = { ...FREE, typing: true }
  expect([press('Meta+ArrowLeft', { place }), press('Escape', { place })]).toEqual([{}, {}])
  expect(press('Control+n', { place })).toEqual({ newTaskOpen: true })
  const onMac = { place: { ...place, onMac: true } }
  expect([press('Control+n', onMac), press('Meta+n', onMac)]).toEqual([{}, { newTaskOpen: true }])
})

// The palette's key is looked at before `covered`, so it can also close the palette while that
// covers the window.
test('under a dialog only the palette and the terminal answer', () => {
  const place = { ...FREE, covered: true }
  expect(['Control+n', 'Control+,', 'Control+2', 'Escape'].map((keys) => press(keys, { place }))).toEqual([
    {},
    {},
    {},
    {},
  ])
  expect(press('Control+k', { place, state: { ...BOARD, paletteOpen: true } })).toEqual({ paletteOpen: false })
})

test('without a project there is nothing to create or set', () => {
  const state = { ...BOARD, activeProjectId: null, selectedTaskId: null }
  expect(['Control+n', 'Control+,', 'Meta+ArrowLeft'].map((keys) => press(keys, { state }))).toEqual([{}, {}, {}])
})
