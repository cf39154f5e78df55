import { randomUUID } from 'node:crypto'
import { constants, copyFileSync, existsSync, renameSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { targetAt } from '../base/paths.ts'
import { makePrivateTemp, removePrivateTemp } from '../base/privateTemp.ts'
import { git, gitWithoutHooks, NO_HOOKS, readGit, resolveGitDir, splitNul } from './run.ts'

/**
 * Gives `fn` the environment in which git reads and writes a copy of the checkout's index. The copy starts with what
 * git knows about unchanged files; an empty index would make it read them all.
 */
export async function withIndexCopy<T>(
  checkout: string,
  fn: (env: Readonly<Record<string, string>>) => Promise<T>,
): Promise<T> {
  const original = join(resolveGitDir(checkout), 'index')
  const folder = makePrivateTemp('index')
  try {
    const index = join(folder, 'index')
    if (existsSync(original)) copyIndex(original, index)
    return await fn({ GIT_INDEX_FILE: index })
  } finally {
    removePrivateTemp(folder)
  }
}

/** The tree, but with these paths as another one has them. */
export async function withFilesOf(
  repo: string,
  tree: string,
  other: string,
  paths: readonly string[],
): Promise<string> {
  const wanted = new Set(paths)
  // A command line has no room for thousands of names.
  const pieces = splitNul(await readGit(repo, ['diff-tree', '-r', '-z', '--raw', '--no-renames', tree, other]))
  // ":<mode> <mode> <id> <id> <state>", then the path. Where the file is gone, the mode is 0, which removes it.
  const changes = pieces.flatMap((path, at) => {
    if (at % 2 === 0 || !wanted.has(path)) return []
    const [, mode, , id] = pieces[at - 1]!.split(' ')
    return `${mode} ${id}\t${path}\0`
  })
  return withIndexCopy(repo, async (env) => {
    await gitWithoutHooks(repo, ['read-tree', tree], { env })
    await gitWithoutHooks(repo, ['update-index', '-z', '--index-info'], { env, input: changes.join('') })
    return (await gitWithoutHooks(repo, ['write-tree'], { env })).trim()
  })
}

/** What git has learned sooner it can learn again: even the shortest lock can meet a command of the user's. */
const WORTH_KEEPING_MS = 300

/** Indexes with which the last look took long. */
const slow = new Set<string>()

/**
 * Runs a command of git that looks for changes. After one that took long, the next keeps what git learns of unchanged files: it
 * doubts those that were written in the same second as the index or touched since, as git-lfs touches each large one after a
 * checkout, and would read them all again at every look.
 */
export async function lookForChanges(checkout: string, args: readonly string[]): Promise<string> {
  const index = join(resolveGitDir(checkout), 'index')
  if (slow.delete(index)) return lookAndKeep(checkout, index, args)
  const start = performance.now()
  const output = await readGit(checkout, args)
  if (performance.now() - start > WORTH_KEEPING_MS) slow.add(index)
  return output
}

/** Git's own commands keep the index locked while they look, and a commit of the user's would fail. */
async function lookAndKeep(checkout: string, index: string, args: readonly string[]): Promise<string> {
  const known = stateOf(index)
  return withIndexCopy(checkout, async (env) => {
    const copy = env['GIT_INDEX_FILE']!
    const copied = stateOf(copy)
    const output = await git(checkout, [...NO_HOOKS, ...args], { env })
    if (stateOf(copy) !== copied) replaceIndex(index, known, copy)
    return output
  })
}

/** As each index was when it was last refreshed. */
const refreshed = new Map<string, string>()

/** For whoever copies an index that nobody may have looked at since a moment ago, when the files were written. */
export async function refreshIndex(checkout: string): Promise<void> {
  const index = join(resolveGitDir(checkout), 'index')
  const { mtimeMs = Infinity } = targetAt(index) ?? {}
  if (Date.now() < mtimeMs + 1000 || refreshed.get(index) === stateOf(index)) return
  // With open conflicts it fails.
  await lookAndKeep(checkout, index, ['update-index', '-q', '--refresh']).catch(() => undefined)
  refreshed.set(index, stateOf(index))
}

/** Unless somebody else has written it meanwhile, or is about to. It is locked for a moment only: copying a large one takes long. */
function replaceIndex(index: string, known: string, copy: string): void {
  const next = `${index}-${randomUUID()}`
  const lock = `${index}.lock`
  try {
    copyIndex(copy, next)
    writeFileSync(lock, '', { flag: 'wx' })
    try {
      if (stateOf(index) === known) renameSync(next, index)
    } finally {
      rmSync(lock)
    }
  } catch {
    // Git will learn it again.
  } finally {
    rmSync(next, { force: true })
  }
}

function stateOf(file: string): string {
  const { ino, size, mtimeNs } = statSync(file, { bigint: true, throwIfNoEntry: false }) ?? {}
  return `${ino} ${size} ${mtimeNs}`
}

/**
 * Copies an index with its time; the target must not exist. Git takes a file of the same size for unchanged, unless the
 * index is no newer than the file: a copy with a time of its own would hide edits made in the second of the last commit.
 */
export function copyIndex(index: string, target: string): void {
  const seconds = Math.floor(statSync(index).mtimeMs) / 1000
  copyFileSync(index, target, constants.COPYFILE_EXCL)
  utimesSync(target, seconds, seconds)
}
