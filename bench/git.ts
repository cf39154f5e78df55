/*
 * Compares the git work done for a task with plain git commands to the same end, as a ratio of
 * their times. compare lets both sides take turns in the same repository and keeps the best time
 * of each. Applying changes the main branch, so every round has to begin from the same commit: the
 * squash rounds reset it themselves afterwards, the rounds beside edits have it done by prepare
 * beforehand. A counter shared by both sides gives each squash round something new to commit.
 */
import { execFileSync } from 'node:child_process'
import { join, resolve } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { copyIndex } from '../src/main/git/indexCopy.ts'
import { checkConflicts } from '../src/main/git/landing/foresee.ts'
import { applyToMain } from '../src/main/git/landing/landing.ts'
import { diffSummary } from '../src/main/git/taskDiff.ts'
import { makeFolder, makeRepo, makeWorktree, type TestRepo } from '../tests/support/repos.ts'
import type { BenchRow } from './run.ts'

const FILES = 20_000
const MANY_FILES = 50_000
const ROUNDS = 7
/**
 * Used in two repositories that are separate, so the name does not clash.
 */
const BRANCH = 'kivo/work-abcde'
/** What git has to read again depends on the part of a second in which a worktree was made. */
const WORKTREES = 5
/**
 * Git reads a file again when it is no older than the index. After this wait new writes no longer
 * fall into the same moment.
 */
const SETTLED_MS = 3000

/** The git work of a task in a large repository, beside the bare git commands that do the same. */
export async function rows(): Promise<readonly BenchRow[]> {
  const repo = makeLargeRepo(FILES)
  const tree = makeWorktree(repo, BRANCH)
  tree.commit('Task', { 'folder1/file1.txt': 'changed\n' })
  repo.commit('Main', { 'folder2/file2.txt': 'changed\n' })
  // Left uncommitted, beside a commit on each branch. Task and main touch different files, so they
  // merge without a conflict.
  tree.write({ 'folder3/file3.txt': 'edited\n', 'new.txt': 'new\n' })
  return [
    await compareSummaries(repo),
    await compare(
      'conflict preview',
      () => checkConflicts(repo.path, tree.path, BRANCH),
      () => {
        tree.git('ls-files', '-u')
        repo.git('merge-tree', '--write-tree', '--name-only', '--no-messages', 'main', BRANCH)
      },
    ),
    {
      ...(await compare(
        'squash apply',
        () => apply(repo, tree),
        () => applyByHand(repo, tree),
      )),
      limit: 1.3,
    },
    await compareBesideEdits(),
  ]
}

function makeLargeRepo(files: number): TestRepo {
  // Spreads the files evenly: with 20,000 there are 100 to a folder, and file201 lies in folder1
  // beside file1.
  const names = Array.from({ length: files }, (_, n) => `folder${n % 200}/file${n}.txt`)
  return makeRepo(Object.fromEntries(names.map((name, n) => [name, `${n}\n`.repeat(20)])))
}

/** The user has edited three files, and the task one of them as well. */
async function compareBesideEdits(): Promise<BenchRow> {
  const repo = makeLargeRepo(MANY_FILES)
  const tree = makeWorktree(repo, BRANCH)
  const shared = 'folder1/file1.txt'
  // The task adds a line at the top of the shared file and prepare one at its end, so the two
  // edits do not touch.
  tree.commit('Task', { [shared]: `task\n${repo.read(shared)}`, 'new.txt': 'new\n' })
  const start = repo.git('rev-parse', 'HEAD')
  const prepare = (): void => {
    // Takes back what the last round landed together with its edits, so both sides start alike.
    repo.git('reset', '--quiet', '--hard', start)
    for (const path of [shared, 'folder2/file2.txt', 'folder3/file3.txt']) {
      repo.write({ [path]: `${repo.read(path)}mine\n` })
    }
    // Refreshes the index after the reset, so that neither side pays for that within its time.
    repo.git('status')
  }
  const row = await compare(
    'apply beside edits',
    () => land(repo, tree, true),
    () => {
      // Git refuses a merge that would overwrite local edits, so they are put away first and
      // brought back after the commit.
      repo.git('stash')
      repo.git('merge', '--squash', BRANCH)
      repo.git('commit', '--quiet', '-m', 'Work')
      repo.git('stash', 'pop')
    },
    prepare,
  )
  // compare writes the usual 20,000 into the name; this repository has 50,000. The limit given
  // here replaces the one of compare.
  return { ...row, name: row.name.replace(FILES.toLocaleString('en'), MANY_FILES.toLocaleString('en')), limit: 2 }
}

