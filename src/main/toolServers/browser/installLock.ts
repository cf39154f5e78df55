import { closeSync, mkdirSync, openSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { asRecord, parseJson } from '../../../shared/json.ts'

const LOCK_NAME = 'kivo-automation-install.lock'
const WAIT_LIMIT_MS = 180_000
const POLL_MS = 250
const STALE_MS = 600_000

/** Several agents may need a browser at once: only one of them installs it. */
export async function withInstallLock<T>(folder: string, work: () => Promise<T>): Promise<T> {
  const path = await takeLock(folder, Date.now() + WAIT_LIMIT_MS)
  try {
    return await work()
  } finally {
    rmSync(path, { force: true })
  }
}

async function takeLock(folder: string, deadline: number): Promise<string> {
  const path = join(folder, LOCK_NAME)
  for (;;) {
    const refusal = tryLock(folder, path)
    if (refusal === undefined) return path
    if (['EACCES', 'EPERM', 'EROFS'].includes(refusal.code ?? '') && folder !== tmpdir()) {
      return takeLock(tmpdir(), deadline)
    }
    if (refusal.code !== 'EEXIST') throw refusal
    if (isStale(path)) {
      rmSync(path, { force: true })
      continue
    }
    if (Date.now() > deadline) {
      throw new Error(`Timed out waiting for concurrent Automation browser installation lock (${path}).`)
    }
    await wait(POLL_MS)
  }
}

/** Gives why the lock can't be had, or nothing when it is ours. */
function tryLock(folder: string, path: string): NodeJS.ErrnoException | undefined {
  let file: number
  try {
    mkdirSync(folder, { recursive: true })
    file = openSync(path, 'wx')
  } catch (error) {
    return error as NodeJS.ErrnoException
  }
  try {
    writeFileSync(file, JSON.stringify({ pid: process.pid, ts: Date.now() }))
    return undefined
  } catch (error) {
    rmSync(path, { force: true })
    return error as NodeJS.ErrnoException
  } finally {
    closeSync(file)
  }
}

function isStale(path: string): boolean {
  try {
    const owner = parseJson(readFileSync(path, 'utf8'))
    // Its owner may be about to write it.
    if (owner === undefined) return Date.now() - statSync(path).mtimeMs > STALE_MS
    const { pid, ts } = asRecord(owner)
    return Date.now() - (Number(ts) || 0) > STALE_MS || (typeof pid === 'number' && !isProcessAlive(pid))
  } catch {
    return false
  }
}

function isProcessAlive(pid: number): boolean {
  try {
    return pid > 0 && process.kill(pid, 0)
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}
