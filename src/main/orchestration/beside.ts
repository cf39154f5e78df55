import type { StoredEvent } from '../../shared/types.ts'
import { latestRun, listRunEvents } from '../db/runs.ts'
import { saveWorkNote, workNote } from '../db/tasks.ts'
import { type Before, type Beside, settleRepository } from '../git/worktrees/besideRepository.ts'
import { logOnLatestRun } from './control.ts'
import { extractDecisions } from './replies.ts'
import type { TaskRun } from './taskRun.ts'

/** A task with a worktree of its own. */
type Place = Pick<TaskRun, 'task' | 'repoPath' | 'cwd'>

// Of tools other than the shell, only the file or what they look for is known.
const LOOKS = /read|view|list|find|search|grep|glob|fetch/i
const EDITS = /edit|write|replace/i

/** What `besideRepository` has to know of a worker's run or, with `filesStay: false`, of the project's checks. */
export function besideTask({ task: { id, branch }, repoPath, cwd }: Place): Beside {
  const commands = (): readonly string[] =>
    latestEvents(id).flatMap((event) => {
      if (event.type !== 'tool' || LOOKS.test(event.name)) return []
      return EDITS.test(event.name) ? `edit ${event.input}` : event.input
    })
  return {
    repo: repoPath,
    worktree: cwd,
    branch: branch ?? '',
    filesStay: true,
    tell: (text) => logOnLatestRun(id, text),
    note: (before) => {
      try {
        saveWorkNote(id, before)
      } catch (error) {
        console.warn('What a crash would leave of this work could not be noted', error)
      }
    },
    commands,
    dropped: () => {
      const printed = latestEvents(id).flatMap((event) => (event.type === 'tool_result' ? [event.output] : []))
      const told = printed.flatMap((text) => [...text.matchAll(/\bDropped \S+ \(([0-9a-f]{40,64})\)/g)])
      return told.map(([, commit = '']) => commit)
    },
    decisions: () => {
      const replies = latestEvents(id).flatMap((event) => (event.type === 'result' ? [event.text] : []))
      return extractDecisions(replies.at(-1) ?? '')
    },
  }
}

function latestEvents(taskId: string): readonly StoredEvent[] {
  const latest = latestRun(taskId)
  return latest ? listRunEvents(latest.id).map(({ event }) => event) : []
}

/** At the start of the application or of the task. */
export function settleTask(place: Place): Promise<void> {
  return settleRepository(besideTask(place), workNote(place.task.id) as Before | undefined)
}
