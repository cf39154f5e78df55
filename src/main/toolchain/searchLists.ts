import { existsSync } from 'node:fs'
import { join, relative } from 'node:path'
import type { Env } from '../base/env.ts'
import { canonicalPath, inside } from '../base/paths.ts'
import { taskWorktreeOf } from './taskWorktree.ts'

/** Such as PERL5LIB and LUA_PATH. PATH itself stays: we start programs by it, and agents write in a worktree. */
const SEARCH_LIST = /.(?:LIB|PATH)$/

/**
 * Whose libraries are used all over the machine has the environment lead to their checkout: a task would be tried out with code
 * that isn't its own. It leads to what the worktree has of it here.
 */
export function withOwnSearchLists(folder: string, env: Env): Env {
  const worktree = taskWorktreeOf(folder)
  if (!worktree) return env
  const checkout = canonicalPath(worktree.checkout)
  const ownPlace = (entry: string): string => {
    const place = canonicalPath(entry)
    const own = join(worktree.path, relative(checkout, place))
    // Lua has patterns there, "lib/?.lua".
    return inside(checkout, place) && existsSync(own.replace(/[^/]*\?.*/, '')) ? own : entry
  }
  const lists = Object.entries(env).filter(([name]) => SEARCH_LIST.test(name))
  return {
    ...env,
    ...Object.fromEntries(lists.map(([name, value]) => [name, value?.replaceAll(/(?<![^:;])\/[^:;]+/g, ownPlace)])),
  }
}
