import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { asRecord, listOf, parseJson } from '../../../../shared/json.ts'
import { namesIn, readIfExists, replaceText } from '../../../base/files.ts'
import { isFolder } from '../../../base/paths.ts'
import { startProcess } from '../../../base/processes.ts'
import { hasEnded, type ProcessIdentity, thisProcess } from '../../../base/processIdentity.ts'
import { lookInside } from '../../checkoutFiles.ts'
import { OWN_FILES } from '../../ownFiles.ts'
import { resolveGitDir } from '../../run.ts'

// For the length of its checks a worktree has copies of what the user has and git ignores. Each loan is named in the worktree's git
// folder before anything is copied, so that whatever uses the worktree next can end what a kill has left: the task could change what
// git ignores, and bring the copies along.

interface Loan extends ProcessIdentity {
  /** By then it has ended, also when its process can't be seen. */
  readonly until: number
  readonly paths: readonly string[]
}

/** Of this process: a killed one can have had the same number. */
const own = new Set<string>()

/** Call this before the copies are made at these paths, and what it gives to remove them. */
export function beginLoan(worktree: string, paths: readonly string[], forMs: number): () => void {
  if (paths.length === 0) return () => undefined
  const note = join(resolveGitDir(worktree), `${OWN_FILES.lent}${randomUUID()}`)
  const loan: Loan = { ...thisProcess(), until: Date.now() + forMs, paths }
  own.add(note)
  replaceText(note, JSON.stringify(loan))
  return () => endLoan(worktree, note)
}

/** Ends those that a kill has left. Never throws. */
export function endDeadLoans(worktree: string): void {
  try {
    for (const note of existsSync(worktree) ? notesOf(worktree) : []) {
      if (isFolder(note)) remove(note)
      else if (!isOpen(note)) endLoan(worktree, note)
    }
  } catch (error) {
    console.warn('Lent files were left in a worktree', error)
  }
}

/** All that the worktree has copies of now. */
export function lentTo(worktree: string): readonly string[] {
  return notesOf(worktree).flatMap(pathsIn)
}

function notesOf(worktree: string): readonly string[] {
  const folder = resolveGitDir(worktree)
  return namesIn(folder).flatMap((name) => (name.startsWith(OWN_FILES.lent) ? join(folder, name) : []))
}

function readLoan(note: string): Partial<Loan> {
  return asRecord(parseJson(readIfExists(note) ?? ''))
}

function pathsIn(note: string): readonly string[] {
  // A task's agents can write there.
  const isPlain = (path: string): boolean => !path.split('/').some((part) => ['', '.', '..'].includes(part))
  return listOf(readLoan(note).paths).map(String).filter(isPlain)
}

function isOpen(note: string): boolean {
  const { pid = 0, until = 0, ...others } = readLoan(note)
  return own.has(note) || (pid !== process.pid && Date.now() < until && !hasEnded({ pid, ...others }))
}

function endLoan(worktree: string, note: string): void {
  const returned = `${note}-returned`
  for (const [index, path] of pathsIn(note).entries()) {
    // A check may have put a link there that leads to the user's own.
    if (!lookInside(worktree, path)) continue
    try {
      mkdirSync(returned, { recursive: true })
      renameSync(join(worktree, path), join(returned, String(index)))
    } catch {
      // The git folder can lie on another disk, or this one is full.
      rmSync(join(worktree, path), { recursive: true, force: true, maxRetries: 3 })
    }
  }
  rmSync(note, { force: true })
  own.delete(note)
  if (existsSync(returned)) remove(returned)
}

/** By a program, and nobody waits for it: thousands of files would hold up the core. What is left of them goes with the next loan. */
function remove(folder: string): void {
  startProcess('rm', ['-rf', '--', folder])
}
