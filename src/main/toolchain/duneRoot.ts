import type { Env } from '../base/env.ts'
import { findAbove } from './goWorkspace.ts'
import { taskWorktreeOf } from './taskWorktree.ts'

/**
 * A task's worktree lies inside the main checkout, and Dune takes the outermost project around a folder for what it builds. It
 * would refuse the worktree, wait for the user's own builds, and promote and clean among the user's files. Where it believes to be
 * started by itself it takes the folder that it is started in, and shows no differences unless told how.
 */
export function withOwnDuneRoot(folder: string, env: Env): Env {
  const checkout = taskWorktreeOf(folder)?.checkout
  const isAstray =
    checkout !== undefined && ['dune-project', 'dune-workspace'].some((name) => findAbove(checkout, name) !== undefined)
  return isAstray ? { DUNE_DIFF_COMMAND: 'diff -u', ...env, INSIDE_DUNE: '1' } : env
}
