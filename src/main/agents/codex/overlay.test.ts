/*
 * Exercises the private Codex home on real folders: what it links and writes, what cleanup brings
 * back to the user's home, and which settings its config takes over. Each test gets its own base
 * home, with a login and a permission setting, and an overlay root beside it. The root has to lie
 * outside the base, or creating an overlay throws.
 */
import {
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { createCodexHomeOverlay, removeLeftoverOverlays, sanitizedConfigToml } from './overlay.ts'

const guard = { rules: 'rules', hook: 'the hook', project: '/the/project' }

let folder: string
let base: string
let root: string

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'codex-overlay-'))
  base = join(folder, 'codex')
  root = join(folder, 'overlays')
  mkdirSync(base)
  writeFileSync(join(base, 'auth.json'), 'old login')
  writeFileSync(join(base, 'config.toml'), 'approval_policy = "never"\n')
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

const login = (): string => readFileSync(join(base, 'auth.json'), 'utf8')

/** Saves a login as some versions of Codex do: with a new file in place of the link. */
function refreshLogin(home: string): void {
  // Removes the link itself, not the login it leads to, so the base keeps "old login" until
  // cleanup copies the new file back.
  rmSync(join(home, 'auth.json'))
  writeFileSync(join(home, 'auth.json'), 'new login')
}

it('shares login and sessions, but no permissions, and leaves them when it goes', () => {
  const place = join(folder, 'repository')
  mkdirSync(join(place, '.git'), { recursive: true })
  const { home, rulesFile, links, cleanup } = createCodexHomeOverlay(base, { ...guard, places: [place] }, root)
  // Reading through the link shows the contents of the place, which proves that it leads there.
  expect(links.map((link) => readdirSync(link))).toEqual([['.git']])
  // The base had no sessions folder: it is made there before linking, so that new sessions outlive
  // the overlay. Entries that the base lacks, such as history.jsonl, get no link.
  expect(readdirSync(home).sort()).toEqual(['auth.json', 'config.toml', 'hooks.json', 'place-0', 'rules', 'sessions'])
  expect(lstatSync(join(home, 'auth.json')).isSymbolicLink()).toBe(true)
  expect(readFileSync(join(home, 'config.toml'), 'utf8')).not.toContain('approval_policy')
  expect(readFileSync(rulesFile, 'utf8')).toBe('rules')
  expect(statSync(rulesFile).mode & 0o777).toBe(0o600)
  writeFileSync(join(home, 'sessions', 's1'), 'session')
  cleanup()
  // A second call finds the home gone and must neither throw nor touch the base.
  cleanup()
  expect(readdirSync(root)).toEqual([])
  expect(login()).toBe('old login')
  expect([join(base, 'sessions/s1'), join(place, '.git')].map(existsSync)).toEqual([true, true])
})

it('keeps a login that Codex has refreshed, unless the user has logged in again since', () => {
  const refreshed = createCodexHomeOverlay(base, guard, root)
  refreshLogin(refreshed.home)
  refreshed.cleanup()
  expect(login()).toBe('new login')
  // The base file was written with default permissions; the refreshed one must be readable by its
  // owner alone.
  expect(statSync(join(base, 'auth.json')).mode & 0o777).toBe(0o600)

  const outdated = createCodexHomeOverlay(base, guard, root)
  refreshLogin(outdated.home)
  writeFileSync(join(base, 'auth.json'), 'newest login')
  // A minute ahead, in seconds as utimesSync takes them. Files written in quick succession may
  // carry the same time, and on a tie the overlay's login wins.
  const later = Date.now() / 1000 + 60
  utimesSync(join(base, 'auth.json'), later, later)
  outdated.cleanup()
  expect(login()).toBe('newest login')
})

it('clears what a killed core has left behind, with its login', () => {
  // Cleanup is left out on purpose, as when the process is killed. The base is then found again
  // through the sessions link.
  refreshLogin(createCodexHomeOverlay(base, guard, root).home)
  // What the Finder leaves in a folder that somebody has looked at.
  writeFileSync(join(root, '.DS_Store'), '')
  removeLeftoverOverlays(root)
  expect(readdirSync(root)).toEqual(['.DS_Store'])
  expect(login()).toBe('new login')
  // A root that doesn't exist is no error.
  removeLeftoverOverlays(join(folder, 'nothing'))
})

it('refuses to lie inside the home it protects', () => {
  const message = 'Codex overlay directory must be outside base CODEX_HOME'
  expect(() => createCodexHomeOverlay(base, guard, base)).toThrow(message)
  expect(() => createCodexHomeOverlay(base, guard, join(base, 'x'))).toThrow(message)
  // The check runs before any folder is made, so a refusal leaves no trace in the base.
  expect(existsSync(join(base, 'x'))).toBe(false)
  // The other way round is allowed: a base inside the root, here even one that doesn't exist yet.
  createCodexHomeOverlay(join(root, 'home'), guard, root).cleanup()
})

// The value is taken from the top level alone and written anew in double quotes, whatever quotes,
// indent or comment it had. An unknown value, or a setting below a table header, is left out.
it.each([
  ['cli_auth_credentials_store = "file"', 'cli_auth_credentials_store = "file"'],
  [`model = "x"\n  cli_auth_credentials_store='keyring' # safe`, 'cli_auth_credentials_store = "keyring"'],
  ['cli_auth_credentials_store = "elsewhere"', undefined],
  ['[profile]\ncli_auth_credentials_store = "file"', undefined],
])('takes over from %j', (config, expected) => {
  writeFileSync(join(base, 'config.toml'), config)
  // The first line, a fixed comment, is skipped.
  const [, ...lines] = sanitizedConfigToml(base, true, '/a "b"').split('\n')
  const tables = ['[agents]', 'enabled = false', '', String.raw`[projects."/a \"b\""]`, 'trust_level = "untrusted"', '']
  expect(lines).toEqual([...(expected ? [expected] : []), '', ...tables])
})
