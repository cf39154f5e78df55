import { resolve } from 'node:path'
import { within, type AccessKind, type CommandTarget } from '../targets.ts'
import { refuse } from '../verdict.ts'
import {
  beforeOptionEnd,
  hasShortOption,
  reading,
  record,
  splitOption,
  type CommandRule,
  type SimpleCommand,
} from './simpleCommand.ts'

/** Options that lead a tool to files. Their value follows after "=" or as the next argument. */
interface FileOptions {
  readonly files?: readonly string[]
  readonly directories?: readonly string[]
  readonly caches?: readonly string[]
  /** These can stand alone; with a value they write that file. */
  readonly optionalFiles?: readonly string[]
  /** The tool works in the folder that these name, or beside the file: there it puts caches and results unasked. */
  readonly places?: readonly string[]
  /** Places that relative output paths start from. */
  readonly roots?: readonly string[]
}

const FILE_OPTIONS: Readonly<Record<string, FileOptions>> = {
  tsc: {
    files: ['--out', '--outfile', '--tsbuildinfofile', '--generatecpuprofile'],
    directories: ['--outdir', '--declarationdir', '--generatetrace', '--pprofdir'],
    places: ['--project', '--p'],
  },
  vitest: {
    files: ['--outputFile', '--outputJson', '--benchmark.outputFile', '--benchmark.outputJson'],
    directories: ['--coverage.reportsDirectory', '--attachmentsDir', '--experimental.fsModuleCachePath'],
    optionalFiles: ['--json'],
    places: ['--dir', '--config', '-c'],
    roots: ['--root', '-r'],
  },
  eslint: {
    files: ['-o', '--output-file', '--suppressions-location'],
    caches: ['--cache-file', '--cache-location'],
  },
  prettier: { caches: ['--cache-location'] },
  go: {
    files: [
      '-o',
      '-coverprofile',
      '-cpuprofile',
      '-memprofile',
      '-blockprofile',
      '-mutexprofile',
      '-trace',
      '-testlogfile',
    ],
    directories: ['-outputdir', '-gocoverdir', '-fuzzcachedir', '-pkgdir'],
    places: ['-modfile'],
    roots: ['-C'],
  },
  cargo: {
    files: ['--logfile'],
    directories: ['--target-dir', '--artifact-dir', '--out-dir', '--build-dir'],
    places: ['--manifest-path', '--lockfile-path'],
  },
  pytest: {
    files: [
      '--junitxml',
      '--junit-xml',
      '--log-file',
      '--html',
      '--report-log',
      '--json-report-file',
      '--benchmark-json',
    ],
    directories: ['--basetemp', '--alluredir', '--benchmark-storage'],
    optionalFiles: ['--benchmark-histogram', '--benchmark-cprofile-dump'],
    places: ['--rootdir', '-c', '--config-file'],
  },
  terraform: { files: ['-out', '-generate-config-out'] },
  pulumi: {
    files: ['--save-plan', '--import-file', '--event-log', '--tracing', '--profiling'],
    roots: ['--cwd', '-C'],
  },
  kubectl: { files: ['--profile-output'], directories: ['--cache-dir'] },
  helm: { directories: ['--repository-cache', '--content-cache'] },
}

/** Options that run other programs, or write or send something where the command line doesn't say. */
const REFUSED_OPTIONS: Readonly<Record<string, RegExp>> = {
  vitest: /^--(?:(?:.*\.)?execArgv|typecheck\.checker)$/,
  cargo: /^(?:--config$|-Z)/,
  pytest: /^(?:-o|--(?:override-ini|cov-report|debug|pastebin)$)/,
  go: /^-(?:args|-|exec|toolexec|vettool)$/,
  // A configuration can name a program that gives the credentials.
  kubectl: /^--(?:kubeconfig|kuberc)$/,
  helm: /^--kubeconfig$/,
}

const BUILD_COMMANDS: Readonly<Record<string, readonly string[]>> = {
  go: ['test', 'build', 'version', 'vet'],
  cargo: ['test', 'build', 'check', 'clippy', '--version'],
}

export const BUILD_RULES: readonly (readonly [name: string, rule: CommandRule])[] = [
  ['tsc', reading(inspectTypeScript)],
  ['vitest', reading(recordOutputs)],
  ['pytest', reading(inspectPytest)],
  ['eslint', reading(inspectFormatter)],
  ['prettier', reading(inspectFormatter)],
  ['go', reading(inspectBuild)],
  ['cargo', reading(inspectBuild)],
]

