/*
 * Decides whether an attempt of a guarded task may start in a folder, and prepares its guard.
 * Provider compatibility comes first, then the folder's place in the project, then, for workers,
 * the worktree. A refusal is a thrown error; undefined means that the attempt may run with a
 * provider that has no guard.
 */
import { WORKSPACE_TARGET } from '../../../shared/settings.ts'
import type { AgentProvider, Task } from '../../../shared/types.ts'
import { isUnguardedProvider, requireRuntimeGuardCompatibility } from '../../agentGuard/admission.ts'
import { prepareGuard, type PreparedGuard } from '../../agentGuard/prepare.ts'
import type { LaunchProfile } from '../../agents/contract.ts'
import { getProject } from '../../db/projects.ts'
import { canonicalPath, inside } from '../../base/paths.ts'
import { repoRoot } from '../../git/repos.ts'
import { assertWorktree } from '../../git/worktrees/validate.ts'

/** Admits one attempt of a guarded task and prepares its guard. Every attempt qualifies on its own. */
export async function prepareTaskGuard(
  task: Task,
  cwd: string,
  provider: AgentProvider,
  profile: LaunchProfile,
  readOnly: boolean,
): Promise<PreparedGuard | undefined> {
  const { cliVersion } = await requireRuntimeGuardCompatibility(provider, profile)
  const folder = canonicalPath(cwd)
  const project = getProject(task.projectId).path
  if (!inside(canonicalPath(project), folder)) {
    throw new Error(
      `Resolve repository path failed in ${project} for ${cwd}: path must stay inside the project folder.`,
    )
  }
  // A reader may run in the main checkout and needs no branch. This stands before the return
  // below, so a worker without a guard still needs its own worktree.
  if (!readOnly) await requireOwnWorktree(task, folder, project)
  if (isUnguardedProvider(provider)) return undefined
  return prepareGuard({
    provider,
    cliVersion,
    profile,
    context: {
      roots: [folder],
      repos: readOnly ? [] : [folder],
      forbiddenRoots: [],
      uncoveredPaths: [],
      allowGitCommit: !readOnly,
      looseSnapshot: false,
      canAsk: false,
    },
  })
}

async function requireOwnWorktree(task: Task, folder: string, project: string): Promise<void> {
  const { mode, repo, worktreePath, branch } = task
  // A null branch makes the optional call undefined, so it is refused just like a branch named
  // 'feature'.
  if (mode !== 'implement' || !repo || repo === WORKSPACE_TARGET || !worktreePath || !branch?.startsWith('kivo/')) {
    throw new Error('Guarded workers require an existing repository and their own task worktree')
  }
  const checkout = repoRoot(project, repo)
  // The second comparison catches a task whose worktreePath is the main checkout itself, which
  // would pass the first.
  if (folder !== canonicalPath(worktreePath) || folder === canonicalPath(checkout)) {
    throw new Error('Guarded worker must run only in its own worktree')
  }
  await assertWorktree(checkout, worktreePath, branch)
}
