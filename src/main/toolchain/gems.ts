import { join, resolve } from 'node:path'
import type { Env } from '../base/env.ts'
import { readIfExists } from '../base/files.ts'
import { taskWorktreeOf } from './taskWorktree.ts'

/** In the file they are written as in the environment. */
const SETTING_RE = /^(BUNDLE_(?:PATH|WITH|WITHOUT)): "?(.+?)"?$/gm

/**
 * Git ignores what Bundler notes of a checkout: where its gems are, and which of them nobody needs there. Without it a task's
 * worktree would look for all of them, and elsewhere.
 */
export function withCheckoutGems(folder: string, env: Env): Env {
  const checkout = taskWorktreeOf(folder)?.checkout
  const noted = checkout === undefined ? null : readIfExists(join(checkout, '.bundle/config'))
  if (checkout === undefined || noted === null) return env
  const settings = [...noted.matchAll(SETTING_RE)].map(([, name = '', value = '']) => {
    return [name, name === 'BUNDLE_PATH' ? resolve(checkout, value) : value] as const
  })
  return { ...env, ...Object.fromEntries(settings) }
}
