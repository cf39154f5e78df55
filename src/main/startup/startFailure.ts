import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { errorText, isDiskFull } from '../../shared/texts.ts'
import { inside, targetAt } from '../base/paths.ts'

/** What is wrong, with which folder, and what to do about it. The system's own words come last. */
export function startFailureText(error: unknown, userData: string): string {
  const explained = explain(error, userData)
  if (explained === undefined) return `kIVO could not start. ${errorText(error)}\n\nIts data is in ${userData}.`
  const detail = error instanceof Error ? `\n\n(${error.message})` : ''
  return `kIVO could not start. ${explained}${detail}`
}

/** Whether the message may not be enough, and the lines of code that the error came from help. Ours are sentences for the user. */
export function isUnforeseen(error: unknown, userData: string): boolean {
  const isSentence = error instanceof Error && error.name === 'Error' && !('code' in error)
  return !isSentence && explain(error, userData) === undefined
}

/** Files in its data folder without which it doesn't start. */
const FILES = ['instance.lock', 'kivo.db', 'restore-pending.json']

function explain(error: unknown, userData: string): string | undefined {
  if (isDiskFull(error)) return `The disk that holds ${userData} is full. Free some space and start again.`
  const anew = `Move all files there whose names begin with "kivo.db" elsewhere and start again. kIVO then begins anew, or with the kivo.db that you put there from a backup.`
  // Only what is stored is parsed during the start.
  if (error instanceof SyntaxError) return `Its database in ${userData} holds an entry that can't be read. ${anew}`
  const code = error instanceof Error && 'code' in error ? String(error.code) : ''
  if (/^(SQLITE_NOTADB|SQLITE_CORRUPT)/.test(code)) return `Its database in ${userData} is damaged. ${anew}`
  const folder = FILES.map((name) => join(userData, name)).find(isFolder)
  if (folder !== undefined && /^(SQLITE_CANTOPEN|ERR_FS_EISDIR)/.test(code)) {
    return `${folder} should be a file, but is a folder. Move it elsewhere and start again.`
  }
  if (/^(SQLITE_(CANTOPEN|READONLY|PERM)|EACCES|EPERM|EROFS)/.test(code)) {
    return `It can't write to its data folder ${userData}. Make the folder and all that is in it writable for you, and start again.`
  }
  if (/^(EEXIST|ENOTDIR)/.test(code)) {
    const found = firstThere((error as NodeJS.ErrnoException).path ?? userData)
    const isInside = found !== userData && inside(userData, found)
    return `${found} should be a folder, but is something else. Move it elsewhere${isInside ? ' and start again' : ', or name another folder in KIVO_USER_DATA'}.`
  }
  if (code.startsWith('SQLITE_BUSY'))
    return `Another program has opened its database in ${userData}. Close it and start again.`
  return undefined
}

const isFolder = (path: string): boolean => targetAt(path)?.isDirectory() ?? false

/** The path itself, or the nearest above it: the system names what it wanted to reach, not what stood in the way. */
const firstThere = (path: string): string => (existsSync(path) ? path : firstThere(dirname(path)))
