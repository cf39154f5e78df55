import { WORKSPACE_TARGET } from '../../../shared/settings.ts'
import { listTasks } from '../../db/tasks.ts'
import type { Task } from '../../../shared/types.ts'
import { allThatWasSaid } from '../request.ts'
import type { VerifyResult } from '../types.ts'

/** Sees what failed checks mean for this one task: some it is to mend, and some wait for another part of it. */
export function withGoals(task: Task, results: readonly VerifyResult[]): readonly VerifyResult[] {
  const tests = namedTests(`${task.title}\n${task.description}\n${allThatWasSaid(task.id)}`)
  const awaited = unlandedParts(task).join(' and ')
  return results.map((result) => {
    const { before, ...own } = result
    const isGoal = result.source === 'plan' || tests.some((name) => `${before} ${result.output}`.includes(name))
    // Nobody is to leave alone what the task is about.
    const seen = isGoal ? own : result
    if (result.status === 'failed') return awaited === '' ? seen : { ...seen, mayNeed: awaited }
    return result.status === 'failed_before' && isGoal ? { ...seen, status: 'not_reached' } : result
  })
}

/** What can be a test's name: words that are written as in code, and several in quotes. A file holds many tests. */
function namedTests(said: string): readonly string[] {
  const words = said.match(/[\w:.]*(?:\b[Tt]est|_test|[a-z]Test)[\w:.]*\w/g) ?? []
  const inCode = words.filter((word) => /_|::|[a-z][A-Z]/.test(word) && !/\.[a-z]{1,4}$/.test(word))
  return [...inCode, ...Array.from(said.matchAll(/["“`]([^"”`\n]+ [^"”`\n]+)["”`]/g), ([, text = '']) => text)]
}

/** A task for several repositories is done in each by itself. */
function unlandedParts({ id, projectId, parentId, repo }: Task): readonly string[] {
  if (parentId === null) return []
  return listTasks(projectId)
    .filter((other) => other.parentId === parentId && other.id !== id && other.repo !== repo)
    .filter(({ column, appliedCommit }) => column !== 'done' && appliedCommit === null)
    .flatMap((other) => (other.repo === null || other.repo === WORKSPACE_TARGET ? [] : other.repo))
}
