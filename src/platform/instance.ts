import Database from 'better-sqlite3'
import { rmSync } from 'node:fs'
import { createConnection, createServer } from 'node:net'
import { join } from 'node:path'

/** The right to be the one application that works on a user-data folder. */
export interface Instance {
  readonly release: () => void
}

/**
 * Takes the user-data folder for this process, or answers undefined when another one has it.
 * The system frees the lock when the process ends, however it ends.
 */
export function takeInstance(userData: string): Instance | undefined {
  const file = join(userData, 'instance.lock')
  const lock = new Database(file, { timeout: 0 })
  try {
    lock.exec('BEGIN EXCLUSIVE')
  } catch (error) {
    lock.close()
    const { code } = error as { code?: string }
    if (code === 'SQLITE_BUSY') return undefined
    if (code === 'SQLITE_NOTADB') throw new Error(`${file} is not from kIVO. Move it elsewhere and start again.`)
    throw error
  }
  return { release: () => void lock.close() }
}

/** How long a running application may take to answer. One that was suspended never does. */
const ANSWER_LIMIT_MS = 10_000

/**
 * Answers other processes of this user until the returned function is called: "show" asks for the window, and gets an
 * answer only when `onShow` says that it will come; anything else asks only whether somebody is there.
 */
export function listenForStarts(socket: string, onShow: () => boolean): () => void {
  rmSync(socket, { force: true })
  const server = createServer((connection) => {
    connection.on('error', () => undefined)
    connection.once('data', (question) => {
      if (question.toString() !== 'show' || onShow()) connection.end('yes')
      else connection.end()
    })
  })
  server.on('error', (error) => console.warn('Later starts can not be heard', error))
  server.listen(socket)
  server.unref()
  return () => void server.close()
}

/** Asks the running application to show its window. Whether there is one that will. */
export function showRunning(socket: string): Promise<boolean> {
  return new Promise((resolve) => {
    const connection = createConnection(socket, () => connection.write('show'))
    connection.setTimeout(ANSWER_LIMIT_MS, () => connection.destroy())
    connection.once('data', () => resolve(true))
    connection.once('error', () => resolve(false))
    connection.once('close', () => resolve(false))
  })
}
