import { constants, copyFileSync, existsSync, statSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { makePrivateTemp, removePrivateTemp } from '../base/privateTemp.ts'
import { resolveGitDir } from './run.ts'

/**
 * Gives `fn` the environment in which git reads and writes a copy of the checkout's index. The copy starts with what
 * git knows about unchanged files; an empty index would make it read them all.
 */
export async function withIndexCopy<T>(
  checkout: string,
  fn: (env: Readonly<Record<string, string>>) => Promise<T>,
): Promise<T> {
  const folder = makePrivateTemp('index')
  try {
    const index = join(folder, 'index')
    const original = join(resolveGitDir(checkout), 'index')
    if (existsSync(original)) copyIndex(original, index)
    return await fn({ GIT_INDEX_FILE: index })
  } finally {
    removePrivateTemp(folder)
  }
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
