import { cpSync, existsSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { canonicalPath } from '../../base/paths.ts'
import { makePrivateTemp, removePrivateTemp } from '../../base/privateTemp.ts'
import { hooksFolder } from './folder.ts'

/**
 * Gives `fn` the arguments that make git run the main checkout's hooks as they are now. A landing may be about to change
 * them, and nobody has read yet what an agent has written there.
 */
export async function withPresentHooks<T>(
  repo: string,
  changing: readonly string[],
  fn: (hooks: readonly string[]) => Promise<T>,
): Promise<T> {
  const present = canonicalPath(await hooksFolder(repo))
  const hooks = relative(canonicalPath(repo), present)
  // They often call scripts that lie beside their folder.
  const kept = dirname(hooks) === '.' ? hooks : dirname(hooks)
  const isChanging = changing.some((path) => `${path}/`.startsWith(`${kept}/`) || kept.startsWith(`${path}/`))
  if (!isChanging) return fn(['-c', `core.hooksPath=${present}`])
  const folder = makePrivateTemp('hooks')
  try {
    const original = join(repo, kept)
    if (existsSync(original)) cpSync(original, join(folder, kept), { recursive: true, verbatimSymlinks: true })
    return await fn(['-c', `core.hooksPath=${join(folder, hooks)}`])
  } finally {
    removePrivateTemp(folder)
  }
}
