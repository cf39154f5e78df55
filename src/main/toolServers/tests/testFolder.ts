/*
 * Turns the folder named in a call into a real path and checks it against the root twice: as
 * written, and with links followed.
 */
import { realpathSync, statSync } from 'node:fs'
import { isAbsolute, resolve } from 'node:path'
import { inside, targetAt } from '../../base/paths.ts'

/** The real folder that a call names relative to the run's own; refuses one that lies elsewhere, also through a link. */
export function resolveTestCwd(rootCwd: string, relCwd?: unknown): string {
  if (rootCwd === '' || rootCwd.includes('\0')) throw new Error('Invalid run root directory')
  const root = realpathSync.native(rootCwd)
  if (!statSync(root).isDirectory()) throw new Error('Run root is not a directory')
  if (relCwd === undefined) return root
  if (typeof relCwd !== 'string' || relCwd.includes('\0')) throw new Error('cwd must be a valid relative path')
  const path = relCwd.trim()
  if (path === '') return root
  if (isAbsolute(path) || /^(?:[a-z]:|~)/i.test(path)) throw new Error('cwd must be relative to the run directory')
  const folder = resolve(root, path)
  // Catches paths such as "../x" before they are looked up on the disk.
  if (!inside(root, folder)) throw new Error('cwd must stay inside the run directory')
  const found = targetAt(folder)
  if (!found) throw new Error(`Directory not found: ${path}`)
  const real = realpathSync.native(folder)
  // A link inside the root passes the check above by its own path; only its real path shows where
  // it leads.
  if (!inside(root, real)) throw new Error('cwd symlink escapes the run directory')
  if (!found.isDirectory()) throw new Error(`cwd is not a directory: ${path}`)
  return real
}
