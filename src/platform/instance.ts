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
  const lock = new Database(join(userData, 'instance.lock'), { timeout: 0 })
  try {
    lock.exec('BEGIN EXCLUSIVE')
  } catch (error) {
    lock.close()
    if ((error as { code?: string }).code === 'SQLITE_BUSY') return undefined
    throw error
  }
  return { release: () => void lock.close() }
}

/**
 * Answers other processes of this user for as long as this one lives: "show" asks for the window,
 * anything else only whether somebody is there.
 */
export function listenForStarts(socket: string, onShow: () => void): () => void {
  rmSync(socket, { force: true })
  const server = createServer((connection) => {
    connection.on('error', () => undefined)
    connection.once('data', (question) => {
      connection.end('yes')
      if (question.toString() === 'show') onShow()
    })
  })
  server.on('error', (error) => console.warn('Later starts can not be heard', error))
  server.listen(socket)
  server.unref()
  return () => void server.close()
}

/** Asks the running application to show its window. Whether there was one. */
export function showRunning(socket: string): Promise<boolean> {
  return new Promise((resolve) => {
    const connection = createConnection(socket, () => connection.write('show'))
    connection.once('data', () => resolve(true))
    connection.once('error', () => resolve(false))
    connection.once('close', () => resolve(false))
  })
}
