import type { AgentEvent } from '../../../shared/types.ts'
import { entryAt } from '../../base/paths.ts'

// When an agent was taking a step. What has changed at another time is somebody else's: the user writes on, and servers and
// scheduled scripts write into their logs.

export interface Step {
  readonly from: number
  readonly to: number
}

/** An agent tells of a step before it takes it, but a busy computer hears of it later. */
const LATE_MS = 2000

export interface Steps {
  readonly hear: (event: AgentEvent) => void
  /** All steps, once the agent has ended. One that breaks off may not have told of its last. */
  readonly end: (isWhole: boolean) => readonly Step[]
}

export function followSteps(): Steps {
  const steps: Step[] = []
  const began = Date.now()
  let atWork = 0
  let from = 0
  const endStep = (): void => {
    atWork = 0
    steps.push({ from, to: Date.now() })
  }
  return {
    hear({ type }) {
      if (type === 'tool') {
        if (atWork === 0) from = Date.now() - LATE_MS
        atWork += 1
      } else if (type === 'tool_result') {
        // It can come late: then the step has lasted until now.
        atWork -= 1
        if (atWork <= 0) endStep()
      } else if ((type === 'text' || type === 'thinking') && atWork > 0) {
        // Of some steps no end is told, but a model speaks only after them.
        endStep()
      }
    },
    end(isWhole) {
      if (!isWhole) return [{ from: began, to: Date.now() }]
      if (atWork > 0) endStep()
      return steps
    },
  }
}

/** Whether the file was last written after the given time, and between the steps. */
export function isWrittenBetween(steps: readonly Step[], file: string, since: number): boolean {
  const found = entryAt(file)
  if (!found || found.isDirectory()) return false
  // A folder that was moved brings files that were written long before. The disk tells parts of a millisecond, too.
  const at = Math.floor(found.ctimeMs)
  return at > since && !steps.some(({ from, to }) => from <= at && at <= to)
}
