/*
 * Runs work under a lock file in the browsers' folder, or in the temporary folder when that can't
 * be written.
 */
import { accessSync, constants, mkdirSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { withFileLock } from '../../base/fileLock.ts'

/** Several agents may need a browser at once: only one of them installs it. */
export function withInstallLock<T>(folder: string, work: () => Promise<T>): Promise<T> {
  const path = join(canWrite(folder) ? folder : tmpdir(), 'kivo-automation-install.lock')
  const subject = 'concurrent Automation browser installation'
  return withFileLock(path, { subject, pollMs: 250, waitMs: 180_000, staleMs: 600_000 }, work)
}

function canWrite(folder: string): boolean {
  try {
    // Made first, so that the very first installation finds a folder for its lock.
    mkdirSync(folder, { recursive: true })
    accessSync(folder, constants.W_OK)
    return true
  } catch {
    return false
  }
}
