import { existsSync } from 'node:fs'
import { copyFile } from 'node:fs/promises'
import { join } from 'node:path'
import { makePrivateTemp, removePrivateTemp } from '../privateTemp.ts'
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
    if (existsSync(original)) await copyFile(original, index)
    return await fn({ GIT_INDEX_FILE: index })
  } finally {
    removePrivateTemp(folder)
  }
}
