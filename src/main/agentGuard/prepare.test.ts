import { readdirSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { makeEmptyRepo, makeFolder, makeRepo, makeWorktree } from '../../../tests/support/repos.ts'
import { privateTempRoot } from '../base/privateTemp.ts'
import type { GuardContext } from './context.ts'
import { codexRules, CLAUDE_DENY_RULES } from './denyRules.ts'
import { prepareGuard, type PreparedGuard } from './prepare.ts'

// Private folders lie below it.
process.env['TMPDIR'] = makeFolder()
const script = join(makeFolder({ 'hook.js': '// the hook' }), 'hook.js')

function prepare(
  repository: string,
  more: Partial<GuardContext> = {},
  cliVersion = '1.2.3',
  checkouts: readonly string[] = [],
): PreparedGuard {
  const context = {
    roots: [repository],
    repos: [repository],
    forbiddenRoots: [],
    uncoveredPaths: [],
    allowGitCommit: false,
    looseSnapshot: false,
    ...more,
  }
  return prepareGuard({ provider: 'codex', cliVersion, profile: 'worker', context, script, checkouts })
}

test('a linked worktree is guarded with both its git folders, until the run ends', () => {
  const repo = makeRepo()
  const worktree = makeWorktree(repo)
  const guard = prepare(worktree.path)
  expect(guard.sandboxDenyWrite).toEqual([
    worktree.git('rev-parse', '--absolute-git-dir'),
    join(repo.path, '.git'),
    join(worktree.path, '.git'),
  ])
  const folder = dirname(guard.contextFile)
  expect([statSync(folder).mode & 0o777, statSync(guard.contextFile).mode & 0o777]).toEqual([0o700, 0o600])
  const written = JSON.parse(readFileSync(guard.contextFile, 'utf8')) as GuardContext
  expect(written.forbiddenRoots).toEqual([folder, script, dirname(script)])
  expect(written.tempRoots).toContain('/tmp')

  guard.cleanup()
  guard.cleanup()
  expect(readdirSync(privateTempRoot())).toEqual([])
})

test('no command may change or move away the repositories inside the project', () => {
  const { path } = makeRepo()
  const inner = ['apps/web', 'apps/linked'].map((name) => makeEmptyRepo(join(path, name)).path)
  const elsewhere = makeRepo().path
  rmSync(join(path, 'apps/linked/.git'), { recursive: true })
  symlinkSync(join(elsewhere, '.git'), join(path, 'apps/linked/.git'))
  const guard = prepare(path, {}, undefined, [path, ...inner])
  expect(guard.sandboxDenyWrite).toEqual([path, join(path, 'apps/web'), elsewhere].map((repo) => join(repo, '.git')))
  const places = guard.sandboxAllowWrite.filter((place) => place.startsWith(path))
  expect(places).toEqual(['apps', 'apps/web', 'apps/linked'].map((name) => join(path, name)))
  guard.cleanup()
})

test('what can not be guarded is refused and leaves nothing behind', () => {
  const { path, write } = makeRepo()
  expect(() => prepare(path, { roots: [] })).toThrow('Incomplete guard context')
  expect(() => prepare(path, { tempRoots: ['/tmp/..'] })).toThrow('Invalid guard tempRoots')
  expect(() => prepare(path, { uncoveredPaths: Array(2001).fill('/a') })).toThrow('Invalid guard uncoveredPaths')
  expect(() => prepare(path, { more: 1 } as object)).toThrow('Unknown guard context field')
  const longPaths = Array.from({ length: 300 }, (_, index) => `/${index}${`/${'x'.repeat(250)}`.repeat(15)}`)
  expect(() => prepare(path, { uncoveredPaths: longPaths })).toThrow('Guard context is too large')
  expect(() => prepare(path, {}, '1.2')).toThrow('Agent guard unavailable for this provider/CLI version')
  write({ '.git': null })
  writeFileSync(join(path, '.git'), 'broken')
  expect(() => prepare(path)).toThrow('Unreadable git metadata for a guarded repository')
  rmSync(join(path, '.git'))
  symlinkSync('elsewhere', join(path, '.git'))
  expect(() => prepare(path)).toThrow('Unsupported git metadata for a guarded repository')
  expect(readdirSync(privateTempRoot())).toEqual([])
})

test('agent tools get the deny rules in their own languages', () => {
  expect(CLAUDE_DENY_RULES).toHaveLength(90)
  expect([CLAUDE_DENY_RULES[0], CLAUDE_DENY_RULES.at(-1)]).toEqual(['Bash(git push:*)', 'Bash(helm uninstall:*)'])
  const lines = codexRules({ allowGitCommit: false }, false).split('\n')
  expect(lines).toHaveLength(93)
  expect(lines).toContain('prefix_rule(pattern=["git","stash",["drop","clear"]], decision="forbidden")')
  expect(codexRules({ allowGitCommit: true }, false)).not.toContain('"commit"')
})

test.each([
  ['0.149.1', false],
  ['0.150.0', true],
  ['1.0.0-beta.1', true],
])('Codex %s may start its shell only where it asks the hook: %s', (version, hooked) => {
  const guard = prepare(makeRepo().path, {}, version)
  expect(guard.codexHook).toBe(hooked)
  expect(guard.codexRules.includes('["bash"]')).toBe(!hooked)
  expect(guard.codexRules).toContain('["git","push"]')
  guard.cleanup()
})
