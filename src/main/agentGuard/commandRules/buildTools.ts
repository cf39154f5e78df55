import { refuse } from '../verdict.ts'
import { hasShortOption, reading, record, splitOption, type CommandRule, type SimpleCommand } from './simpleCommand.ts'

interface OutputOptions {
  readonly files: readonly string[]
  readonly directories: readonly string[]
}

const OUTPUT_OPTIONS: Readonly<Record<string, OutputOptions>> = {
  tsc: {
    files: ['--out', '--outfile', '--tsbuildinfofile', '--generatecpuprofile'],
    directories: ['--outdir', '--declarationdir', '--generatetrace', '--pprofdir'],
  },
  vitest: { files: ['--outputFile'], directories: ['--coverage.reportsDirectory'] },
  eslint: {
    files: ['-o', '--output-file', '--cache-file', '--cache-location', '--suppressions-location'],
    directories: [],
  },
  prettier: { files: ['--cache-location'], directories: [] },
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
    directories: ['-outputdir'],
  },
  cargo: { files: [], directories: ['--target-dir', '--artifact-dir', '--out-dir', '--build-dir'] },
  pytest: { files: ['--junitxml', '--junit-xml', '--log-file'], directories: ['--basetemp'] },
  terraform: { files: ['-out'], directories: [] },
  pulumi: { files: ['--save-plan'], directories: [] },
}

/** Options that run other programs or write where the command line doesn't say. */
const REFUSED_OPTIONS: Readonly<Record<string, RegExp>> = {
  cargo: /^(?:--config$|-Z)/,
  pytest: /^(?:-o|--(?:override-ini|cov-report|debug)$)/,
  go: /^-(?:args|-|exec|toolexec|vettool)$/,
}

const BUILD_COMMANDS: Readonly<Record<string, readonly string[]>> = {
  go: ['test', 'build', 'version', 'vet'],
  cargo: ['test', 'build', 'check', 'clippy', '--version'],
}

export const BUILD_RULES: readonly (readonly [name: string, rule: CommandRule])[] = [
  ['tsc', reading(inspectTypeScript)],
  ['vitest', reading(recordOutputs)],
  ['pytest', reading(recordOutputs)],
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
  if (!BUILD_COMMANDS[command.name]?.includes(command.args[0] ?? '')) refuse('Unverified execution or output option')
}

/** Notes the files and directories that a tool is told to write. */
export function recordOutputs(command: SimpleCommand): void {
  const { name: tool, args } = command
  const { files = [], directories = [] } = OUTPUT_OPTIONS[tool] ?? {}
  if (['go', 'cargo', 'terraform'].includes(tool) && args[0] === 'fmt') {
    refuse('Unverified build/test output or execution override')
  }
  for (let index = 0; index < args.length; index += 1) {
    const argument = args[index]!
    const [written, attached] = splitOption(argument)
    const option = canonicalOption(tool, written)
    if (REFUSED_OPTIONS[tool]?.test(option)) refuse('Unverified build/test output or execution override')
    const isDirectory = directories.includes(option)
    if (isDirectory || files.includes(option) || (tool === 'vitest' && option.startsWith('--outputFile.'))) {
      if (attached === undefined) index += 1
      recordOutput(command, attached ?? args[index], isDirectory)
    } else if ((tool === 'eslint' || tool === 'go') && /^-o./s.test(argument)) {
      if (/^-o[=-]/.test(argument)) refuse('Unverified output option')
      record(command, argument.slice(2))
    }
  }
}

/** Some tools know an option by more than one spelling. */
function canonicalOption(tool: string, written: string): string {
  switch (tool) {
    case 'go':
      return written.replace(/^--?(?:test\.)?(?=.)/, '-')
    case 'terraform':
      return written.replace(/^--(?=.)/, '-')
    case 'vitest':
      return written.replaceAll(/(?<=\w)-([a-z])/g, (_, letter: string) => letter.toUpperCase())
    default:
      return written
  }
}

function recordOutput(command: SimpleCommand, path: string | undefined, isDirectory: boolean): void {
  if (!path || /^[-@]/.test(path)) refuse('Missing or unverified output target')
  record(command, path, isDirectory ? 'write-directory' : 'write')
}

const QUESTIONS = ['--version', '-v', '--help', '-h', '--init']

/** The compiler writes beside every source file unless it is told otherwise. Its options ignore letter case and dashes. */
function inspectTypeScript(command: SimpleCommand): void {
  const { args } = command
  const { files, directories } = OUTPUT_OPTIONS['tsc']!
  let emits = true
  let bounded = false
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
    const isDirectory = directories.includes(option)
    if (!isDirectory && !files.includes(option)) continue
    if (attached === undefined) index += 1
    const path = attached ?? args[index]
    if (path === 'null') refuse('Unverified TypeScript output reset')
    recordOutput(command, path, isDirectory)
    bounded ||= ['--out', '--outdir', '--outfile'].includes(option)
  }
  const onlyAsks = args.length === 1 && QUESTIONS.includes(args[0]!.toLowerCase())
  if (emits && !bounded && !onlyAsks) refuse('TypeScript emission requires an explicit output target or --noEmit')
}