function inspectFormatter(command: SimpleCommand): void {
  recordOutputs(command)
  const fixes = (argument: string): boolean => {
    const option = splitOption(argument)[0].toLowerCase()
    return command.name === 'eslint' ? option === '--fix' : option === '--write' || hasShortOption(option, 'w')
  }
  if (command.args.some(fixes)) refuse('Unverified execution or output option')
}

function inspectBuild(command: SimpleCommand): void {
  recordOutputs(command)
  const [subcommand = '', ...args] = command.args
  if (!BUILD_COMMANDS[command.name]?.includes(subcommand)) refuse('Unverified execution or output option')
  if (subcommand === 'clippy') requireLintLevels(args)
}

/** After "--" clippy hands everything on to the compiler, which can write any file. */
function requireLintLevels(args: readonly string[]): void {
  const handedOn = args.slice(beforeOptionEnd(args).length + 1)
  const isLevel = (argument: string): boolean =>
    /^(?:-[AWDF]|--(?:allow|warn|deny|forbid)$|--no-deps$|[^-])/.test(argument)
  if (!handedOn.every(isLevel)) refuse(OVERRIDE)
}

const OVERRIDE = 'Unverified build/test output or execution override'

/** The arguments of pytest name tests, and it works in the folder that they have in common. */
function inspectPytest(command: SimpleCommand): void {
  recordOutputs(command)
  for (const argument of command.args) {
    const path = argument.replace(/::.*$/s, '')
    if (path !== '' && !path.startsWith('-')) record(command, path, 'cwd')
  }
}

/** Notes the files and directories that a tool is told to write. */
export function recordOutputs(command: SimpleCommand): void {
  const { name: tool, args } = command
  const {
    files = [],
    directories = [],
    caches = [],
    optionalFiles = [],
    places = [],
    roots = [],
  } = FILE_OPTIONS[tool] ?? {}
  if (['go', 'cargo', 'terraform'].includes(tool) && args[0] === 'fmt') refuse(OVERRIDE)
  const outputs: CommandTarget[] = []
  const noteOutput = (path: string | undefined, kind?: AccessKind): void =>
    recordOutput({ ...command, targets: outputs }, path, kind)
  let root = command.cwd
  for (let index = 0; index < args.length; index += 1) {
    const argument = args[index]!
    const [option, attached] = readOption(tool, argument)
    if (REFUSED_OPTIONS[tool]?.test(option)) refuse(OVERRIDE)
    const value = attached ?? args[index + 1]
    const isDirectory = directories.includes(option)
    if (isDirectory || files.includes(option) || (tool === 'vitest' && option.startsWith('--outputFile.'))) {
      noteOutput(value, isDirectory ? 'write-directory' : 'write')
    } else if (caches.includes(option)) {
      noteOutput(value, 'cache')
    } else if (optionalFiles.includes(option)) {
      if (value === undefined || value === 'true' || value.startsWith('-')) continue
      noteOutput(value)
    } else if (places.includes(option) || roots.includes(option)) {
      record(command, value, 'cwd')
      if (roots.includes(option)) root = resolve(command.cwd, value!)
    } else if (tool === 'go' && COMPILER_FLAGS.includes(option)) {
      requireHarmlessFlags(value ?? '')
    } else {
      if ((tool === 'eslint' || tool === 'go') && /^-o./s.test(argument)) {
        if (/^-o[=-]/.test(argument)) refuse('Unverified output option')
        noteOutput(argument.slice(2))
      }
      continue
    }
    if (attached === undefined) index += 1
  }
  command.targets.push(...outputs.map((target) => ({ ...target, cwd: root })))
}

const COMPILER_FLAGS = ['-ldflags', '-gcflags', '-asmflags', '-gccgoflags']
const HARMLESS_FLAG =
  /^-(?:[swvNlBeS]|m(?:=\d)?|X(?:=.*)?|(?:H|linkmode|buildid|trimpath|compressdwarf|checklinkname|extldflags)(?:=[\w./-]*)?)$/s
const FLAGS_WITH_VALUE = ['-X', '-H', '-linkmode', '-buildid', '-trimpath', '-extldflags']

