/*
 * Judges a git command by lists of what is known to read, and refuses the rest. The options before
 * the subcommand come first, because they decide in which folder the later paths are looked up.
 * Then the subcommand has to pass, then its options, and what remains is recorded as files that
 * git may read. A commit needs the permission of its scope and has a walk of its own over its
 * arguments, since its message is no path.
 */
import { GIT_DENY } from '../denyTables.ts'
import { refuse } from '../verdict.ts'
import { beforeOptionEnd, hasShortOption, record, splitOption, type SimpleCommand } from './simpleCommand.ts'

const HARMLESS_PREFIXES = ['--no-pager', '--no-optional-locks', '--literal-pathspecs']
/**
 * Matched from end to end and only with a listed value: "color.ui=always" passes,
 * "core.pager=less" does not.
 */
const HARMLESS_SETTING = /^(?:color\.[\w.-]+|core\.quotepath)=(?:true|false|always|never|auto)$/i

const READING = [
  'status',
  'diff',
  'log',
  'show',
  'ls-files',
  'ls-tree',
  'rev-parse',
  'grep',
  'check-ignore',
  'describe',
  'shortlog',
  'blame',
]
const LISTING = ['--list', '-l', '-a', '-r', '--show-current', '--contains', '--merged', '--no-merged', '--no-contains']
const CONFIG_READING = ['--get', '--get-all', '--get-regexp', '--list', '-l']

const WRITES_OR_RUNS = /^--(?:output|ext-diff|textconv|exec|upload-pack|receive-pack)(?:=|$)/

export function inspectGit(command: SimpleCommand): void {
  const { scope, subcommand, args } = readPrefix(command)
  if (GIT_DENY.includes(subcommand)) refuse('Git history or remote mutation')
  inspectSubcommand(scope, subcommand, args)
  if (args.some((argument) => WRITES_OR_RUNS.test(argument))) refuse('Git output or execution override')
  if (subcommand === 'grep' && beforeOptionEnd(args).some(opensPager)) {
    refuse('Git grep pager can execute a shell command')
  }
  if (subcommand === 'commit') return
  // Outside a repository "diff" compares any two files, and some options name a file that git prints from: "--contents=f".
  for (const argument of args) {
    // Takes the value out of an option: "--contents=f" and "-Sf" both give "f". A switch such as
    // "-p" gives an empty text and "--stat" stays as it is, so neither is recorded. A revision
    // such as "HEAD" is recorded like a path, because the words alone do not tell them apart.
    const path = /^-(?:-[^=]*=|[A-Za-z])(.*)$/s.exec(argument)?.[1] ?? argument
    if (/^[^-]/.test(path)) record(scope, path, 'read')
  }
  if (subcommand === 'grep' && args.some((argument) => argument.startsWith('--no-i'))) record(scope, '.', 'read')
}

interface GitCall {
  /** In the directory that git was sent to. */
  readonly scope: SimpleCommand
  readonly subcommand: string
  readonly args: readonly string[]
}

function readPrefix(command: SimpleCommand): GitCall {
  const { args } = command
  let scope = command
  let index = 0
  for (; args[index]?.startsWith('-'); index += 1) {
    const option = args[index]!
    if (option === '-C') {
      index += 1
      const folder = args[index]
      if (!folder) return refuse('Missing git directory')
      // Each further "-C" starts from the one before, as in git: from /w, "-C a -C b" ends in
      // /w/a/b.
      scope = { ...scope, cwd: folder.startsWith('/') ? folder : `${scope.cwd}/${folder}` }
      record(scope, scope.cwd, 'cwd')
    } else if (option.startsWith('-c')) {
      if (option === '-c') index += 1
      const setting = option === '-c' ? (args[index] ?? '') : option.slice(2)
      if (!HARMLESS_SETTING.test(setting)) refuse('Unverified git configuration')
    } else if (!HARMLESS_PREFIXES.includes(option)) {
      refuse('Unverified git prefix')
    }
  }
  return { scope, subcommand: args[index] ?? '', args: args.slice(index + 1) }
}

function inspectSubcommand(scope: SimpleCommand, subcommand: string, args: readonly string[]): void {
  const first = args[0] ?? ''
  switch (subcommand) {
    case 'commit':
      if (!scope.allowGitCommit) refuse('Git commit requires approval')
      return inspectCommit(scope, args)
    case 'branch':
    case 'tag':
      // Without arguments this passes, as both then only list. Any bare word is refused, even the
      // pattern in "branch --list x", because elsewhere it would name a new branch or tag.
      if (!args.every((argument) => LISTING.includes(argument))) refuse('Branch or tag mutation')
      return
    case 'stash':
    case 'worktree':
      if (first !== 'list' && first !== 'show') refuse('Stash or worktree mutation')
      return
    case 'config':
      if (!CONFIG_READING.includes(first)) refuse('Git configuration mutation')
      return
    default:
      if (!READING.includes(subcommand)) refuse('Unverified git subcommand or alias')
  }
}

const COMMIT_FLAGS = [
  '-a',
  '--all',
  '-s',
  '--signoff',
  '-q',
  '--quiet',
  '-v',
  '--verbose',
  '--allow-empty',
  '--allow-empty-message',
  '--no-edit',
  '--dry-run',
  '--no-gpg-sign',
]

function inspectCommit(scope: SimpleCommand, args: readonly string[]): void {
  for (let index = 0; index < args.length; index += 1) {
    const argument = args[index]!
    if (argument === '--') {
      for (const path of args.slice(index + 1)) record(scope, path, 'read')
      return
    }
    if (['-m', '--message', '-F', '--file'].includes(argument)) {
      // Steps over the value, so that a message such as "--amend" is taken here neither for an
      // option nor for a path.
      index += 1
      if (args[index] === undefined) refuse('Missing git commit option value')
      if (argument === '-F' || argument === '--file') record(scope, args[index], 'read')
    } else if (argument.startsWith('--file=')) {
      record(scope, argument.slice('--file='.length), 'read')
    } else if (!argument.startsWith('-')) {
      record(scope, argument, 'read')
    } else if (!/^(?:--message=|-m)/.test(argument) && !COMMIT_FLAGS.includes(argument)) {
      refuse('Unverified git commit option requires approval')
    }
  }
}

/** Git takes any unambiguous beginning of a long option. */
function opensPager(argument: string): boolean {
  // "--op=less" gives "--op", a beginning of the pager option, and is refused; "--or" is none and
  // passes. The length keeps out a bare "--", with which every long option begins.
  const name = splitOption(argument)[0].replace(/^--no-/, '--')
  return hasShortOption(argument, 'O') || (name.length > 2 && '--open-files-in-pager'.startsWith(name))
}
