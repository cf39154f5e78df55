/** The first characters of a text, at most `max` UTF-16 units. A character of two units is never cut in half. */
export function cut(text: string, max: number): string {
  return text.length <= max ? text : text.slice(0, max).replace(/[\uD800-\uDBFF]$/, '')
}

/** The last characters of a text, at most `max` UTF-16 units; here, too, none is cut in half. */
export function cutFront(text: string, max: number): string {
  return text.length <= max ? text : text.slice(text.length - max).replace(/^[\uDC00-\uDFFF]/, '')
}

/** Addresses without the names, passwords and tokens that they carry. */
export function withoutLogins(text: string): string {
  return text.replace(/([a-z][a-z\d+.-]*:\/\/)[^/?#\s]*@/gi, '$1')
}

/** Whatever begins a new line on some screen. */
export const LINE_BREAK_RE = /\r\n|[\n\v\f\r\u0085\u2028\u2029]/g

/**
 * What nobody sees, or what turns or hides the text beside it; several alike are taken together. Within words of other
 * scripts and in emoji, some of these signs belong there.
 */
const UNSEEN_RE = /(?<=[^\0-\x7F\p{DI}]\p{VS}?)[\p{Join_C}\p{VS}]|(?!\t|\r?\n)([\p{Cc}\p{DI}\p{Zl}\p{Zp}\u2800])\1*/gu
/** More than any table needs. They would move the rest of a line out of sight. */
const BLANKS_RE = /[\p{Zs}\t]{80,}/gu
/** Accents beyond those of any language, which would cover the lines around them. */
const STACKED_RE = /(?<=\p{M}{5})\p{M}+/gu

/** A stranger's text, in which nothing can hide: what would not be seen is written out. */
export function visibleText(text: string): string {
  return text
    .replace(UNSEEN_RE, (signs: string, sign?: string) => (sign === undefined ? signs : writtenOut(signs, sign)))
    .replace(BLANKS_RE, ({ length }) => ` <${length} spaces> `)
    .replace(STACKED_RE, (marks) => ` <${marks.length} more accents> `)
}

function writtenOut(signs: string, sign: string): string {
  const code = sign.codePointAt(0)!.toString(16).toUpperCase().padStart(4, '0')
  const count = signs.length / sign.length
  return count === 1 ? `<U+${code}>` : `<U+${code} ×${count}>`
}

/** How Node and the database say that there is no room left, or none for this user. */
const DISK_FULL: readonly unknown[] = ['ENOSPC', 'EDQUOT', 'SQLITE_FULL']

/** Node tells of a file with a code first and a system call behind: "EACCES: permission denied, open '/a/file'". */
const FILE_ERROR = /^E[A-Z]+: (.)([^,]+), \w+ '(.+?)'(?: -> '.+')?$/

export const NO_ROOM = 'The disk is full. Free some space and try again.'

/** The sentence of a failure. */
export function errorText(error: unknown): string {
  if (isDiskFull(error)) return NO_ROOM
  if (!(error instanceof Error)) return String(error)
  return error.message.replace(FILE_ERROR, (_, first: string, rest: string, path: string) => {
    return `${first.toUpperCase()}${rest}: ${path}`
  })
}

export function isDiskFull(error: unknown): boolean {
  return error instanceof Error && 'code' in error && DISK_FULL.includes(error.code)
}

const MAX_TITLE = 80

/** The text on one line, with an ellipsis where it had to be cut. */
export function truncateTitle(text: string): string {
  const line = text.replace(/\s+/g, ' ').trim()
  return line.length <= MAX_TITLE ? line : `${cut(line, MAX_TITLE - 1).trimEnd()}…`
}
