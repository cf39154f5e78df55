import { execFileSync } from 'node:child_process'
import { join, resolve } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { copyIndex } from '../src/main/git/indexCopy.ts'
import { applyToMain, checkConflicts } from '../src/main/git/landing/landing.ts'
import { diffSummary } from '../src/main/git/taskDiff.ts'
import { makeFolder, makeRepo, makeWorktree, type TestRepo } from '../tests/support/repos.ts'
import type { BenchRow } from './run.ts'

const FILES = 20_000
const ROUNDS = 7
const BRANCH = 'kivo/work-abcde'
/** What git has to read again depends on the part of a second in which a worktree was made. */
const WORKTREES = 5
const SETTLED_MS = 3000

/** The git work of a task in a large repository, beside the bare git commands that do the same. */
export async function rows(): Promise<readonly BenchRow[]> {
  const names = Array.from({ length: FILES }, (_, n) => `folder${n % 200}/file${n}.txt`)
  const repo = makeRepo(Object.fromEntries(names.map((name, n) => [name, `${n}\n`.repeat(20)])))
  const tree = makeWorktree(repo, BRANCH)
  tree.commit('Task', { 'folder1/file1.txt': 'changed\n' })
  repo.commit('Main', { 'folder2/file2.txt': 'changed\n' })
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
    await compare(
      'squash apply',
      () => apply(repo, tree),
      () => applyByHand(repo, tree),
    ),
  ]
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
  return rows.toSorted((a, b) => a.value - b.value)[Math.floor(WORKTREES / 2)]!
}

function stageAndDiff(tree: TestRepo): void {
  const index = join(makeFolder(), 'index')
  copyIndex(resolve(tree.path, tree.git('rev-parse', '--git-path', 'index')), index)
  const options = { cwd: tree.path, env: { ...process.env, GIT_INDEX_FILE: index } }
  execFileSync('git', ['add', '-A'], options)
  execFileSync('git', ['diff', '--cached', '--numstat', tree.git('merge-base', 'HEAD', 'main')], options)
}

async function apply(repo: TestRepo, tree: TestRepo): Promise<void> {
  change(tree)
  const task = { branch: BRANCH, title: 'Work', taskId: 'task1', strategy: 'squash' } as const
  const result = await applyToMain({ repo: repo.path, worktree: tree.path, ...task })
  if (!result.ok) throw new Error(`Nothing landed: ${JSON.stringify(result)}`)
  repo.git('reset', '--quiet', '--hard', 'HEAD~1')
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

let changes = 0
function change(tree: TestRepo): void {
  tree.write({ 'new.txt': `${(changes += 1)}\n` })
}

/** The best of several rounds each, taken in turns: other work on the machine then burdens both alike. */
async function compare(name: string, ours: () => Promise<unknown>, bare: () => void): Promise<BenchRow> {
  let [oursMs, bareMs] = [Infinity, Infinity]
  for (let round = 0; round < ROUNDS; round += 1) {
    const start = performance.now()
    await ours()
    const middle = performance.now()
    bare()
    oursMs = Math.min(oursMs, middle - start)
    bareMs = Math.min(bareMs, performance.now() - middle)
  }
  return {
    name: `${name} in ${FILES.toLocaleString('en')} files, beside bare git`,
    value: oursMs / bareMs,
    unit: 'times',
    limit: 1.5,
    beside: `${Math.round(oursMs)} ms and ${Math.round(bareMs)} ms`,
  }
}
