import { readdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { makePrivateTemp, removePrivateTemp } from '../base/privateTemp.ts'
import { probe } from '../base/processes.ts'
import { processTableArgs } from '../base/processTable.ts'
import { brokenParent, deleteFile, look, lookInside, otherSpelling, removeEmptyFolders } from './checkoutFiles.ts'
import { withIndexCopy } from './indexCopy.ts'
import { announcedFiles } from './mainCheckout.ts'
import {
  commonGitDir,
  gitWithoutHooks,
  isMerging,
  NOT_IN_SUBMODULES,
  PATHS_FROM_INPUT,
  readGit,
  resolveGitDir,
  splitNul,
} from './run.ts'
import { skippedFiles, sparseArgs } from './sparse.ts'

// What a git that was killed leaves behind: its locks, and files of which only some were written.

const SETTLED_LOCK_MS = 500

/** Those that watch files or remember passwords run for days. */
const RUNNING_GIT = /^(?:\S*\/)?git(?: (?!.*daemon)|$)/m

/** Removes the locks of a git that is no more. Nothing happens while any git is running: they may be its own. */
export async function removeDeadLocks(repo: string): Promise<void> {
  const before = findLocks(repo)
  if (before.length === 0) return
  await sleep(SETTLED_LOCK_MS)
  const { code, stdout } = await probe('ps', processTableArgs('args'), { timeoutMs: 5000 })
  if (code !== 0 || RUNNING_GIT.test(stdout)) return
  const still = new Set(findLocks(repo))
  for (const lock of before.filter((path) => still.has(path))) rmSync(lock, { force: true })
}

function findLocks(repo: string): readonly string[] {
  const locksIn = (folder: string, recursive = false): readonly string[] =>
    (readdirSync(folder, { recursive }) as string[])
      .filter((name) => name.endsWith('.lock'))
      .map((name) => join(folder, name))
  const common = commonGitDir(repo)
  return [...new Set([...locksIn(resolveGitDir(repo)), ...locksIn(common), ...locksIn(join(common, 'refs'), true)])]
}

/** A tree that git may have been writing into the checkout; one of new files alone deletes none. */
export interface WrittenTree {
  readonly tree: string
  readonly onlyNew?: boolean
  /** Never written into the files. */
  readonly onlyStaged?: boolean
}

const GONE = /^0+$/

type Env = Readonly<Record<string, string>>

/**
 * Takes the checkout back to its last commit wherever it holds nothing but what one of these trees has there, or
 * nothing at all. Leaves everything as it is when something else has been staged, for that is the user's.
 */
export async function takeBackWritten(repo: string, trees: readonly WrittenTree[]): Promise<void> {
  const written = new Map<string, Set<string>>()
  const asWritten = new Set<string>()
  const skipped = await skippedFiles(repo)
  // With these marks git would show no difference, or refuse to read another tree.
  const withPlainIndex = async <T>(tree: string, fn: (env: Env) => Promise<T>): Promise<T> =>
    withIndexCopy(repo, async (env) => {
      const input = [...skipped].join('\0')
      await gitWithoutHooks(repo, ['update-index', '--no-skip-worktree', '-z', '--stdin'], { env, input })
      await gitWithoutHooks(repo, ['read-tree', '--reset', tree], { env })
      return fn(env)
    })
  for (const { tree, onlyNew, onlyStaged } of trees) {
    const entries = await changedEntries(repo, 'HEAD', tree)
    const ours = entries.filter(({ id }) => !onlyNew || !GONE.test(id))
    const differing = await withPlainIndex(tree, async (env) => {
      // Where the line ends of a conflict are to be converted, git writes others than the tree has.
      const changed = ['diff', '--numstat', '--ignore-cr-at-eol', '--no-renames', NOT_IN_SUBMODULES, '-z']
      const found = splitNul(await gitWithoutHooks(repo, changed, { env })).map((line) =>
        line.replace(/^\S+\t\S+\t/, ''),
      )
      const names = new Set(onlyStaged ? [] : ours.filter(({ id }) => !GONE.test(id)).map(({ path }) => path))
      const cutOff = await beginnings(
        repo,
        found.filter((path) => names.has(path)),
        env,
      )
      return new Set(found.filter((path) => !cutOff.has(path)))
    })
    for (const { path, id } of ours) {
      written.set(path, (written.get(path) ?? new Set()).add(id))
      if (onlyStaged) continue
      const entry = brokenParent(repo, path) ? undefined : look(repo, path)
      // A folder of the tree's own can stand where the file was, and a file that git had only begun to write is empty.
      const isGone = !entry || (GONE.test(id) ? entry.isDirectory() : entry.isFile() && entry.size === 0)
      if (isGone || (!GONE.test(id) && !differing.has(path))) asWritten.add(path)
    }
  }
  const staged = await changedEntries(repo, '--cached', 'HEAD')
  const isOurs = ({ path, id, state }: ChangedEntry): boolean =>
    state === 'U' ? asWritten.has(path) : (written.get(path)?.has(id) ?? false)
  if (!staged.every(isOurs)) return
  const announced = await announcedFiles(repo)
  if (staged.length > 0 || isMerging(repo)) {
    await gitWithoutHooks(repo, ['reset', '--quiet', '--no-recurse-submodules'])
  }
  const committed = new Set(splitNul(await readGit(repo, ['ls-files', '-z'])))
  const spelled = otherSpelling(repo, committed)
  for (const path of [...asWritten].filter((written) => !committed.has(written))) {
    const renamed = spelled(path)
    if (renamed === undefined) {
      deleteFile(repo, path)
      removeEmptyFolders(repo, path)
    } else asWritten.add(renamed)
  }
  const changed = splitNul(await readGit(repo, ['diff', '--name-only', '--no-renames', NOT_IN_SUBMODULES, '-z']))
  const missing = changed.filter(
    (path) => asWritten.has(path) && !brokenParent(repo, path)?.exists && !look(repo, path)?.isDirectory(),
  )
  const replace = ['checkout-index', '--force', '-z', '--stdin']
  await gitWithoutHooks(repo, replace, { input: missing.join('\0') })
  const hidden = [...skipped].filter((path) => asWritten.has(path) && lookInside(repo, path)?.isFile())
  if (hidden.length > 0) {
    await withPlainIndex('HEAD', async (env) => gitWithoutHooks(repo, replace, { env, input: hidden.join('\0') }))
  }
  await forgetSizes(repo)
  // The reset has forgotten them.
  const own = announced.filter((path) => look(repo, path))
  if (own.length > 0) {
    const add = ['--literal-pathspecs', 'add', '--force', '--intent-to-add', ...sparseArgs(repo), ...PATHS_FROM_INPUT]
    await gitWithoutHooks(repo, add, { input: own.join('\0') })
  }
}

/** Those of the paths whose files hold only the beginning of what the index has: git was killed, or the disk was full. */
async function beginnings(repo: string, paths: readonly string[], env: Env): Promise<ReadonlySet<string>> {
  const files = paths.filter((path) => lookInside(repo, path)?.isFile())
  if (files.length === 0) return new Set()
  const folder = makePrivateTemp('written')
  try {
    const args = ['checkout-index', '--force', `--prefix=${folder}/`, '-z', '--stdin']
    await gitWithoutHooks(repo, args, { env, input: files.join('\0') })
    const isBeginning = (path: string): boolean => {
      const whole = join(folder, path)
      if (!lookInside(folder, path)?.isFile()) return false
      const text = readFileSync(join(repo, path))
      return text.equals(readFileSync(whole).subarray(0, text.length))
    }
    return new Set(files.filter(isBeginning))
  } finally {
    removePrivateTemp(folder)
  }
}

/**
 * Git takes a file for changed that has another size than the index remembers, and then merges nothing into it, even
 * when only line ends differ that it converts. A git that was killed between the two writes leaves such files.
 */
async function forgetSizes(repo: string): Promise<void> {
  const suspected = splitNul(await readGit(repo, ['diff-files', '--no-renames', NOT_IN_SUBMODULES, '-z']))
  const changed = new Set(
    splitNul(await readGit(repo, ['diff', '--name-only', '--no-renames', NOT_IN_SUBMODULES, '-z'])),
  )
  const entries = suspected.flatMap((piece, index) => {
    const path = suspected[index + 1] ?? ''
    const [mode = '', , id = ''] = piece.slice(1).split(' ')
    return index % 2 === 1 || changed.has(path) ? [] : [`${mode} ${id}\t${path}\0`]
  })
  if (entries.length > 0) {
    await gitWithoutHooks(repo, ['update-index', '-z', '--index-info'], { input: entries.join('') })
  }
}

interface ChangedEntry {
  readonly path: string
  readonly id: string
  readonly state: string
}

async function changedEntries(repo: string, ...from: readonly string[]): Promise<readonly ChangedEntry[]> {
  // ":<mode> <mode> <id> <id> <state>", then the path.
  const pieces = splitNul(await readGit(repo, ['diff', '--raw', '--no-abbrev', '--no-renames', '-z', ...from, '--']))
  return pieces.flatMap((piece, index) => {
    if (index % 2 === 1) return []
    const [, , , id = '', state = ''] = piece.split(' ')
    return [{ path: pieces[index + 1] ?? '', id, state }]
  })
}
