import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, relative } from 'node:path'
import type { Env } from '../base/env.ts'
import { canonicalPath, inside } from '../base/paths.ts'
import { taskWorktreeOf } from './taskWorktree.ts'

/** Also in addresses, "sqlite:////shop/shop.db", which keep their other slashes. */
const PLACES = /(?<![^:;/])\/(?!\/)[^:;]+/g

/**
 * Variables can lead into the user's checkout: as the root of a project that is built from anywhere, or as PERL5LIB does. A task
 * would be tried out with code that isn't its own, so they lead to what its worktree has in the same place. PATH doesn't: we start
 * programs by it, and agents write in a worktree.
 */
export function withOwnPlaces(folder: string, env: Env): Env {
  const worktree = taskWorktreeOf(folder)
  if (!worktree || inside(worktree.checkout, homedir())) return env
  const checkout = canonicalPath(worktree.checkout)
  const ownPlace = (entry: string): string => {
    const place = placeOf(entry)
    if (place === undefined || !inside(checkout, place)) return entry
    const own = join(worktree.path, relative(checkout, place), entry.endsWith('/') ? '/' : '')
    // Lua has patterns there, "lib/?.lua", and addresses have options.
    return existsSync(own.replace(/\?.*/, '')) ? own : entry
  }
  const others = Object.entries(env).filter(([name]) => name !== 'PATH')
  return {
    ...env,
    ...Object.fromEntries(others.map(([name, value]) => [name, value?.replaceAll(PLACES, ownPlace)])),
  }
}

function placeOf(entry: string): string | undefined {
  try {
    return canonicalPath(entry)
  } catch {
    // Out of reach, or no path at all: a key in base64 can begin with a slash and be too long for one.
    return undefined
  }
}
