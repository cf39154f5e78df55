import type { IPty } from '@lydell/node-pty'
import { windowCaughtUp } from '../../platform/shell.ts'

/** How long one piece may keep the window busy, which has a user and other messages to serve. */
const DRAW_MS = 40

// A picture takes its time however little has changed: smaller pieces would not be drawn sooner.
const SMALLEST_LIMIT = 131_072
const LARGEST_LIMIT = 1_048_576

/**
 * Hands on what a terminal prints: the first piece at once, then what has gathered whenever the window has drawn the one
 * before. A program that prints faster than that has to wait, as for any terminal; else everything that the core tells
 * the window would queue behind its output. The returned function hands on the rest at once.
 */
export function pacedOutput(pty: IPty, tell: (text: string) => void): () => void {
  let gathered: string[] = []
  let size = 0
  let limit = SMALLEST_LIMIT
  let drawing = false

  const handOn = (): void => {
    if (size === 0) return
    const text = gathered.join('')
    gathered = []
    size = 0
    pty.resume()
    tell(text)
  }
  const keepPace = async (): Promise<void> => {
    drawing = true
    try {
      while (size > 0) {
        const drawn = size
        const started = performance.now()
        handOn()
        await windowCaughtUp()
        const fitting = (drawn * DRAW_MS) / (performance.now() - started)
        if (drawn >= limit) limit = Math.min(Math.max(fitting, SMALLEST_LIMIT), LARGEST_LIMIT)
      }
    } finally {
      drawing = false
    }
  }
  pty.onData((data) => {
    gathered.push(data)
    size += data.length
    if (!drawing) keepPace().catch((error: unknown) => console.error('Terminal output failed', error))
    else if (size >= limit) pty.pause()
  })
  return handOn
}