async function compareSummaries(repo: TestRepo): Promise<BenchRow> {
  const rows: BenchRow[] = []
  for (let made = 0; made < WORKTREES; made += 1) {
    const tree = makeWorktree(repo, `kivo/summary-${made}`)
    tree.write({ 'folder3/file3.txt': 'edited\n', 'new.txt': 'new\n' })
    await delay(SETTLED_MS)
    rows.push(
      await compare(
        'diff summary',
        () => diffSummary(repo.path, tree.path),
        () => stageAndDiff(tree),
      ),
    )
  }
  // The middle of five ratios. The whole row is kept, so its times beside belong to its value.
  return rows.toSorted((a, b) => a.value - b.value)[Math.floor(WORKTREES / 2)]!
}

function stageAndDiff(tree: TestRepo): void {
  // Staging goes into a copy of the index, and the worktree's own stays as it was for the next
  // round.
  const index = join(makeFolder(), 'index')
  // Git may answer with a path relative to the worktree; resolve leaves an absolute one as it is.
  copyIndex(resolve(tree.path, tree.git('rev-parse', '--git-path', 'index')), index)
  const options = { cwd: tree.path, env: { ...process.env, GIT_INDEX_FILE: index } }
  execFileSync('git', ['add', '-A'], options)
  // From the point where the branch left main, so commits and uncommitted work both count.
  execFileSync('git', ['diff', '--cached', '--numstat', tree.git('merge-base', 'HEAD', 'main')], options)
}

async function apply(repo: TestRepo, tree: TestRepo): Promise<void> {
  change(tree)
  await land(repo, tree)
  // Takes the landed commit off main again. The bare side does the same within its time, so the
  // ratio stays fair.
  repo.git('reset', '--quiet', '--hard', 'HEAD~1')
}

async function land(repo: TestRepo, tree: TestRepo, stash = false): Promise<void> {
  const task = { branch: BRANCH, title: 'Work', taskId: 'task1', strategy: 'squash', stash } as const
  const result = await applyToMain({ repo: repo.path, worktree: tree.path, ...task })
  // A refusal would be quick and pass for a good time.
  if (!result.ok) throw new Error(`Nothing landed: ${JSON.stringify(result)}`)
}

function applyByHand(repo: TestRepo, tree: TestRepo): void {
  change(tree)
  tree.git('add', '-A')
  tree.git('commit', '--quiet', '-m', 'Work')
  repo.git('status', '--porcelain')
  repo.git('merge', '--squash', BRANCH)
  repo.git('commit', '--quiet', '-m', 'Work')
  repo.git('reset', '--quiet', '--hard', 'HEAD~1')
}

/**
 * Never repeats a value, whichever side asks. With the same content twice, the commit in
 * applyByHand would find nothing to commit and fail.
 */
let changes = 0
function change(tree: TestRepo): void {
  tree.write({ 'new.txt': `${(changes += 1)}\n` })
}

/** The best of several rounds each, taken in turns: other work on the machine then burdens both alike. */
async function compare(
  name: string,
  ours: () => Promise<unknown>,
  bare: () => void,
  prepare: () => void = () => undefined,
): Promise<BenchRow> {
  const measure = async (act: () => unknown): Promise<number> => {
    // Runs before the clock starts, so its cost burdens neither side.
    prepare()
    const start = performance.now()
    await act()
    return performance.now() - start
  }
  let [oursMs, bareMs] = [Infinity, Infinity]
  for (let round = 0; round < ROUNDS; round += 1) {
    oursMs = Math.min(oursMs, await measure(ours))
    bareMs = Math.min(bareMs, await measure(bare))
  }
  // 150 ms beside 100 ms give 1.5, which is just the limit. Callers that allow less or more spread
  // this row and set their own.
  return {
    name: `${name} in ${FILES.toLocaleString('en')} files, beside bare git`,
    value: oursMs / bareMs,
    unit: 'times',
    limit: 1.5,
    beside: `${Math.round(oursMs)} ms and ${Math.round(bareMs)} ms`,
  }
}
