import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { Env } from '../base/env.ts'

/**
 * A task's worktree lies inside the main checkout, and Go looks for a "go.work" upward. One from there names the user's own
 * folders and not the worktree, where Go then refuses every command.
 */
export function withOwnGoWorkspace(folder: string, env: Env): Env {
  const worktree = /^.*\/\.kivo\/worktrees\/[^/]+/.exec(folder)?.[0]
  if (worktree === undefined || env['GOWORK']) return env
  const found = findAbove(folder, 'go.work')
  return found === undefined || found.startsWith(`${worktree}/`) ? env : { ...env, GOWORK: 'off' }
}

function findAbove(folder: string, name: string): string | undefined {
  const path = join(folder, name)
  if (existsSync(path)) return path
  return folder === dirname(folder) ? undefined : findAbove(dirname(folder), name)
}
