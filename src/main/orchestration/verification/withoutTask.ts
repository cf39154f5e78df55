import { addBasePlace, removeBasePlace } from '../../git/worktrees/basePlace.ts'
import { borrowAllDependencies } from '../../toolServers/tests/repositoryPackages.ts'
import type { CheckEnd } from './check.ts'
import { failsLike } from './ownFailures.ts'
import { LONGEST_GATE_MS, runVerifyCommands } from './verification.ts'
import type { VerifyCommandSpec } from './verificationCommands.ts'

interface Answer {
  readonly end: CheckEnd
  readonly askedBy: readonly object[]
}

/** The latest. Other tasks that began on the same commit ask the same. */
const answers = new Map<string, Answer>()
const MAX_ANSWERS = 20

/** Questions that are being asked. */
const asking = new Map<string, Promise<CheckEnd | undefined>>()

interface Asker {
  readonly repoPath: string
  readonly taskId: string
  /** On which the task began. */
  readonly commit: string
  readonly guarded: boolean
  /** The same for all checks of one run of the task. */
  readonly run: object
  readonly signal: AbortSignal
  readonly onProgress: (command: string) => void
}

interface Question {
  /** How a check that has failed with the task ends without it. Nothing when that can't be found out. */
  readonly ask: (check: VerifyCommandSpec, failed: CheckEnd) => Promise<CheckEnd | undefined>
  /** For every way out. */
  readonly close: () => Promise<void>
}

/** Runs failed checks once more on the commit with which the task began, in a place prepared as the task's worktree was. */
export function questionWithoutTask(asker: Asker): Question {
  const { repoPath, taskId, commit, guarded, run, signal } = asker
  let place: Promise<string> | undefined
  const prepare = async (): Promise<string> => {
    const folder = await addBasePlace(repoPath, taskId, commit)
    await borrowAllDependencies(folder, repoPath, LONGEST_GATE_MS)
    return folder
  }
  const runWithout = async (check: VerifyCommandSpec): Promise<CheckEnd | undefined> => {
    try {
      const cwd = await (place ??= prepare())
      let end: CheckEnd | undefined
      const sandbox = guarded ? { sandboxRoot: cwd } : {}
      await runVerifyCommands({ cwd, commands: [check], signal, ...sandbox, onEnd: (ended) => (end = ended) })
      return end
    } catch (error) {
      signal.throwIfAborted()
      console.warn('A check could not be run without the task', error)
      return undefined
    }
  }
  return {
    async ask(check, failed) {
      const key = JSON.stringify([repoPath, commit, check.command, guarded])
      const known = answers.get(key)
      // What the machine lacks may have changed since another run: an old answer can clear the task, and never blame it.
      if (known && (known.askedBy.includes(run) || failsLike(failed, known.end))) return known.end
      asker.onProgress(check.command)
      // Many tasks can begin at once, and each would run all tests here.
      for (let other = asking.get(key); other; other = asking.get(key)) {
        const end = await unlessAborted(other, signal)
        if (!end) continue
        keep(key, { end, askedBy: [...(answers.get(key)?.askedBy ?? []), run] })
        return end
      }
      const answer = runWithout(check)
      asking.set(key, answer)
      try {
        const end = await answer
        if (end) keep(key, { end, askedBy: [run] })
        return end
      } finally {
        if (asking.get(key) === answer) asking.delete(key)
      }
    },
    async close() {
      if (!place) return
      await place.catch(() => undefined)
      await removeBasePlace(repoPath, taskId).catch((error: unknown) =>
        console.warn('The place of checks without the task could not be removed', error),
      )
    },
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

function keep(key: string, answer: Answer): void {
  answers.delete(key)
  answers.set(key, answer)
  for (const oldest of answers.keys()) if (answers.size > MAX_ANSWERS) answers.delete(oldest)
}
