import { mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import { preparing } from './paths.mjs'

const A_DAY_MS = 86_400_000

let told = false

/**
 * Does the work while no other command of this clone does such work, and waits for the one that does.
 * The system frees the lock of a process that ends, however it ends.
 */
export async function alone(work) {
  const DatabaseSync = await loadDatabase()
  mkdirSync(dirname(preparing), { recursive: true })
  const lock = new DatabaseSync(preparing)
  try {
    lock.exec('BEGIN EXCLUSIVE')
  } catch {
    if (!told) console.log('Another command is preparing kIVO in this folder. This one goes on when that is done.')
    told = true
    lock.exec(`PRAGMA busy_timeout = ${A_DAY_MS}; BEGIN EXCLUSIVE`)
  }
  try {
    return await work()
  } finally {
    lock.close()
  }
}

/** The packages with our own database may be what is to be installed. Node calls its own one experimental, each time. */
async function loadDatabase() {
  const emitWarning = process.emitWarning.bind(process)
  process.emitWarning = () => undefined
  const { DatabaseSync } = await import('node:sqlite')
  process.emitWarning = emitWarning
  return DatabaseSync
}
