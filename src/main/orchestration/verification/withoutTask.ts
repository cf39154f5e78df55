import { addBasePlace, baseBranch, removeBasePlace } from '../../git/worktrees/basePlace.ts'
import { type Beside, besideRepository } from '../../git/worktrees/besideRepository.ts'
import { datesOf } from '../../git/worktrees/lent/folders.ts'
import { type CheckEnd, isInQuestion } from './check.ts'
import { failsLike } from '../../commands/outputs/ownFailures.ts'
import { besideOthers } from './besideOthers.ts'
import { prepareForChecks } from './place.ts'
import { type EndsByCommand, leadingTo, type RanCheck, runVerifyCommands } from './verification.ts'

export interface Asker {
  /** How the checks run in the task's worktree. */
  readonly beside: Beside
  readonly taskId: string
  /** On which the task began. */
  readonly commit: string
  readonly guarded: boolean
  /** The same for all checks of one run of the task. */
  readonly run: object
  readonly signal: AbortSignal
  readonly onProgress: (command: string) => void
}

interface Answer {
  /** The same for all that ask about one commit. */
  readonly about: string
  readonly commands: readonly string[]
  readonly run: object
  readonly ends: Promise<EndsByCommand>
}

/** The latest first, also those that are still being found out: many tasks can begin at once, and each would run all tests. */
let answers: readonly Answer[] = []
const MAX_ANSWERS = 20

/**
 * How the checks of a task end on the commit with which it began: all up to the last that has failed, one after another in one
 * place, which is lent these folders. Empty when that can't be found out.
 */
export async function endsWithoutTask(
  asker: Asker,
  ran: readonly RanCheck[],
  folders: readonly string[] = [],
): Promise<EndsByCommand> {
  const { beside, commit, guarded, run, signal, onProgress } = asker
  const failed = ran.filter(({ end }) => isInQuestion(end))
  const asked = leadingTo(failed, ran, beside.worktree)
  const commands = asked.map(({ check }) => check.command)
  const about = JSON.stringify([beside.repo, commit, guarded, datesOf(beside.repo, folders)])
  onProgress(commands[0]!)
  for (;;) {
    const fitting = answers.filter(
      (answer) => answer.about === about && commands.every((command, index) => answer.commands[index] === command),
    )
    const own = fitting.find((answer) => answer.run === run)
    const known = own ?? fitting[0]
    if (!known) break
    const ends = await unlessAborted(known.ends, signal)
    // Each task has installed other things, and what the machine lacks changes: another's answer can clear this one, and never
    // blame it.
    if (ends && (own || failed.every(({ check, end }) => clears(ends.get(check.command), end)))) return ends
    if (ends) break
  }
  const answer = { about, commands, run, ends: runWithout(asker, asked, folders) }
  answers = [answer, ...answers].slice(0, MAX_ANSWERS)
  try {
    return await answer.ends
  } catch (error) {
    answers = answers.filter((other) => other !== answer)
    signal.throwIfAborted()
    console.warn('The checks could not be run without the task', error)
    return new Map()
  }
}

function clears(without: CheckEnd | undefined, end: CheckEnd): boolean {
  return without !== undefined && failsLike(end, without)
}

async function runWithout(
  asker: Asker,
  asked: readonly RanCheck[],
  folders: readonly string[],
): Promise<EndsByCommand> {
  const { beside, taskId, commit, guarded, signal, onProgress } = asker
  const { repo, worktree } = beside
  const ends = new Map<string, CheckEnd>()
  let giveBack: (() => Promise<void>) | undefined
  try {
    const cwd = await addBasePlace(repo, taskId, commit)
    giveBack = await prepareForChecks(repo, cwd, guarded, worktree, folders)
    await runVerifyCommands({
      cwd,
      commands: asked.map(({ check }) => check),
      signal,
      ...(guarded ? { sandboxRoot: cwd } : {}),
      // What others spoil here would excuse the task.
      beside: (work) =>
        besideOthers(repo, true, signal, () =>
          besideRepository({ ...beside, worktree: cwd, branch: baseBranch(taskId) }, work),
        ),
      onProgress,
      onEnd: ({ check, end }) => void ends.set(check.command, end),
    })
    return ends
  } finally {
    await giveBack?.()
    await removeBasePlace(repo, taskId).catch((error: unknown) =>
      console.warn('The place of checks without the task could not be removed', error),
    )
  }
}

/** Nothing when the task that has asked was stopped. This one can be stopped meanwhile, too. */
async function unlessAborted<T>(answer: Promise<T>, signal: AbortSignal): Promise<T | undefined> {
  const aborted = new Promise<undefined>((resolve) => {
    signal.addEventListener('abort', () => resolve(undefined), { once: true })
  })
  const end = await Promise.race([answer.catch(() => undefined), aborted])
  signal.throwIfAborted()
  return end
}
