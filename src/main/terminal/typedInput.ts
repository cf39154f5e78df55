import type { IPty } from '@lydell/node-pty'
import { writeSync } from 'node:fs'
import type { Socket } from 'node:net'

/** How soon a full terminal is tried again. */
const RETRY_MS = 10

/**
 * Passes input on as fast as the terminal's program reads it. The terminal's own `write` would hold up the whole core
 * until the program has read everything, which one that is busy or asleep may never do.
 */
export function typedInput(pty: IPty): (text: string) => void {
  const { fd, _socket: socket } = pty as IPty & { readonly fd: number; readonly _socket: Socket }
  let waiting = Buffer.alloc(0)

  const pass = (): void => {
    try {
      // Once the terminal is closed, its number may stand for another file.
      while (waiting.length > 0 && !socket.destroyed) waiting = waiting.subarray(writeSync(fd, waiting))
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'EAGAIN') {
        setTimeout(pass, RETRY_MS)
        return
      }
      // Nobody reads any more.
    }
    waiting = Buffer.alloc(0)
  }
  return (text) => {
    const idle = waiting.length === 0
    waiting = Buffer.concat([waiting, Buffer.from(text)])
    if (idle) pass()
  }
}
