/*
 * Puts the fake API on globalThis and writes the view state from the query string to localStorage
 * as it loads, so it must run before the app is imported.
 */
import { createFakeKivo } from './fakeKivo.ts'

const options = new URLSearchParams(location.search)
globalThis.kivo = createFakeKivo({ empty: options.has('empty') })

// A picture starts from a known state: "?tab=repos&terminal=open".
const tab = options.get('tab')
// Written on each load, even without a tab, so that a choice from an earlier visit does not leak
// in.
localStorage.setItem('kivo:projectTab', JSON.stringify(tab ? { ferry: tab } : {}))
localStorage.setItem('kivo:terminalOpen', String(options.get('terminal') === 'open'))
localStorage.setItem('kivo:drawerExpanded', String(options.has('expanded')))
localStorage.setItem('kivo:activeProject', '"ferry"')
