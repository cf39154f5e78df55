import { afterEach, expect, test, vi } from 'vitest'
import { makeRepo } from '../../../tests/support/repos.ts'
import { stands } from './standing.ts'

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
    repo.git('checkout', '-q', '-b', 'task', 'main')
    repo.commit('Shed', { shed: 'shed\n' })
    repo.git('checkout', '-q', 'main')
    repo.git('merge', '-q', ...(merged ? ['--no-ff'] : []), 'task')
    const commit = repo.git('rev-parse', '--short', 'HEAD')
    vi.unstubAllEnvs()
    for (const command of commands) {
      repo.git(...command, ...(merged && command[0] === 'revert' && isMerge(repo) ? ['-m', '1'] : []))
    }
    expect(await stands(repo.path, commit)).toBe(expected)
  }
})

function isMerge(repo: ReturnType<typeof makeRepo>): boolean {
  return repo.git('rev-list', '--parents', '-1', 'HEAD').split(' ').length > 2
}
