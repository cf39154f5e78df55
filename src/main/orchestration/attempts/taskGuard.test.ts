/*
 * Each row of the table is one attempt put to prepareTaskGuard, in a repository and worktree that
 * all rows share. A row changes parts of a task and launch that would otherwise be admitted, and
 * ends with the expected error text, or undefined where the call must resolve to undefined. An
 * admitted attempt with a guard also rejects here, but only at the last step, so that late error
 * stands for success.
 */
import { afterAll, expect, test } from 'vitest'
import { startCore } from '../../../../tests/support/core.ts'
import { makeFolder, makeRepo, makeWorktree } from '../../../../tests/support/repos.ts'
import type { AgentProvider, Task } from '../../../shared/types.ts'
import type { LaunchProfile } from '../../agents/contract.ts'
import { createTask } from '../../db/tasks.ts'
import { prepareTaskGuard } from './taskGuard.ts'

const core = startCore()
afterAll(core.close)

const repo = makeRepo()
const worktree = makeWorktree(repo).path
const project = core.project(repo.path)
const branch = 'kivo/work-abcde'
const base = createTask({ projectId: project.id, title: 'Guarded', description: '', agentGuard: true, repo: '.' })

interface Case {
  readonly task?: Partial<Task>
  readonly cwd?: string
  readonly provider?: AgentProvider
  readonly profile?: LaunchProfile
  readonly readOnly?: boolean
}

const ownWorktree = 'Guarded workers require an existing repository and their own task worktree'

// From its sources the core has no hook program, which is the last thing that a guard needs.
const reachesTheGuard = 'Agent guard artifact is missing'

// The two cursor rows pin an order: the worktree is checked before a provider without a guard is
// let through.
test.each<[string, Case, string | undefined]>([
  ['a worker in its worktree', {}, reachesTheGuard],
  ['a reader anywhere in the project', { cwd: repo.path, readOnly: true, task: { branch: null } }, reachesTheGuard],
  ['a worker whose agent has no guard', { provider: 'cursor' }, undefined],
  ['a worker on a branch of the user', { provider: 'cursor', task: { branch: 'feature' } }, ownWorktree],
  ['a worker on loose files', { task: { repo: '@workspace' } }, ownWorktree],
  ['a worker in the main checkout', { cwd: repo.path }, 'Guarded worker must run only in its own worktree'],
  ['a worker whose worktree has changed its branch', { task: { branch: 'kivo/other' } }, 'expected kivo/other'],
  ['a reader outside the project', { cwd: makeFolder(), readOnly: true }, 'path must stay inside the project folder'],
  ['an image generator', { profile: 'image' }, 'Agent guard unavailable for this provider/CLI version'],
])(
  '%s',
  async (_name, { task, cwd = worktree, provider = 'claude', profile = 'worker', readOnly = false }, refusal) => {
    // The row's fields come last, so `branch: null` replaces the default while worktreePath still
    // names the shared worktree.
    const guarded = { ...base, worktreePath: worktree, branch, ...task }
    // Not awaited yet, so that one call serves both the resolving and the rejecting expectation.
    const guard = prepareTaskGuard(guarded, cwd, provider, profile, readOnly)
    if (refusal === undefined) expect(await guard).toBeUndefined()
    else await expect(guard).rejects.toThrow(refusal)
  },
)
