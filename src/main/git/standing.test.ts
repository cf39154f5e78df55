import { afterEach, expect, test, vi } from 'vitest'
import { type Files, makeRepo } from '../../../tests/support/repos.ts'
import { standingOf } from './standing.ts'

afterEach(() => vi.unstubAllEnvs())

test.each<[string, boolean, readonly (readonly string[])[]]>([
  ['left alone', true, []],
  ['taken out of the history', false, [['reset', '-q', '--hard', 'HEAD~1']]],
  ['reverted', false, [['revert', '--no-edit', 'HEAD']]],
  [
    'reverted, which was reverted',
    true,
    [
      ['revert', '--no-edit', 'HEAD'],
      ['revert', '--no-edit', 'HEAD'],
    ],
  ],
  ['amended', true, [['commit', '-q', '--amend', '-m', 'Better words']]],
  ['rebased', true, [['rebase', '-q', 'elsewhere']]],
  [
    'rebased and reverted',
    false,
    [
      ['rebase', '-q', 'elsewhere'],
      ['revert', '--no-edit', 'HEAD'],
    ],
  ],
  [
    'reverted and rebased',
    false,
    [
      ['revert', '--no-edit', 'HEAD'],
      ['rebase', '-q', 'elsewhere'],
    ],
  ],
  [
    'made part of another commit',
    true,
    [
      ['reset', '-q', '--soft', 'HEAD~1'],
      ['commit', '-q', '-m', 'Mine'],
      ['rm', '-q', 'shed'],
      ['commit', '-q', '-m', 'Shed is a garage now'],
    ],
  ],
])('a commit that was %s stands: %s', async (_, expected, commands) => {
  for (const merged of [false, true]) {
    // Nobody commits twice in the same second, but for tests.
    vi.stubEnv('GIT_AUTHOR_DATE', '2020-01-01T10:00:00Z')
    const repo = makeRepo()
    repo.git('checkout', '-q', '-b', 'elsewhere')
    repo.commit('Elsewhere', { other: 'other\n' })
    vi.stubEnv('GIT_AUTHOR_DATE', '2020-01-02T10:00:00Z')
    repo.git('checkout', '-q', '-b', 'kivo/task', 'main')
    repo.commit('Shed', { shed: 'shed\n' })
    repo.git('checkout', '-q', 'main')
    repo.git('merge', '-q', ...(merged ? ['--no-ff'] : []), 'kivo/task')
    const commit = repo.git('rev-parse', '--short', 'HEAD')
    vi.unstubAllEnvs()
    for (const command of commands) {
      repo.git(...command, ...(merged && command[0] === 'revert' && isMerge(repo) ? ['-m', '1'] : []))
    }
    expect(await standingOf(repo.path, commit)).toBe(expected ? 'on main' : 'taken back')
  }
})

const LINES = '1\n2\n3\n4\n5\n6\n'

test.each<[string, Files, 'on main' | 'taken back']>([
  ['corrected', { shed: 'wood\nstone roof\n' }, 'on main'],
  ['moved', { shed: null, 'garden/shed': 'wood\ntin roof\nred door\n' }, 'on main'],
  ['left out', { shed: null, list: `${LINES}something else of mine\n`, other: 'mine\n' }, 'taken back'],
])('a landed change that another commit holds %s', async (_, files, expected) => {
  const repo = makeRepo({ list: LINES })
  vi.stubEnv('GIT_AUTHOR_DATE', '2020-01-01T10:00:00Z')
  const commit = repo.commit('Shed', { shed: 'wood\ntin roof\nred door\n', list: `${LINES}shed\n` })
  vi.unstubAllEnvs()
  repo.git('reset', '-q', '--hard', 'HEAD~1')
  repo.commit('Mine', files)
  expect(await standingOf(repo.path, commit)).toBe(expected)
  if (files['shed']) repo.commit('Rewritten since', { shed: null, list: 'a\nb\n' })
  expect(await standingOf(repo.path, commit)).toBe(expected)
  repo.git('branch', '-q', 'feature', commit)
  if (expected === 'taken back') expect(await standingOf(repo.path, commit)).toEqual({ on: 'feature' })
})

test('a landed change of the indentation can be taken back, too', async () => {
  const repo = makeRepo({ app: 'if\n  a\n  b\n' })
  const commit = repo.commit('Indent', { app: 'if\n    a\n    b\n' })
  expect(await standingOf(repo.path, commit)).toBe('on main')
  repo.git('reset', '-q', '--hard', 'HEAD~1')
  expect(await standingOf(repo.path, commit)).toBe('taken back')
})

function isMerge(repo: ReturnType<typeof makeRepo>): boolean {
  return repo.git('rev-list', '--parents', '-1', 'HEAD').split(' ').length > 2
}
