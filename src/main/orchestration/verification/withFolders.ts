import { basename, join } from 'node:path'
import { isFolder } from '../../base/paths.ts'
import { failsLike } from '../../commands/outputs/ownFailures.ts'
import { headCommit } from '../../git/run.ts'
import { foldersToLend, lendFolders } from '../../git/worktrees/lent/folders.ts'
import { lentTo } from '../../git/worktrees/lent/loans.ts'
import type { VerifyResult } from '../types.ts'
import { type CheckEnd, isInQuestion } from './check.ts'
import { buildsInUse, outdated } from './outdatedBuilds.ts'
import { LONGEST_GATE_MS, leadingTo, type RanCheck, runVerifyCommands, type VerifyRunOptions } from './verification.ts'
import type { VerifyCommandSpec } from './verificationCommands.ts'
import { type Asker, endsWithoutTask } from './withoutTask.ts'

/** For each check that folders have not helped: the state of the main checkout then, and what was too large. */
const useless = new Map<string, { readonly state: string; readonly leftOut: readonly string[] }>()

/**
 * Runs the checks of a task. One that fails without the task, too, may only lack folders that git ignores. So it runs once more with
 * those of the main checkout, and that answer counts. What lies there can be older than the task: a pass says what it was given.
 */
export async function runTaskChecks(asker: Asker, options: VerifyRunOptions): Promise<readonly VerifyResult[]> {
  const ran: RanCheck[] = []
  const aged = new Map<VerifyCommandSpec, ReturnType<typeof outdated>>()
  // Checks make folders, too, which say nothing of what the task has built.
  const built = await foldersToLend(asker.beside.worktree)
  const builds = await buildsInUse(asker, built)
  const results = await runVerifyCommands({
    ...options,
    withoutTask: (ended) => endsWithoutTask(asker, ended, built),
    onEnd: (one) => {
      if (!ran.some(({ check }) => check === one.check)) ran.push(one)
      // It may have built them itself.
      aged.set(one.check, outdated(builds))
    },
  })
  const answers = new Map(options.commands.map((check, index) => [check, { ...results[index]!, ...aged.get(check) }]))
  if (results.some(isOld)) await askWithFolders(asker, options, ran, answers)
  const files = lentTo(asker.beside.worktree)
  return [...answers.values()].map((answer) => {
    const named = files.filter((file) => `${answer.summary}\n${answer.output}`.includes(basename(file)))
    if (answer.status !== 'failed' || named.length === 0) return answer
    return { ...answer, lent: [...(answer.lent ?? []), ...named] }
  })
}

/** Replaces the answers of those that fail without the task, too. */
async function askWithFolders(
  asker: Asker,
  options: VerifyRunOptions,
  ran: readonly RanCheck[],
  answers: Map<VerifyCommandSpec, VerifyResult>,
): Promise<void> {
  const { repo, worktree } = asker.beside
  // Another task can have built them itself, and then they have not helped.
  const folders = (await foldersToLend(repo)).filter((name) => !isFolder(join(worktree, name)))
  const state = JSON.stringify([await headCommit(repo), folders])
  const keyOf = ({ check }: RanCheck): string => `${repo}\0${check.command}`
  const asked = ran.filter((one) => {
    const [answer, known] = [answers.get(one.check)!, useless.get(keyOf(one))]
    if (!isOld(answer)) return false
    if (known?.state === state) answers.set(one.check, { ...answer, ...tooLarge(known.leftOut) })
    return known?.state !== state
  })
  if (asked.length === 0) return

  const loan = await lendFolders(worktree, repo, folders, LONGEST_GATE_MS)
  try {
    const before = new Map(ran.map(({ check, end }) => [check.command, end]))
    const isAsBefore = ({ check, end }: RanCheck): boolean => endsAlike(end, before.get(check.command)!)
    const changed = new Set<VerifyCommandSpec>()
    const commands = leadingTo(asked, ran, worktree).map(({ check }) => check)
    const runAgain = (): Promise<readonly VerifyResult[]> =>
      runVerifyCommands({
        ...options,
        commands,
        withoutTask: async (ended) =>
          ended.filter(({ end }) => isInQuestion(end)).every(isAsBefore) ? before : endsWithoutTask(asker, ended),
        onEnd: (one) => {
          if (!isAsBefore(one)) changed.add(one.check)
        },
      })
    const again = loan.folders.length > 0 ? await runAgain() : []
    for (const one of asked) {
      const first = answers.get(one.check)!
      // One that ends as before was compared with itself, and tells nothing.
      const second = changed.has(one.check) ? again[commands.indexOf(one.check)] : undefined
      const isTold = second?.status === 'passed' || second?.status === 'failed'
      const tellsMore =
        second?.status === 'failed_before' && (first.status === 'failed' || (first.unchecked && !second.unchecked))
      answers.set(one.check, {
        ...(isTold || tellsMore ? second : first),
        ...(isTold ? { lent: loan.folders } : {}),
        ...tooLarge(loan.leftOut),
      })
      if (!changed.has(one.check)) useless.set(keyOf(one), { state, leftOut: loan.leftOut })
    }
  } finally {
    loan.giveBack()
  }
}

/** Fails without the task, too, perhaps beside what is the task's. */
function isOld({ status, before }: VerifyResult): boolean {
  return status === 'failed_before' || before !== undefined
}

function tooLarge(leftOut: readonly string[]): Partial<VerifyResult> {
  return leftOut.length > 0 ? { leftOut } : {}
}

function endsAlike(end: CheckEnd, before: CheckEnd): boolean {
  return failsLike(end, before) && failsLike(before, end)
}
