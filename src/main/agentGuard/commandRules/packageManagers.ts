/*
 * Judges what a package manager is told to do: install from what the project lists, run one of its
 * scripts, or start a package's program. A single cursor moves over the arguments, and on the way
 * the options leave behind which folder or packages the command works on. That state has to be
 * complete before it is used, so options are read before a program is judged and before workspaces
 * are recorded. A program goes back to the general inspection as a command of its own, while a
 * script is judged by its name alone.
 */
import { resolve } from 'node:path'
import { refuse } from '../verdict.ts'
import {
  beforeOptionEnd,
  hasShortOption,
  readArguments,
  record,
  splitOption,
  type SimpleCommand,
} from './simpleCommand.ts'

/**
 * An option in none of these lists is refused. A value option without an entry in enumValues
 * counts as one that selects other packages.
 */
interface ManagerOptions {
  /** Options without a value that leave alone what the command works on. */
  readonly safeFlags: readonly string[]
  /** Options without a value that send the command to other packages or change what it does there. */
  readonly retargetingFlags: readonly string[]
  /** Their value is the directory that the manager works in. */
  readonly dirOptions: readonly string[]
  readonly valueOptions: readonly string[]
  /** The values that some options allow. */
  readonly enumValues: Readonly<Record<string, readonly string[]>>
}

const QUIET = ['-s', '--silent', '-q', '--quiet']
const OFFLINE = ['--offline', '--prefer-offline', '--ignore-scripts']

const NPM: ManagerOptions = {
  safeFlags: [...QUIET, ...OFFLINE],
  retargetingFlags: ['--if-present', '--workspaces', '--include-workspace-root'],
  dirOptions: ['-C', '--prefix'],
  valueOptions: ['--loglevel', '-w', '--workspace'],
  enumValues: { '--loglevel': ['silent', 'error', 'warn', 'notice', 'http', 'info', 'verbose', 'silly'] },
}

/**
 * The same letter can differ between managers: "-w" takes a value in npm but none in pnpm. Read by
 * npm's list, "pnpm -w test" would lose "test" as the value.
 */
const PM_OPTIONS: Readonly<Record<string, ManagerOptions>> = {
  npm: NPM,
  npx: NPM,
  pnpm: {
    safeFlags: [...QUIET, '--frozen-lockfile', ...OFFLINE],
    retargetingFlags: [
      '--if-present',
      '-r',
      '--recursive',
      '-w',
      '--workspace-root',
      '--include-workspace-root',
      '--stream',
      '--parallel',
      '--aggregate-output',
      '--no-bail',
      '--sequential',
    ],
    dirOptions: ['-C', '--dir', '--prefix'],
    valueOptions: ['--reporter', '--loglevel', '--filter', '-F'],
    enumValues: {
      '--reporter': ['default', 'append-only', 'ndjson', 'silent'],
      '--loglevel': ['debug', 'info', 'warn', 'error', 'silent', 'notice', 'http', 'timing', 'verbose', 'silly'],
    },
  },
  yarn: {
    safeFlags: ['-s', '--silent', '--frozen-lockfile', ...OFFLINE],
    retargetingFlags: [],
    dirOptions: ['--cwd'],
    valueOptions: [],
    enumValues: {},
  },
}

const PUBLISHES_OR_REMOVES = /^(?:publish|unpublish|deploy|release|remove|uninstall)$/i
const CHANGES_SYSTEM = /^--(?:global|location)(?:=|$)/i
/**
 * Found anywhere in the name, so "db:migrate" is refused, and "membership" as well because of its
 * ending.
 */
const RISKY_SCRIPT = /deploy|publish|release|upload|submit|push|destroy|migrat|seed|rollback|ship/i
const SCRIPT_NAME = /^[A-Za-z0-9][\w:.@/+-]*$/

/** The scripts that a manager runs without "run". */
const NPM_SCRIPTS = ['test', 't', 'start', 'stop', 'restart']
const OTHER_SCRIPTS = ['test', 't', 'build', 'lint', 'typecheck', 'check', 'dev', 'start', 'stop', 'restart']

export function inspectPackageManager(command: SimpleCommand): void {
  const { name, args } = command
  const changesSystem = (argument: string): boolean => hasShortOption(argument, 'g') || CHANGES_SYSTEM.test(argument)
  if (args.some((argument) => PUBLISHES_OR_REMOVES.test(argument)) || beforeOptionEnd(args).some(changesSystem)) {
    refuse('Package publication or global/system mutation')
  }
  const options = new OptionReader(command)
  if (name === 'npx') return inspectExec(command, options, { npmStyle: true, directoryAllowed: false })
  // A lone version question skips the option reader, which knows neither of these options and
  // would refuse them.
  if (args.length !== 1 || !['--version', '-v'].includes(args[0]!)) {
    options.skip()
    const word = options.peek()
    if (word === 'exec' || (word === 'dlx' && name !== 'npm')) {
      options.index += 1
      const directoryAllowed = name === 'pnpm' && word === 'exec'
      return inspectExec(command, options, { npmStyle: name === 'npm', directoryAllowed })
    }
    inspectScript(name, options)
    // Has to come after the script, because npm also takes options behind its name: in "npm test
    // -w a --prefix b" the folder is known only at the end. The exec branch needs no such step, as
    // a workspace option makes inspectExec refuse.
    options.recordWorkspaces()
  }
  readArguments(command)
}

