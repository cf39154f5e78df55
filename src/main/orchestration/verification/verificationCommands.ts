import { asRecord } from '../../../shared/json.ts'
import { readPackage } from './markers.ts'
import { cargoChecks, dartChecks, dotnetChecks, goChecks, jvmChecks, mixChecks, swiftChecks } from './compiledChecks.ts'
import { lacksDependencies, nodeChecks } from './nodeChecks.ts'
import { pythonChecks } from './pythonChecks.ts'
import { rubyChecks } from './rubyChecks.ts'

/** One of the checks that run on a task's work. */
export interface VerifyCommandSpec {
  /** Shell text. */
  readonly command: string
  readonly source?: 'settings' | 'default' | 'plan'
  /** Why the command is not to run. */
  readonly reason?: string
}

/** In the order in which a project with several of them is checked. */
const ECOSYSTEMS = [
  cargoChecks,
  goChecks,
  pythonChecks,
  rubyChecks,
  swiftChecks,
  jvmChecks,
  dotnetChecks,
  mixChecks,
  dartChecks,
]

/** The checks that fit the project, judged by the files in the worktree's top folder. */
export function detectDefaultVerifyCommands(
  worktree: string,
  changedFiles: readonly string[],
): readonly VerifyCommandSpec[] {
  const reason = lacksDependencies(worktree) ? { reason: 'dependencies not installed' } : {}
  return [
    ...nodeChecks(worktree).map((command) => ({ command, ...reason })),
    ...ECOSYSTEMS.flatMap((checks) => checks(worktree, changedFiles)).map((command) => ({ command })),
  ]
}

/** Whether a later check can need what this one writes. Of our own, only a script of the project's can write more than it needs. */
export function preparesOthers(worktree: string, { command, source }: VerifyCommandSpec): boolean {
  if (source !== 'default') return true
  const { script } = commandKey(command, packageScripts(worktree))
  return script !== undefined && !packageScripts(worktree).get(script)?.includes('--noEmit')
}

interface DroppedCommand {
  readonly command: string
  /** The command that checks the same, or more. */
  readonly coveredBy: string
}

/** Leaves out commands that repeat an earlier one, or run a part of a package script that runs in full anyway. */
export function dedupeVerifyCommands(
  worktree: string,
  specs: readonly VerifyCommandSpec[],
): { readonly commands: readonly VerifyCommandSpec[]; readonly dropped: readonly DroppedCommand[] } {
  const scripts = packageScripts(worktree)
  const keyed = specs.map((spec) => ({ spec, ...commandKey(spec.command, scripts) }))
  const commands: VerifyCommandSpec[] = []
  const dropped: DroppedCommand[] = []
  for (const [index, { spec, key, script, args }] of keyed.entries()) {
    const narrows = script !== undefined && args.length > 0 && onlyNarrows(args)
    const fullRun = narrows ? keyed.find((other) => other.key === `script:${script}`) : undefined
    const covering = fullRun ?? keyed.slice(0, index).find((other) => other.key === key)
    if (covering) dropped.push({ command: spec.command, coveredBy: covering.spec.command })
    else commands.push(spec)
  }
  return { commands, dropped }
}

interface CommandKey {
  /** The same for two commands that do the same. */
  readonly key: string
  /** The package script that the command runs, whichever way it is written. */
  readonly script?: string
  /** What the script gets besides. */
  readonly args: readonly string[]
}

const SHELL_SYNTAX = /[&|;<>`$()\n]/
const SCRIPT_CALL_RE = /^(pnpm|npm|yarn|bun)(?: (?:-s|--silent))*( run)?(?: (?:-s|--silent))* (\S+)(.*)$/
const RUNNER_RE = /^(?:pnpm exec|pnpm|yarn|bunx|bun x|npx|npm exec --no --) /

function commandKey(command: string, scripts: ReadonlyMap<string, string>): CommandKey {
  const text = normalize(command)
  const compound = SHELL_SYNTAX.test(command.trim())
  const call = compound ? undefined : scriptCall(text)
  if (call && scripts.has(call.script)) return scriptKey(call.script, call.rest)

  const direct = text.replace(RUNNER_RE, '')
  const bodies = [...scripts].filter(([, body]) => body !== '').toSorted(([, a], [, b]) => b.length - a.length)
  for (const [script, body] of bodies) {
    if (direct === body || text === body) return scriptKey(script, '')
    if (compound) continue
    const extended = [direct, text].find((form) => form.startsWith(`${body} `))
    if (extended !== undefined) return scriptKey(script, extended.slice(body.length))
  }
  return { key: text, args: [] }
}

function scriptCall(text: string): { readonly script: string; readonly rest: string } | undefined {
  const [, manager, run, word = '', rest = ''] = SCRIPT_CALL_RE.exec(text) ?? []
  if (manager === undefined) return undefined
  const script = manager === 'npm' && run === undefined && word === 't' ? 'test' : word
  return run !== undefined || runsBareScript(manager, script) ? { script, rest } : undefined
}

/** Whether a package manager takes the word itself for a script. `bun test` is a test runner of its own. */
function runsBareScript(manager: string, word: string): boolean {
  if (manager === 'npm') return ['test', 'start', 'stop', 'restart'].includes(word)
  return manager !== 'bun' || word !== 'test'
}

function scriptKey(script: string, rest: string): CommandKey {
  const words = rest.split(' ').filter((word) => word !== '')
  const args = words[0] === '--' ? words.slice(1) : words
  return { key: [`script:${script}`, ...args].join(' '), script, args }
}

const TEST_FILTER_FLAGS = ['-t', '--testNamePattern', '-k']

/** Whether the arguments only choose among the tests, so that a run without them covers this one. */
function onlyNarrows(args: readonly string[]): boolean {
  for (let index = 0; index < args.length; index += 1) {
    const word = args[index]!
    if (TEST_FILTER_FLAGS.includes(word)) {
      index += 1
      if (index === args.length) return false
    } else if (word.startsWith('-') && !word.startsWith('--testNamePattern=')) return false
  }
  return true
}

function packageScripts(worktree: string): ReadonlyMap<string, string> {
  const scripts = Object.entries(asRecord(readPackage(worktree)?.['scripts']))
  return new Map(scripts.flatMap(([name, body]) => (typeof body === 'string' ? [[name, normalize(body)]] : [])))
}

function normalize(text: string): string {
  return text.trim().replaceAll(/\s+/g, ' ')
}
