import { cut } from '../../shared/texts.ts'

const MAX_SUBJECT = 500

/** A task's title as the first line of a commit. It may hold what git refuses, and more than a command line has room for. */
export function subjectLine(title: string): string {
  const line = title.replace(/\p{Cc}+/gu, ' ').trim()
  return line.length <= MAX_SUBJECT ? line : `${cut(line, MAX_SUBJECT - 1)}…`
}
