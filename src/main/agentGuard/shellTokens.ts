import { refuse } from './verdict.ts'

export interface ShellToken {
  /** A word as the program gets it, or the text of an operator. */
  readonly value: string
  readonly operator: boolean
  /**
   * The program may get another text, or several: the word has a wildcard or a variable, or a "^", "~" or "#" outside
   * quotes, where many a zsh is set to put file names in its place.
   */
  readonly mayMatch?: true
}

// No command line holds these two, so in a word they can stand for what only the shell knows.

/** A wildcard: any names of files. */
export const ANY_NAME = '\0'
/** The value of a variable. */
export const ANY_TEXT = '\r'

export const DYNAMIC_SYNTAX = 'Dynamic shell syntax cannot be verified'

const COMMAND_LIMIT = 65_536

/** A redirection may follow a number, which has one digit: zsh takes a longer one for a word of the command. */
const SUPPORTED_OPERATOR = /^(?:;|\n\n?|&&|\|\|?|\d?(?:<|>|>>|[<>]&))$/

/**
 * Splits a command line of the simple part of the shell language: words, quotes, lists, pipes, redirections, variables
 * and wildcards. Whatever else the shell would replace or run by itself is refused, for its outcome can't be read from
 * the line.
 */
export function tokenize(command: string): readonly ShellToken[] {
  if (command.length > COMMAND_LIMIT || /[\0\r]/.test(command)) refuse('Invalid or oversized command')
  const tokens: ShellToken[] = []
  let word = ''
  let started = false
  /** No quote and no backslash so far: only such digits number a redirection. */
  let plain = true
  let mayMatch = false
  let quote: '"' | "'" | undefined

  const add = (text: string): void => {
    word += text
    started = true
  }
  const endWord = (): void => {
    if (started) tokens.push({ value: word, operator: false, ...(mayMatch ? { mayMatch } : {}) })
    word = ''
    started = false
    plain = true
    mayMatch = false
  }

  for (let index = 0; index < command.length; index += 1) {
    const character = command.charAt(index)
    const next = command.charAt(index + 1)
    if (quote === "'") {
      if (character === "'") quote = undefined
      else add(character)
    } else if (character === '\\') {
      if (next === '') refuse('Incomplete escape')
      index += 1
      if (next === '\n') {
        // zsh takes a digit before the line break for a word, others for the number of a redirection.
        if (started) plain = false
        continue
      }
      const kept = quote !== undefined && !'$`"\\'.includes(next)
      add(kept ? `\\${next}` : next)
      plain = false
    } else if (character === '$' && isPlainDollar(command, index, quote !== undefined)) {
      add(character)
    } else if (character === '$' || character === '`') {
      const [whole, name] = readVariable(command, index)
      index += whole.length - 1
      add(valueOf(name))
      plain = false
      mayMatch = true
    } else if (quote === '"') {
      if (character === '"') quote = undefined
      else add(character)
    } else if (character === '"' || character === "'") {
      quote = character
      started = true
      plain = false
    } else if ('*?[]'.includes(character)) {
      add(ANY_NAME)
      mayMatch = true
    } else if (character === '~' && !started && /[/\s]/.test(next || ' ')) {
      add(valueOf('HOME'))
      mayMatch = true
    } else if (
      '(){}!'.includes(character) ||
      // Behind "=" and ":" it can be the home folder.
      (character === '~' && !/[^=:]$/.test(word)) ||
      isZshPattern(command, index, started)
    ) {
      refuse(DYNAMIC_SYNTAX)
    } else if (character === '#' && !started) {
      const end = command.indexOf('\n', index)
      if (end === -1) break
      tokens.push({ value: '\n', operator: true })
      index = end
    } else if (character === ' ' || character === '\t') {
      endWord()
    } else if (';\n&|<>'.includes(character)) {
      const redirects = character === '<' || character === '>'
      const descriptor = redirects && plain && /^\d+$/.test(word) ? word : ''
      if (descriptor !== '') started = false
      endWord()
      const paired = next === character || (redirects && next === '&')
      if (paired) index += 1
      const operator = `${descriptor}${character}${paired ? next : ''}`
      if (!SUPPORTED_OPERATOR.test(operator)) refuse('Unsupported shell control or redirection')
      tokens.push({ value: operator, operator: true })
    } else {
      add(character)
      mayMatch ||= '^#~'.includes(character)
    }
  }
  if (quote !== undefined) refuse('Unclosed shell quote')
  endWord()
  return tokens
}

/** zsh puts numbers in place of "<1-9>", also within a word, and the place of a command in place of "=name". */
function isZshPattern(command: string, index: number, withinWord: boolean): boolean {
  return (
    matchAt(/<\d*-\d*>/y, command, index) !== null || (!withinWord && matchAt(/=[^\s;&|<>]/y, command, index) !== null)
  )
}

/** One that no shell replaces, like the end of a line in "^(a|b)$". */
function isPlainDollar(command: string, index: number, quoted: boolean): boolean {
  return matchAt(quoted ? /\$(?:["|)]|\\[|)])/y : /\$(?:[ \n]|$)/y, command, index) !== null
}

/**
 * "$NAME", "${NAME}" or "$?". Behind it some shells take the value apart or calculate: that is refused. So is the end of a
 * line that goes on, for the name or what is calculated may go on with it.
 */
function readVariable(command: string, index: number): readonly [whole: string, name: string] {
  const found = matchAt(/\$(?:(\w+)(?![\w\u0080-\uffff])|\{(\w+)\}|(\?))(?![:[]|\\\n)/y, command, index)
  if (!found) return refuse('Shell expansion cannot be verified')
  return [found[0], found[1] ?? found[2] ?? found[3]!]
}

function matchAt(sticky: RegExp, text: string, index: number): RegExpExecArray | null {
  sticky.lastIndex = index
  return sticky.exec(text)
}

/** The agent's shell has the same home folder as this process. Of "$?" it is enough to know that it is a number. */
function valueOf(name: string): string {
  const home = process.env['HOME'] ?? ''
  if (name === 'HOME' && /^\/[\w./@+-]+$/.test(home)) return home
  return name === '?' ? '0' : ANY_TEXT
}
