import { setTimeout as sleep } from 'node:timers/promises'
import { canonicalPath } from '../../base/paths.ts'
import { gitRefusal, isAgentAtWork } from '../../git/plantedSettings.ts'
import { assertActive, setStatus } from '../control.ts'
import type { PipelineControl } from '../types.ts'

/** How soon it is looked again whether the assistant has left. */
const LOOK_AGAIN_MS = 200

/** In a repository that is new while the assistant is at work, git is not started. */
export async function untilAssistantLeaves(control: PipelineControl, taskId: string, folder: string): Promise<void> {
  const place = canonicalPath(folder)
  if (isAgentAtWork(place)) setStatus(taskId, 'Waiting for the assistant to end its reply…')
  while (isAgentAtWork(place)) {
    await sleep(LOOK_AGAIN_MS)
    assertActive(control)
  }
}

/** The user may have cloned the repository a moment ago. */
export async function untilRepositoryOpens(control: PipelineControl, taskId: string, repo: string): Promise<void> {
  if (gitRefusal(canonicalPath(repo)) !== undefined) await untilAssistantLeaves(control, taskId, repo)
}
