import { resolve } from 'node:path'
import { hasCdPath } from '../../base/env.ts'
import { CLOUD, DB, HIDDEN, REMOTE, SYSTEM_DENY } from '../denyTables.ts'
import { refuse } from '../verdict.ts'
import { BUILD_RULES } from './buildTools.ts'
import { changesExecution } from './environment.ts'
import { FILE_RULES } from './fileTools.ts'
import { inspectGit } from './git.ts'
import { isOpen, requireHarmless } from './openWords.ts'
import { inspectPackageManager } from './packageManagers.ts'
import { REMOTE_RULES } from './remoteTools.ts'
import { hidesCommand, reading, type CommandRule, type CommandScope, type SimpleCommand } from './simpleCommand.ts'

const REFUSED_NAMES = new Set([...SYSTEM_DENY, ...HIDDEN, ...REMOTE, ...CLOUD])
const INTERPRETERS = /^(?:node|nodejs|python[\d.]*|ruby|perl|php|lua|deno|bun)$/

const requireVersionOnly = reading(({ args }) => {
  if (args.length !== 1 || !['--version', '-V'].includes(args[0]!)) {
    refuse('SQL execution, including INSERT, requires approval')
  }
})

const RULES: ReadonlyMap<string, CommandRule> = new Map([
  ...FILE_RULES,
  ...BUILD_RULES,
  ...REMOTE_RULES,
  ...DB.map((name) => [name, requireVersionOnly] as const),
  ...['npm', 'pnpm', 'yarn', 'npx'].map((name) => [name, inspectPackageManager] as const),
  // Their only argument is the question for the version.
  ...['node', 'python', 'python3', 'ruby', 'perl', 'php', 'deno', 'bun'].map(
    (name) => [name, () => undefined] as const,
  ),
  ['git', inspectGit],
])

/** Each reads all the words that are left. */
const NESTING_LIMIT = 2

/** Judges one simple command by the rule of its name, and gives the directory that the shell is in after it. */
export function inspect(words: readonly string[], scope: CommandScope): string {
  const [path = '', ...args] = unwrap(words)
  if (path.includes('/') && !/^(?:\/usr)?\/bin\/[^/]+$/.test(path)) refuse('Unverified executable path')
  const name = path.slice(path.lastIndexOf('/') + 1)
  if (REFUSED_NAMES.has(name)) refuse('System, remote or hidden execution')
  if (INTERPRETERS.test(name) && (args.length !== 1 || !['--version', '-v', '-V'].includes(args[0]!))) {
    refuse('Interpreter execution cannot be verified')
  }
  requireHarmless(name, args)
  const nesting = (scope.nesting ?? 0) + 1
  const inspectNested = (nested: readonly string[], cwd: string): void => {
    if (nesting > NESTING_LIMIT) refuse('Too many package executions in one command')
    inspect(nested, { ...scope, cwd, nesting })
  }
  const command = { ...scope, name, args, inspectNested }
  if (name === 'cd') {
    // Behind a prefix it can be a program, which moves only itself.
    if (words[0] !== 'cd' || nesting > 1) refuse('Unverifiable working directory')
    return changeDirectory(command)
  }
  const rule = RULES.get(name)
  if (!rule) return refuse('Unknown command cannot be verified')
  rule(command)
  return scope.cwd
}

function changeDirectory(command: SimpleCommand): string {
  const [folder, ...more] = command.args
  // Behind a sign stands a number in zsh: of a directory that the shell was in before, and 0 for the present one.
  if (folder === undefined || /^[-+]/.test(folder) || more.length > 0) return refuse('Unverifiable working directory')
  // Many shells look for a bare name in the folders of CDPATH first.
  const isBare = !/^(?:\/|\.\.?(?:\/|$))/.test(folder)
  if (hasCdPath() && isBare) refuse(`CDPATH is set, so write the folder as ./${folder}`)
  if (folder === '') refuse('Unverifiable working directory')
  command.targets.push({ path: folder, cwd: command.cwd, kind: 'cwd', ...(isBare ? { isBare } : {}) })
  return resolve(command.cwd, folder)
}

const ASSIGNMENT = /^[A-Za-z_][A-Za-z0-9_]*=/

/** The words from the command's name on. Only harmless prefixes may stand before it. */
function unwrap(words: readonly string[]): readonly string[] {
  let index = 0
  const skip = (...prefixes: readonly string[]): boolean => {
    const found = prefixes.includes(words[index] ?? '')
    if (found) index += 1
    return found
  }
  if (skip('env', '/usr/bin/env')) {
    skip('-i', '--ignore-environment')
    skip('--')
  }
  for (; ASSIGNMENT.test(words[index] ?? ''); index += 1) {
    const assignment = words[index]!
    if (changesExecution(assignment) || hidesCommand(assignment) || isOpen(assignment))
      refuse('Execution-changing environment prefix')
  }
  if (skip('command')) skip('--')
  if (!words[index] || words[index]!.startsWith('-')) refuse('Unverifiable command prefix')
  return words.slice(index)
}
