import type { AccessKind, CommandTarget } from '../targets.ts'
import { refuse } from '../verdict.ts'
import {
  hasShortOption,
  hidesCommand,
  readArguments,
  reading,
  record,
  refused,
  splitOption,
  type CommandRule,
  type SimpleCommand,
} from './simpleCommand.ts'

const READERS = ['cat', 'head', 'tail', 'wc', 'ls', 'pwd', 'echo', 'true', 'false', 'cut', 'stat', 'du', 'df', 'which']
const REMOVERS = ['rm', 'rmdir', 'unlink', 'shred', 'trash']
const WRITERS = ['truncate', 'chmod', 'chown', 'chgrp', 'touch', 'tee']

const FIND_ACTIONS = new Set([
  '-delete',
  '-exec',
  '-execdir',
  '-ok',
  '-okdir',
  '-fprint',
  '-fprint0',
  '-fprintf',
  '-fls',
])

const HARMLESS_FILE_OPTION = new Set([
  '-b',
  '--brief',
  '-i',
  '--mime',
  '--mime-type',
  '--mime-encoding',
  '-L',
  '--dereference',
  '--',
])

const RECURSION = /^-[^-]*[rRd]|^--(?:r|de|di)/

/** The everyday programs that look at files or change them. */
export const FILE_RULES: readonly (readonly [name: string, rule: CommandRule])[] = [
  ...READERS.map((name) => [name, readArguments] as const),
  ...REMOVERS.map((name) => [name, reading((command) => inspectMutation(command, 'delete'))] as const),
  ...WRITERS.map((name) => [name, reading((command) => inspectMutation(command, 'write'))] as const),
  ['mkdir', reading((command) => inspectMutation(command, 'make-directory'))],
  ...['cp', 'mv', 'ln', 'install', 'patch', 'apply_patch'].map(
    (name) => [name, refused('Use guarded Write/Edit for file mutations')] as const,
  ),
  ...['sed', 'awk', 'gawk', 'make', 'just', 'task'].map(
    (name) => [name, refused('Script execution or output cannot be verified')] as const,
  ),
  [
    'grep',
    searching(reading(inspectGrep), {
      folders: RECURSION,
      // "S" is the letter for it on macOS.
      links: /^-[^-]*[RS]|^--de/,
      plain: /^-[cEFhHiIlLnoPqrRsSvwxz]+$|^--(?:include|exclude|exclude-dir|color)=/,
    }),
  ],
  ['printf', reading(inspectPrintf)],
  ['test', reading(inspectTest)],
  [
    'find',
    reading(({ args }) => {
      if (args.some((argument) => FIND_ACTIONS.has(argument))) refuse('Find mutation or hidden execution')
    }),
  ],
  ['uniq', reading(inspectUniq)],
  [
    'date',
    reading(({ args }) => {
      if (!args.every((argument) => /^(?:-u|--utc|--iso-8601|--rfc-3339=seconds|\+.*)$/s.test(argument))) {
        refuse('System clock mutation or unverified date option')
      }
    }),
  ],
  [
    'file',
    reading(({ args }) => {
      if (args.some((argument) => argument.startsWith('-') && !HARMLESS_FILE_OPTION.has(argument))) {
        refuse('Unverified magic compilation or file option')
      }
    }),
  ],
  [
    'rg',
    searching(reading(inspectSearch), {
      folders: /^/,
      links: /^-[^-]*L|^--follow$/,
      plain: /^-[cFHiIlLnNopPqsSuUvwx]+$|^--(?:glob|type|color)=/,
    }),
  ],
  [
    'diff',
    searching(reading(refuseOption((argument) => argument.startsWith('--output'))), {
      folders: /^/,
      links: /^/,
    }),
  ],
  ['sort', reading(refuseOption(isSortOutput))],
]

interface SearchOptions {
  /** With such an option, folders are searched. */
  readonly folders: RegExp
  /** With such an option, also where links in them lead. */
  readonly links: RegExp
  /**
   * For commands that take what to search for before the paths: the options without a further argument. With others nobody
   * knows which of the words are paths.
   */
  readonly plain?: RegExp
}

function searching(rule: CommandRule, { folders, links, plain }: SearchOptions): CommandRule {
  return (command) => {
    rule(command)
    const { args, targets } = command
    const has = (option: RegExp): boolean => args.some((argument) => option.test(argument))
    if (!has(folders)) return
    const search = has(links) ? ('links' as const) : ('folders' as const)
    const options = args.filter((argument) => argument.startsWith('-'))
    const [, ...paths] = args.filter((argument) => !argument.startsWith('-'))
    const areNamed = plain !== undefined && paths.length > 0 && options.every((option) => plain.test(option))
    const isSearched = ({ path }: CommandTarget): boolean => !areNamed || paths.includes(path)
    targets.push(...targets.splice(0).map((target) => (isSearched(target) ? { ...target, search } : target)))
  }
}

function inspectGrep(command: SimpleCommand): void {
  if (command.args.some((argument) => RECURSION.test(argument))) record(command, '.', 'read')
}