/** What the go tool hands on to its compiler and linker, split as it does: those write any file and run any program. */
function requireHarmlessFlags(text: string): void {
  const flags = text.trim().replace(/^[^-][^=]*=/, '')
  const words = [...flags.matchAll(/'([^']*)'|"([^"]*)"|[^\s'"]\S*/g)].map(
    ([word, single, double]) => single ?? double ?? word,
  )
  for (let index = 0; index < words.length; index += 1) {
    const word = words[index]!
    if (!HARMLESS_FLAG.test(word)) refuse(OVERRIDE)
    if (!FLAGS_WITH_VALUE.includes(word)) continue
    index += 1
    // The linker that this one calls has output options too.
    if (word === '-extldflags' && words[index] !== '-static') refuse(OVERRIDE)
  }
}

/** An option as its table names it, and the value that is attached to it. */
function readOption(tool: string, argument: string): readonly [name: string, value: string | undefined] {
  const [written, attached] = splitOption(argument)
  switch (tool) {
    case 'go':
      return [written.replace(/^--?(?:test\.)?(?=.)/, '-'), attached]
    case 'terraform':
      return [written.replace(/^--(?=.)/, '-'), attached]
    case 'kubectl':
      return [written.replaceAll(/(?<=\w)_/g, '-'), attached]
    case 'vitest':
      return [written.replaceAll(/(?<=\w)-([a-z])/g, (_, letter: string) => letter.toUpperCase()), attached]
    case 'pytest':
      return lastShortOption(/^-[xvqslhV]*([co])=?(.*)$/s.exec(argument)) ?? [written, attached]
    case 'pulumi':
      return lastShortOption(/^-[a-zA-Z]*?(C)=?(.*)$/s.exec(argument)) ?? [written, attached]
    default:
      return [written, attached]
  }
}

/** The last of a row of short options may have its value behind it. */
function lastShortOption(
  match: RegExpExecArray | null,
): readonly [name: string, value: string | undefined] | undefined {
  return match ? [`-${match[1]}`, match[2] || undefined] : undefined
}

function recordOutput(command: SimpleCommand, path: string | undefined, kind: AccessKind = 'write'): void {
  if (!path || /^[-@]/.test(path)) refuse('Missing or unverified output target')
  record(command, path, kind)
}

const QUESTIONS = ['--version', '-v', '--help', '-h', '--init']

/** The compiler writes beside every source file unless it is told otherwise. Its options ignore letter case and dashes. */
function inspectTypeScript(command: SimpleCommand): void {
  const { args } = command
  const { files = [], directories = [], places = [] } = FILE_OPTIONS['tsc']!
  let emits = true
  let bounded = false
  let sourceRoot: string | undefined
  for (let index = 0; index < args.length; index += 1) {
    const [written, attached] = splitOption(args[index]!)
    const option = written.replace(/^--?/, '--').toLowerCase()
    if (written.startsWith('@') || ['--clean', '--build', '--b'].includes(option)) {
      refuse('Unverified TypeScript response file, project build or cleanup')
    }
    if (option === '--init') record(command, 'tsconfig.json')
    if (option === '--noemit') {
      const value = attached ?? args[index + 1]
      if (value === 'null') refuse('Unverified TypeScript noEmit reset')
      const isFlag = value === 'true' || value === 'false'
      if (attached !== undefined && !isFlag) refuse('Invalid noEmit option value')
      if (attached === undefined && isFlag) index += 1
      emits = value === 'false'
    }
    if (places.includes(option)) record(command, attached ?? args[index + 1], 'cwd')
    if (option === '--rootdir') sourceRoot = resolve(command.cwd, attached ?? args[index + 1] ?? '')
    const isDirectory = directories.includes(option)
    if (!isDirectory && !files.includes(option)) continue
    if (attached === undefined) index += 1
    const path = attached ?? args[index]
    if (path === 'null') refuse('Unverified TypeScript output reset')
    recordOutput(command, path, isDirectory ? 'write-directory' : 'write')
    bounded ||= ['--out', '--outdir', '--outfile'].includes(option)
  }
  // Below the output folder, a source lies where it lies seen from this root: one outside it is written outside.
  const isSource = (argument: string): boolean => /^[^-].*\.[cm]?[jt]sx?$/is.test(argument)
  if (
    emits &&
    sourceRoot !== undefined &&
    args.some((argument) => isSource(argument) && !within(sourceRoot, resolve(command.cwd, argument)))
  ) {
    refuse('TypeScript emission outside the output target')
  }
  const onlyAsks = args.length === 1 && QUESTIONS.includes(args[0]!.toLowerCase())
  if (emits && !bounded && !onlyAsks) refuse('TypeScript emission requires an explicit output target or --noEmit')
}
