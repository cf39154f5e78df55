import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { makeEmptyRepo, makeHome } from '../../../tests/support/repos.ts'
import type { GuardContext } from './context.ts'
import { checkGuardPath } from './paths.ts'
import type { AccessKind } from './targets.ts'

let home: string
let context: GuardContext

// home/p is a project with the repository "repo" and loose files; home/temp is its scratch place.
beforeAll(() => {
  home = makeHome()
  const at = (path: string): string => join(home, path)
  makeEmptyRepo(at('p/repo')).commit('First', { 'src/a': 'a', 'src/b.log': 'b', '.gitignore': '*.log\nreports/\n' })
  for (const folder of ['p/loose/dist/a', 'p/big/inner', 'p/private/keys', 'temp/kivo-run', 'temp/kivo-npm-cache']) {
    mkdirSync(at(folder), { recursive: true })
  }
  mkdirSync(at('p/repo/:'))
  const tool = makeEmptyRepo(at('p/tool'))
  tool.git('config', 'core.bare', 'true')
  for (const path of ['tool/bare.git', 'repo/bare.git']) tool.git('init', '--quiet', '--bare', at(`p/${path}`))
  writeFileSync(at('p/loose/file'), '')
  symlinkSync(at('p/repo/src'), at('p/link'))
  symlinkSync(at('p/repo/src/a'), at('p/loose/link'))
  context = {
    roots: [at('p')],
    repos: [at('p/repo')],
    forbiddenRoots: [at('p/private/keys')],
    uncoveredPaths: [at('p/big/inner')],
    allowGitCommit: false,
    looseSnapshot: true,
    tempRoots: [at('temp')],
  }
})

function judge(kind: AccessKind, path: string, more: Partial<GuardContext> = {}, deadline?: number): string {
  const verdict = checkGuardPath(path, { ...context, ...more }, join(home, 'p'), kind, deadline)
  return verdict.allow ? 'allowed' : verdict.reason.replace('. Use kivo_agent.request_approval.', '')
}

const BLOCKED = 'Private or uncovered path'
const IGNORED = 'Gitignored path has no checkpoint coverage'
const PRIVATE_TEMP = 'kIVO private temp data'

test('refuses a way back from below a file, which many programs take out of the text before they look', () => {
  expect(judge('read', 'loose/file/a/../../../private/keys/a')).toContain('ENOTDIR')
})

test.each<[AccessKind, string, string]>([
  ['read', 'big', 'allowed'],
  ['read', 'big/inner/a', BLOCKED],
  ['read', 'private', BLOCKED],
  ['read', '/etc/hosts', 'allowed'],
  // Texts that a command prints or searches for, and no paths.
  ['read', 'loose/file/a', 'allowed'],
  ['read', '長い文'.repeat(30), 'allowed'],
  ['cwd', 'private', 'allowed'],
  ['cwd', 'private/keys/a', BLOCKED],
  ['delete', 'big', BLOCKED],

  ['write', 'link/new', 'allowed'],
  ['write', 'link/new.log', IGNORED],
  // The system climbs from where the link leads, into the repository.
  ['write', 'link/../new.log', IGNORED],
  ['cwd', 'link/..', 'Ambiguous logical and physical working directory'],
  // A name that git would read as a pattern for the whole repository.
  ['write', 'repo/:/src/b.log', IGNORED],
  ['write', 'repo/:/reports', 'allowed'],
  ['write-directory', 'repo/reports', IGNORED],
  ['write-directory', 'repo/src', IGNORED],
  ['write-directory', 'loose', 'allowed'],
  ['write-directory', 'loose/file', 'Expected a directory output target'],
  ['write', 'loose', 'Expected a file write target'],
  ['make-directory', 'repo/src', 'allowed'],
  ['make-directory', '../outside', 'Write outside guarded roots'],
  ['delete', 'repo/src', IGNORED],
  ['delete', 'repo/dist/b.log', 'allowed'],
  ['cache', 'repo/node_modules/.cache/eslint/', 'allowed'],
  ['cache', 'repo/b.log', IGNORED],
  ['delete', 'loose/link', 'allowed'],
  // Beside a bare repository lie ordinary files, inside it none.
  ['cwd', 'tool', 'allowed'],
  ['write', 'tool/notes', 'allowed'],
  ['write', 'tool/.git/config', 'Git metadata or private configuration'],
  ['write', 'tool/bare.git/config', 'Uncheckpointed repository boundary'],
  ['write', 'repo/bare.git/config', 'allowed'],
  ['delete', '.', BLOCKED],
  ['write', 'repo/.git/../a', 'Git metadata or private configuration'],
  ['write', 'loose/.Claude/settings.json', 'Git metadata or private configuration'],
  ['write', '', 'Invalid tool path'],

  ['write', '../temp/a', 'allowed'],
  ['write', '../temp', 'Write outside guarded roots'],
  ['write', '../temp/kivo-run/a', PRIVATE_TEMP],
  ['cwd', '../temp/kivo-run', PRIVATE_TEMP],
  ['write', '../temp/kivo-npm-cache/a', 'allowed'],
  ['write', '../a', 'Write outside guarded roots'],
])('%s "%s": %s', (kind, path, expected) => {
  expect(judge(kind, path)).toBe(expected)
})

test('a path has its limits', () => {
  expect(judge('read', 'a/'.repeat(257))).toBe('Tool path is too deep')
  expect(judge('read', 'a'.repeat(16_384))).toBe('Tool path is too long')
  expect(judge('write', 'loose/new', {}, Date.now() - 1)).toBe('Guard path validation timed out')
})

test('what is covered depends on the context', () => {
  const noBoundaries = { forbiddenRoots: [], uncoveredPaths: [] }
  expect(judge('write', 'loose/new', { looseSnapshot: false })).toBe('No checkpoint coverage')
  expect(judge('delete', 'loose/dist', { looseSnapshot: false })).toBe('allowed')
  expect(judge('write', 'repo/src/a', { repos: [] })).toBe('Uncheckpointed repository boundary')
  expect(judge('delete', '.', noBoundaries)).toBe('Cannot replace a guarded root')
  expect(judge('delete', '../p', { ...noBoundaries, roots: [join(home, 'p/loose')], tempRoots: [home] })).toBe(
    'Cannot replace a guarded root',
  )
})