function refuseOption(isRefused: (argument: string) => boolean): CommandRule {
  return ({ args }) => {
    if (args.some(isRefused)) refuse('Unverified execution or output option')
  }
}

/** Without a path it searches the working directory. Which of its words are paths depends on its options. */
function inspectSearch(command: SimpleCommand): void {
  refuseOption((argument) => /^--(?:pre|hostname-bin)(?:=|$)/.test(argument))(command)
  record(command, '.', 'read')
}

/** The last reads the files that a list names. */
const SORT_OUTPUTS = ['--output', '--compress-program', '--temporary-directory', '--files0-from']

/** Long options may be shortened: "--out=f" writes too. */
function isSortOutput(argument: string): boolean {
  const [name] = splitOption(argument)
  const isLong = name.length > 2 && SORT_OUTPUTS.some((option) => option.startsWith(name))
  return isLong || hasShortOption(argument, 'o') || hasShortOption(argument, 'T')
}

const CONVERSION = /%(?:%|[-+ #0]*(?:\d{1,9}|\*)?(?:\.(?:\d{1,9}|\*))?[sbcdiouxXfeEgGaAq])/g
const NUMBER = /^(?:[-+]?(?:\d+\.?\d*|\.\d+|0x[\da-f]+)(?:e[-+]?\d+)?|['"].)?$/isu

/** Some shells can set a variable with printf, also one that decides what is run next. */
function inspectPrintf({ args }: SimpleCommand): void {
  const start = args[0] === '--' ? 1 : 0
  const format = args[start]
  if (format === undefined || (format.startsWith('-') && start === 0)) {
    return refuse('Unverified printf option or shell variable assignment')
  }
  if (args.some(hidesCommand)) refuse('Shell expansion cannot be verified')
  if (format.replaceAll(CONVERSION, '').includes('%')) refuse('Unverified or state-changing printf conversion')
  // zsh calculates where a number is wanted, and "PATH=0" is a calculation. The format starts anew for further values.
  const wantsNumber = (format.match(CONVERSION) ?? []).flatMap((conversion) =>
    conversion === '%%' ? [] : [...conversion.matchAll(/\*|.$/g)].map(([taker]) => !'sbcq'.includes(taker)),
  )
  const isCalculation = (value: string, index: number): boolean =>
    wantsNumber[index % wantsNumber.length] === true && !NUMBER.test(value)
  if (args.slice(start + 1).some(isCalculation)) refuse('Unverified or state-changing printf conversion')
}

function inspectTest({ args }: SimpleCommand): void {
  if (args.some(hidesCommand)) refuse('Shell expansion cannot be verified')
  // Here zsh calculates too.
  if (args.some((argument, index) => args[index - 1] === '-t' && argument.includes('=') && argument !== '=')) {
    refuse('Shell variable assignment')
  }
}

const SIZE = /^[+-]?\d+[A-Za-z]*$/
const MUTATION_FLAGS = /^(?:-[rfRvpuzac]+|--(?:recursive|force|verbose|dir|parents|append))$/
/** For chmod these are no options but the mode, as in "chmod -r file". */
const MODE_LETTERS = /^-[^-]*[rua]/
const SIZE_OPTIONS: Readonly<Record<string, readonly string[]>> = {
  truncate: ['-s', '--size'],
  shred: ['-n', '--iterations', '-s', '--size'],
}

function inspectMutation(command: SimpleCommand, kind: AccessKind): void {
  const { name, args } = command
  const paths: string[] = []
  for (let index = 0; index < args.length; index += 1) {
    const argument = args[index]!
    if (argument === '--') {
      paths.push(...args.slice(index + 1))
      break
    }
    if (SIZE_OPTIONS[name]?.includes(argument)) {
      index += 1
      if (!SIZE.test(args[index] ?? '')) refuse('Invalid destructive option value')
    } else if (!argument.startsWith('-')) {
      paths.push(argument)
    } else if (
      (name === 'chmod' && MODE_LETTERS.test(argument)) ||
      (!MUTATION_FLAGS.test(argument) && !(name === 'truncate' && isAttachedSize(argument)))
    ) {
      refuse('Unverified file mutation option')
    }
  }
  // The first is the mode, the owner or the group.
  if (['chmod', 'chown', 'chgrp'].includes(name)) paths.shift()
  if (paths.length === 0) refuse('Missing deletion target')
  for (const path of paths) record(command, path, kind)
}

function isAttachedSize(argument: string): boolean {
  const [name, value = ''] = splitOption(argument)
  return name === '--size' && SIZE.test(value)
}

/** A second file is where uniq writes. */
function inspectUniq(command: SimpleCommand): void {
  const isOption = (argument: string): boolean => argument.startsWith('-') && argument !== '-'
  if (!command.args.filter(isOption).every((option) => /^-[cdui]+$/.test(option))) refuse('Unverified uniq option')
  const files = command.args.filter((argument) => !isOption(argument))
  if (files.length > 2) refuse('Unverified uniq arguments')
  if (files[1] !== undefined && files[1] !== '-') record(command, files[1])
}
