/*
 * Times how long it takes to capture the tree of a repository with 20,000 files and to read the
 * state of HEAD and its refs, with a plain git status beside it. Each figure is the least of
 * several runs. The captures share one repository that changes in between, so their order matters.
 */
import { resolveGitState } from '../src/main/checkpoints/gitState.ts'
import { buildRepoTree, MAX_UNTRACKED_BYTES } from '../src/main/checkpoints/tree.ts'
import { makeFolder, makeRepo } from '../tests/support/repos.ts'
import type { BenchRow } from './run.ts'

const FILES = 20_000
const ROUNDS = 7

/** What a chat turn waits for before its agent starts, and once more when it ends. */
export async function rows(): Promise<readonly BenchRow[]> {
  process.env['KIVO_USER_DATA'] = makeFolder()
  const names = Array.from({ length: FILES }, (_, n) => `folder${n % 200}/file${n}.txt`)
  // File 7 holds its number 1,700 times in 3,400 bytes, file 19999 in 10,200.
  const repo = makeRepo(Object.fromEntries(names.map((name, n) => [name, `${n}\n`.repeat(1700)])))
  const capture = (): Promise<unknown> =>
    buildRepoTree(repo.path, { nestedRepos: [], maxUntrackedBytes: MAX_UNTRACKED_BYTES })
  const status = await best(async () => repo.git('status', '--porcelain', '-uall'))
  const plain = await best(capture)
  // Comes after the plain capture, since from here on the rule applies to every file.
  repo.write({ '.gitattributes': '* text=auto\n' })
  const beside = `git status: ${Math.round(status)} ms`
  const name = `capture of ${FILES.toLocaleString('en')} files`
  return [
    { name, value: plain, unit: 'ms', beside },
    { name: `${name}, with rules for line ends`, value: await best(capture), unit: 'ms', beside },
    { name: 'state of HEAD and refs', value: await best(() => resolveGitState(repo.path)), unit: 'ms' },
  ]
}

async function best(run: () => Promise<unknown>): Promise<number> {
  let least = Infinity
  for (let round = 0; round < ROUNDS; round += 1) {
    const start = performance.now()
    await run()
    // Other work can only add time, so the least is closest to the true cost, and a slow first
    // round drops out.
    least = Math.min(least, performance.now() - start)
  }
  return least
}
