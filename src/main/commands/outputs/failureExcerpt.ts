import { cut, cutFront } from '../../../shared/texts.ts'

const OMISSION = '\n…[truncated]…\n'
const LAST_LINES = 40

const ERROR_LINE_RE = /error|fail|panic|exception|[✗×]|ts\d{4}|^\s*at /i

/** What matters of a failed command's output: lines that speak of errors, each with its neighbours, and the end. */
export function summarizeFailure(output: string, limit = 3000): string {
  const lines = stripAnsi(output).split(/\r?\n/)
  const chosen = new Set<number>()
  for (const [index, line] of lines.entries()) {
    if (ERROR_LINE_RE.test(line)) for (const near of [index - 1, index, index + 1]) chosen.add(near)
    if (index >= lines.length - LAST_LINES) chosen.add(index)
  }
  const text = [...new Set(lines.filter((_, index) => chosen.has(index)))].join('\n').trim()
  return clipExcerpt(text, limit)
}

/** Keeps the beginning and the end of a text that is too long. */
export function clipExcerpt(text: string, limit: number): string {
  if (text.length <= limit) return text
  if (limit <= OMISSION.length + 2) return cut(text, Math.max(0, limit))
  const room = limit - OMISSION.length
  const head = Math.floor(room / 2)
  return `${cut(text, head)}${OMISSION}${cutFront(text, room - head)}`
}

/** Removes terminal escapes: titles and links, colours and cursor movements, and the two-character ones. */
export function stripAnsi(text: string): string {
  /* oxlint-disable no-control-regex */
  return text
    .replaceAll(/\u001b\][^\u0007\u001b]*(?:\u0007|\u001b\\)/g, '')
    .replaceAll(/\u001b\[[0-?]*[ -/]*[@-~]/g, '')
    .replaceAll(/\u001b[@-Z\\-_]/g, '')
  /* oxlint-enable no-control-regex */
}
