import { errorText, isDiskFull } from '../../shared/texts.ts'

/** What is wrong, with which folder, and what to do about it. The system's own words come last. */
export function startFailureText(error: unknown, userData: string): string {
  const explained = explain(error, userData)
  if (explained === undefined) return `kIVO could not start. ${errorText(error)}\n\nIts data is in ${userData}.`
  const detail = error instanceof Error ? `\n\n(${error.message})` : ''
  return `kIVO could not start. ${explained}${detail}`
}

function explain(error: unknown, userData: string): string | undefined {
  if (isDiskFull(error)) return `The disk that holds ${userData} is full. Free some space and start again.`
  const anew = `Move all files there whose names begin with "kivo.db" elsewhere and start again. kIVO then begins anew, or with the kivo.db that you put there from a backup.`
  // Only what is stored is parsed during the start.
  if (error instanceof SyntaxError) return `Its database in ${userData} holds an entry that can't be read. ${anew}`
  const code = error instanceof Error && 'code' in error ? String(error.code) : ''
  if (/^(SQLITE_NOTADB|SQLITE_CORRUPT)/.test(code)) return `Its database in ${userData} is damaged. ${anew}`
  if (/^(SQLITE_(CANTOPEN|READONLY|PERM)|EACCES|EPERM|EROFS)/.test(code)) {
    return `It can't write to its data folder ${userData}. Make the folder and all that is in it writable for you, and start again.`
  }
  if (/^(EEXIST|ENOTDIR)/.test(code)) {
    return `${userData} should be the folder for its data, but is something else. Move that elsewhere, or name another folder in KIVO_USER_DATA.`
  }
  if (code.startsWith('SQLITE_BUSY'))
    return `Another program has opened its database in ${userData}. Close it and start again.`
  return undefined
}
