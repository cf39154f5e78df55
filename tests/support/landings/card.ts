import { tasks } from '../../../src/main/services/tasks.ts'
import { commitAll } from '../../../src/main/git/commitAll.ts'
import { applyToMain, copyToMain } from '../../../src/main/git/landing/landing.ts'
import { mergeMainIntoWorktree, settleLanded } from '../../../src/main/git/landing/mergeMain.ts'
import { fullDiff } from '../../../src/main/git/taskDiff.ts'
import { removeWorktree } from '../../../src/main/git/worktrees/remove.ts'
import { createWorktree } from '../../../src/main/git/worktrees/worktrees.ts'
import type { ApplyStrategy } from '../../../src/shared/settings.ts'
import type { ApplyResult, CopyResult } from '../../../src/shared/types.ts'
import type { Core } from '../core.ts'
import { openRepo, type TestRepo } from '../repos.ts'

/** A task as its user sees it. */
export interface Card {
  /** None before the first start, and after a landing. */
  readonly place: () => { readonly worktree: TestRepo; readonly branch: string } | undefined
  /** Starts it, or sends it one more word. Its agent runs this in a shell. */
  readonly work: (command: string) => Promise<void>
  readonly apply: () => Promise<ApplyResult>
  readonly copy: () => Promise<CopyResult>
  readonly diff: () => Promise<string>
  /** Brings the checked-out commit into the worktree. Gives the files in conflict. */
  readonly mergeMain: () => Promise<readonly string[]>
}

/** With the git side alone, many times as fast as the whole road. */
export function quickCard({ path: repo }: TestRepo, strategy: ApplyStrategy): Card {
  let binding: { readonly path: string; readonly branch: string } | undefined
  const options = (): { repo: string; worktree: string; branch: string; title: string; taskId: string } => ({
    repo,
    worktree: binding!.path,
    branch: binding!.branch,
    title: 'Paint',
    taskId: 'task1',
  })
  return {
    place: () => binding && { worktree: openRepo(binding.path), branch: binding.branch },
    async work(command) {
      binding = await createWorktree(repo, 'task1', 'Paint', binding)
      await settleLanded(repo, binding.path)
      openRepo(binding.path).git('-c', `alias.do=!${command}`, 'do')
      await commitAll(binding.path, 'kivo: Paint')
    },
    async apply() {
      const result = await applyToMain({ ...options(), strategy })
      if (!result.ok) return result
      await removeWorktree(repo, binding!.path, binding!.branch, true)
      binding = undefined
      return result
    },
    copy: () => copyToMain(options()),
    diff: () => fullDiff(repo, binding!.path),
    mergeMain: () => mergeMainIntoWorktree(repo, binding!.path),
  }
}

export async function roadCard(core: Core, repo: TestRepo, applyStrategy: ApplyStrategy): Promise<Card> {
  core.agents.play({ rules: [{ when: { role: 'worker' }, do: [{ run: 'true' }] }] })
  const { id } = await core.run(repo.path, 'Paint', { applyStrategy })
  let place: ReturnType<Card['place']>
  return {
    place: () => place,
    async work(command) {
      core.agents.play({ rules: [{ when: { role: 'worker' }, do: [{ run: command }] }] })
      await tasks.requestChanges(id, 'One more thing')
      const { worktreePath, branch, statusText } = await core.settled(id)
      if (!statusText?.includes('approved')) throw new Error(statusText ?? 'Nothing was said')
      place = { worktree: openRepo(worktreePath!), branch: branch! }
    },
    async apply() {
      const result = await tasks.apply(id)
      if (result.ok) place = undefined
      return result
    },
    copy: () => tasks.copyToMain(id),
    diff: () => tasks.diff(id),
    mergeMain: async () => (await tasks.resolveConflicts(id, 'manual')).conflicts,
  }
}
