import { closeSync, mkdirSync, openSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { asRecord, parseJson } from '../../shared/json.ts'
import { hasEnded, type ProcessIdentity, thisProcess } from './processIdentity.ts'

export interface FileLockOptions {
  /** What is locked, for whoever waits in vain. */
  readonly subject: string
  readonly pollMs: number
  readonly waitMs: number
  /** No work takes longer: an older lock belongs to nobody. */
  readonly staleMs: number
}

/** Keeps other processes from doing the same at the same time. One that was killed holds its lock no longer. */
export async function withFileLock<T>(path: string, options: FileLockOptions, work: () => T | Promise<T>): Promise<T> {
  const deadline = Date.now() + options.waitMs
  while (!tryLock(path)) {
    if (isStale(path, options.staleMs) && removeStale(path, options.staleMs)) continue
    if (Date.now() > deadline) throw new Error(`Timed out waiting for ${options.subject} lock (${path}).`)
    await wait(options.pollMs)
  }
  try {
    return await work()
  } finally {
    rmSync(path, { force: true })
  }
}

function tryLock(path: string): boolean {
  let file: number
  try {
    mkdirSync(dirname(path), { recursive: true })
    file = openSync(path, 'wx')
  } catch (error) {
    // Its last holder may have removed the folder just now.
    if (['EEXIST', 'ENOENT'].includes((error as NodeJS.ErrnoException).code ?? '')) return false
    throw error
  }
  try {
    writeFileSync(file, JSON.stringify({ ...thisProcess(), ts: Date.now() }))
    return true
  } catch (error) {
    rmSync(path, { force: true })
    throw error
  } finally {
    closeSync(file)
  }
}

/**
 * One at a time, and only after another look: whoever removes a lock that he has found stale some time ago may meet the
 * new one of somebody who was quicker.
 */
function removeStale(path: string, staleMs: number): boolean {
  const turn = `${path}.stale`
  if (!tryLock(turn)) {
    if (isStale(turn, staleMs)) rmSync(turn, { force: true })
    return false
  }
  try {
    if (isStale(path, staleMs)) rmSync(path, { force: true })
    return true
  } finally {
    rmSync(turn, { force: true })
  }
}

function isStale(path: string, staleMs: number): boolean {
  try {
    const owner = parseJson(readFileSync(path, 'utf8'))
    // Its owner may be about to write it.
    if (owner === undefined) return Date.now() - statSync(path).mtimeMs > staleMs
    const { pid, ts } = asRecord(owner)
    return Date.now() - (Number(ts) || 0) > staleMs || (typeof pid === 'number' && hasEnded(owner as ProcessIdentity))
  } catch {
    return false
  }
}
