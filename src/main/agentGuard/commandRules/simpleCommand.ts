import type { AccessKind, CommandTarget } from '../targets.ts'
import { refuse } from '../verdict.ts'

/** Where a simple command runs, and where what it touches is noted. */
export interface CommandScope {
  readonly cwd: string
  readonly allowGitCommit: boolean
  readonly targets: CommandTarget[]
  /** How many package managers run this command one inside the other. */
  readonly nesting?: number
}

export interface SimpleCommand extends CommandScope {
  /** Without its folder. */
  readonly name: string
  readonly args: readonly string[]
  /** Judges words of this command that are a command of their own. */
  readonly inspectNested: (words: readonly string[], cwd: string) => void
}

/** Notes what the command touches, or refuses it by failing. */
export type CommandRule = (command: SimpleCommand) => void

export function record({ targets, cwd }: CommandScope, path: string | undefined, kind: AccessKind = 'write'): void {
  if (path === undefined || path === '' || path === '-') return refuse('Unverifiable write target')
  targets.push({ path, cwd, kind })
}

/** Any argument may name a file that the command reads. */
export function readArguments({ args, targets, cwd }: SimpleCommand): void {
  for (const argument of args) {
    const path = /^--[^=]*=(.*)$/s.exec(argument)?.[1] ?? argument
    if (path !== '' && !path.startsWith('-') && !path.includes('://')) targets.push({ path, cwd, kind: 'read' })
  }
}

/** The rule of a command that reads its arguments, after a check of its own. */
export function reading(check: CommandRule): CommandRule {
  return (command) => {
    check(command)
    readArguments(command)
  }
}

export function refused(reason: string): CommandRule {
  return () => refuse(reason)
}

/** Whether an argument is a cluster of short options that holds the letter. */
export function hasShortOption(argument: string, letter: string): boolean {
  return /^-([^-]+)/.exec(argument)?.[1]?.includes(letter) ?? false
}

/**
 * Shells take some words for numbers or names and evaluate an index in them, quoted or not: 'a[$(command)]' runs the
 * command.
 */
export function hidesCommand(word: string): boolean {
  const index = word.indexOf('[')
  return index !== -1 && /[$`]/.test(word.slice(index))
}

/** The arguments up to the first "--", after which there are no options. */
export function beforeOptionEnd(args: readonly string[]): readonly string[] {
  const end = args.indexOf('--')
  return end === -1 ? args : args.slice(0, end)
}

/** "--name=value" in its two parts; the value is undefined without "=". */
export function splitOption(argument: string): readonly [name: string, value: string | undefined] {
  const equals = argument.indexOf('=')
  return equals === -1 ? [argument, undefined] : [argument.slice(0, equals), argument.slice(equals + 1)]
}
