import { present } from '../../../shared/json.ts'
import { steeringPrompt } from '../prompts/worker.ts'
import { addFiles } from '../taskFiles.ts'
import type { PromptBuilder, TaskRun, Turn } from '../taskRun.ts'
import type { PromptMode, SteeringMessage } from '../types.ts'

/** Takes what the user has said since the last look, and its files with it. */
export function takeSteering({ control, files }: TaskRun, beforeFirstTurn = false): readonly SteeringMessage[] {
  const messages = control.steering.splice(0)
  addFiles(messages, [files.all, files.steered, ...(beforeFirstTurn ? [] : [files.steeredLater])])
  return messages
}

/** The next turn's prompt: what the user has said, and what there is to know of the worktree that was left in between. */
export function steeredPrompt(run: TaskRun, left: readonly string[] = []): PromptBuilder {
  const messages = takeSteering(run)
  return (mode) => [steeringPrompt(messages, newFiles(mode)), ...left].join('\n\n')
}

/** The same after a turn that was interrupted: its agent may never have read what it was to do. */
export function interruptedPrompt(run: TaskRun, turn: Turn, left: readonly string[]): PromptBuilder {
  const steered = steeredPrompt(run, left)
  if (turn.selfContained) return steered
  return (mode) => `${turn.prompt(mode)}\n\n${steered(mode)}`
}

/** A session that goes on is shown only the files that it has not received; a fresh one hears of all in its introduction. */
export function newFiles({ continuation, images, documents }: PromptMode): Pick<PromptMode, 'images' | 'documents'> {
  return continuation ? present({ images, documents }) : {}
}
