import { asRecord, stringOf } from '../../shared/json.ts'
import { cut } from '../../shared/texts.ts'

/** How much of a tool's output is kept. */
export const MAX_OUTPUT = 4000
export const MAX_INPUT = 400

export function clip(text: string, limit = MAX_OUTPUT): string {
  if (text.length <= limit) return text
  // A slice would hold the whole text in memory for as long as the event lives.
  const kept = Buffer.from(cut(text, limit), 'utf16le').toString('utf16le')
  return `${kept}\n… (${text.length - kept.length} more chars)`
}

/** The text of a message's content, which tools give as a text, a list of parts or any other value. */
export function stringifyContent(content: unknown): string {
  if (typeof content === 'string') return content
  if (content === undefined || content === null) return ''
  if (!Array.isArray(content)) return JSON.stringify(content)
  return content.map((part) => stringOf(asRecord(part)['text'])).join('\n')
}

/** The text of an answer that came only as a value. */
export function structuredText(structured: unknown): string {
  return typeof structured === 'object' && structured !== null ? JSON.stringify(structured) : ''
}

const INPUT_FIELDS = [
  'file_path',
  'path',
  'Path',
  'TargetFile',
  'AbsolutePath',
  'pattern',
  'url',
  'Url',
  'query',
  'Query',
  'description',
]

/** What a tool call is about, in one line. */
export function summarizeToolInput(tool: string, input: unknown): string {
  if (typeof input !== 'object' || input === null) return ''
  const fields = tool === 'Bash' || tool === 'run_command' ? ['CommandLine', 'command', ...INPUT_FIELDS] : INPUT_FIELDS
  const values = asRecord(input)
  const found = fields.map((field) => stringOf(values[field])).find((text) => text !== '')
  return clip(found ?? JSON.stringify(input), MAX_INPUT)
}

const WORD_PART = /'([^']*)'|"((?:[^"\\]|\\[\s\S])*)"|\\([\s\S])|([^\s'"\\]+)/g

/** The script inside `/bin/zsh -lc '…'`, which can be quoted in several parts; any other command as it stands. */
export function unwrapShell(command: string): string {
  const [, word = ''] = /^\/bin\/(?:sh|bash|zsh) -lc ([\s\S]+)$/.exec(command) ?? []
  const parts = [...word.matchAll(WORD_PART)]
  const isOneWord = parts.reduce((length, [part]) => length + part.length, 0) === word.length
  if (word === '' || !isOneWord) return command
  return parts
    .map(([, single, double, escaped, bare]) => single ?? double?.replace(/\\(["\\$`])/g, '$1') ?? escaped ?? bare)
    .join('')
}
