import { refuse } from './verdict.ts'

export interface ShellToken {
  /** A word as the program gets it, or the text of an operator. */
  readonly value: string
  readonly operator: boolean
  /** Has a "^" or "#" outside quotes: many a zsh is set to put file names in place of such a word. */
  readonly mayMatch?: true
}

export const DYNAMIC_SYNTAX = 'Dynamic shell syntax cannot be verified'

const COMMAND_LIMIT = 65_536

/** A redirection may follow a number, which has one digit: zsh takes a longer one for a word of the command. */
const SUPPORTED_OPERATOR = /^(?:;|\n\n?|&&|\|\|?|\d?(?:<|>|>>|[<>]&))$/

/**
 * Splits a command line of the literal part of the shell language: words, quotes, lists, pipes and redirections.
 * Whatever the shell would replace or run by itself is refused, for its outcome can't be read from the line.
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
      if (next === '\n') continue
      const kept = quote !== undefined && !'$`"\\'.includes(next)
      add(kept ? `\\${next}` : next)
      plain = false
    } else if (character === '$' || character === '`') {
      refuse('Shell expansion cannot be verified')
    } else if (quote === '"') {
      if (character === '"') quote = undefined
      else add(character)
    } else if (character === '"' || character === "'") {
      quote = character
      started = true
      plain = false
    } else if ('(){}!*?[]~'.includes(character) || isZshPattern(command.slice(index), started)) {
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
      mayMatch ||= character === '^' || character === '#'
    }
  }
  if (quote !== undefined) refuse('Unclosed shell quote')
  endWord()
  return tokens
}

/** zsh puts numbers in place of "<1-9>", also within a word, and the place of a command in place of "=name". */
function isZshPattern(rest: string, withinWord: boolean): boolean {
  return /^<\d*-\d*>/.test(rest) || (!withinWord && /^=[^\s;&|<>]/.test(rest))
}