function inspectScript(manager: string, options: OptionReader): void {
  const explicit = ['run', 'run-script'].includes(options.peek() ?? '')
  if (explicit) {
    options.index += 1
    options.skip()
  }
  const script = options.peek()
  // Lists the scripts, or installs what the lock file says.
  if (script === undefined && (explicit || manager === 'yarn')) return

  const installs = manager === 'yarn' ? ['install'] : ['install', 'i', 'ci']
  // After "run" the same word is the name of a script. Otherwise only options may follow: "npm
  // install" passes, "npm install left-pad" would add a package.
  if (!explicit && script !== undefined && installs.includes(script)) {
    options.index += 1
    options.skip()
    if (options.peek() !== undefined) refuse('Package installation cannot accept positional arguments')
    return
  }

  const shorthand = manager === 'npm' ? NPM_SCRIPTS : OTHER_SCRIPTS
  // With "run", npm and pnpm may start any script whose name passes the checks below. Yarn also
  // looks for a program of that name, so "yarn run foo" is refused while "yarn run build" is in
  // the list.
  const known = (explicit && manager !== 'yarn') || shorthand.includes(script ?? '')
  if (script === undefined || !SCRIPT_NAME.test(script) || !known) return refuse('Unverified package script')
  if (RISKY_SCRIPT.test(script)) refuse('Package script may deploy, publish or mutate remote state')
  options.index += 1
  // pnpm hands on everything after a script's name to the script.
  if (manager !== 'pnpm' || (!explicit && script === 'restart')) options.readRest()
}

interface ExecForm {
  /** npm reads options of its own up to "--", also after the command's name. */
  readonly npmStyle: boolean
  readonly directoryAllowed: boolean
}

/** A package's program, run by the manager: judged like a command of its own. */
function inspectExec(command: SimpleCommand, options: OptionReader, { npmStyle, directoryAllowed }: ExecForm): void {
  if (npmStyle) options.skip('--no')
  const moved = options.directory !== undefined
  if (options.retargeted || (moved && !directoryAllowed)) refuse('Unverified package execution directory')
  const ended = options.peek() === '--'
  const words = command.args.slice(options.index + (ended ? 1 : 0))
  // Without "--" npm could take the option for itself, so "npx eslint --fix" is refused and "npx
  // -- eslint --fix" goes on as "eslint --fix". For the other managers, an option before the
  // program's name is refused by the nested inspection.
  if (npmStyle && !ended && words.some((word) => word.startsWith('-'))) refuse('Unverified package execution option')
  command.inspectNested(words, options.directory ?? command.cwd)
}

/** Goes through a manager's arguments and keeps what its options have said so far. */
class OptionReader {
  /**
   * The place of the next unread argument. The functions above move it too, past the words that
   * they have understood.
   */
  index = 0
  /** Set by an option; otherwise the manager works where it was started. */
  directory: string | undefined
  retargeted = false
  private readonly workspaces: string[] = []
  private readonly command: SimpleCommand
  private readonly known: ManagerOptions

  constructor(command: SimpleCommand) {
    this.command = command
    this.known = PM_OPTIONS[command.name]!
  }

  peek(): string | undefined {
    return this.command.args[this.index]
  }

  /** Reads options up to the next other argument. */
  skip(extraFlag?: string): void {
    // Ends because readOption moves on by at least one word or refuses. A "--" is left in place
    // for the caller to see.
    for (let next = this.peek(); next?.startsWith('-') && next !== '--'; next = this.peek()) this.readOption(extraFlag)
  }

  /** Reads the options among all further arguments, up to "--". */
  readRest(): void {
    for (let next = this.peek(); next !== undefined && next !== '--'; next = this.peek()) {
      if (next.startsWith('-')) this.readOption()
      else this.index += 1
    }
  }

  recordWorkspaces(): void {
    const { cwd } = this.command
    for (const workspace of this.workspaces) {
      record(this.command, workspace, 'cwd')
      // The value may be a path from either folder, so both are recorded: started in /w, "npm
      // --prefix a -w b test" gives b in /w and in /w/a.
      if (this.directory !== undefined && this.directory !== cwd) {
        record({ ...this.command, cwd: this.directory }, workspace, 'cwd')
      }
    }
  }

  private readOption(extraFlag?: string): void {
    const { args, cwd } = this.command
    const { safeFlags, retargetingFlags, dirOptions, valueOptions, enumValues } = this.known
    const [name, attached] = splitOption(args[this.index]!)
    this.index += 1
    if (attached === undefined && (safeFlags.includes(name) || name === extraFlag)) return
    if (attached === undefined && retargetingFlags.includes(name)) {
      this.retargeted = true
      return
    }
    const isDirectory = dirOptions.includes(name)
    if ((!isDirectory && !valueOptions.includes(name)) || (attached !== undefined && !name.startsWith('--'))) {
      refuse('Unverified package manager option')
    }
    // A separate value takes a second step: in "--dir app build" the cursor goes from 0 over 1 to
    // 2, where "build" is next.
    const value = attached ?? args[this.index]
    if (attached === undefined) this.index += 1
    if (!value || value.startsWith('-')) return refuse('Missing package manager option value')
    const allowed = enumValues[name]
    if (allowed && !allowed.includes(value)) refuse('Unverified package manager option value')
    if (isDirectory) {
      record(this.command, value, 'cwd')
      // Counted from the starting folder each time, so the last one wins: from /w, "-C a -C b"
      // gives /w/b. Both are recorded.
      this.directory = resolve(cwd, value)
    } else if (!allowed) {
      // Options with a fixed set of values leave the selection alone; these choose packages. So
      // "pnpm --filter a test" can pass, but "pnpm --filter a exec eslint" is refused.
      this.retargeted = true
      if (name === '-w' || name === '--workspace') this.workspaces.push(value)
    }
  }
}
