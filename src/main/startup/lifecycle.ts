import { within } from '../../shared/within.ts'

/** Quit ends one phase after the other. */
const PHASES = [
  /** All that works, or starts work by itself. The window stays open meanwhile and is refused new work. */
  'work',
  'window',
  /** What still writes down how the work has ended. */
  'outcome',
  'store',
  /** The hold on the user-data folder, which the next start waits for. */
  'instance',
] as const
type Phase = (typeof PHASES)[number]

interface Part {
  /** As the log calls it. */
  readonly name: string
  readonly phase: Phase
  readonly end: () => unknown
}

/** The longest that quit waits for one part. */
export const END_LIMIT_MS = 6000

/** The longest that a whole quit can take. */
export const QUIT_LIMIT_MS = PHASES.length * END_LIMIT_MS

const parts: Part[] = []

/** Whatever starts names here what ends it. Within a phase the last started is ended first, and none waits for another. */
export function endOnQuit(name: string, phase: Phase, end: () => unknown): void {
  parts.push({ name, phase, end })
}

/** Ends all that has started so far, once. A part that fails or hangs is named in the log and keeps no other from its end. */
export async function endParts(): Promise<void> {
  const started = parts.splice(0)
  for (const phase of PHASES) {
    const due = started.filter((part) => part.phase === phase)
    await Promise.all(due.toReversed().map(endPart))
  }
}

async function endPart({ name, end }: Part): Promise<void> {
  const toItsEnd = async (): Promise<boolean> => {
    await end()
    return true
  }
  try {
    if (await within(END_LIMIT_MS, toItsEnd())) return
    console.error(`Quit goes on without "${name}", which has not ended after ${END_LIMIT_MS / 1000} s`)
  } catch (error) {
    console.error(`Quit cleanup failed at "${name}"`, error)
  }
}
