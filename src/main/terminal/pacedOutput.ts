import type { IPty } from '@lydell/node-pty'

const PAUSE_MS = 10

/** What a window takes in the pause, also on a busy machine, with time left for its user. */
const PIECE_LIMIT = 32_768

/**
 * Hands on what a terminal prints: the first piece at once, then what has gathered in each pause. A program that prints
 * faster than a window draws has to wait, as for any terminal; else everything that the core tells the window would
 * queue behind its output for seconds. The returned function hands on the rest at once.
 */
export function pacedOutput(pty: IPty, tell: (text: string) => void): () => void {
  let gathered: string[] = []
  let size = 0
  let pause: NodeJS.Timeout | undefined

  const handOn = (): void => {
    pause = undefined
    if (size === 0) return
    const text = gathered.join('')
    gathered = []
    size = 0
    pause = setTimeout(handOn, PAUSE_MS)
    pty.resume()
    tell(text)
  }
  pty.onData((data) => {
    gathered.push(data)
    size += data.length
    if (pause === undefined) handOn()
    else if (size >= PIECE_LIMIT) pty.pause()
  })
  return handOn
}
