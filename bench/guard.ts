/*
 * Measures what the guard hook adds to one tool call, beside the start of an empty Node process.
 * rows builds the hook program and prepares it twice, once without uncovered places and once with
 * 2,000 of them; median then runs each command again and again with a tool event as its input.
 * Only calls that are let through count. Both guards are cleaned up at the end, even if a call
 * throws.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { prepareGuard } from '../src/main/agentGuard/prepare.ts'
import { hookCommand, runHookCommand } from '../tests/support/guardHook.ts'
import { buildProgram } from '../tests/support/program.ts'
import { makeEmptyRepo, makeHome } from '../tests/support/repos.ts'
import type { BenchRow } from './run.ts'

const CALLS = 20

/** What an agent waits for before each of its tool calls. */
export async function rows(): Promise<readonly BenchRow[]> {
  const home = makeHome()
  const repo = join(home, 'repo')
  makeEmptyRepo(repo).commit('First', { 'src/a': 'a' })
  const empty = join(home, 'empty.js')
  writeFileSync(empty, '')
  // Paths in the context only; no such folders are made here.
  const uncoveredPaths = Array.from({ length: 2000 }, (_, index) => join(repo, `node_modules/package-${index}/lib`))
  const context = { roots: [repo], repos: [repo], forbiddenRoots: [], allowGitCommit: true, looseSnapshot: false }
  const runtime = {
    provider: 'claude',
    cliVersion: '1.0.0',
    profile: 'worker',
    script: buildProgram('src/main/agentGuard/hook.ts', join(home, 'program')),
  } as const
  const guard = prepareGuard({ ...runtime, context: { ...context, uncoveredPaths: [] } })
  // Differs from the guard above in its uncovered places alone.
  const crowded = prepareGuard({ ...runtime, context: { ...context, uncoveredPaths } })
  // The events differ in their command only, so the cases can be compared.
  const event = (command: string): string =>
    JSON.stringify({ hook_event_name: 'PreToolUse', cwd: repo, tool_name: 'Bash', tool_input: { command } })
  try {
    // The command is described to the hook and not run here: the repository holds src/a, but none
    // of src/0 to src/39.
    const reads = `cat ${Array.from({ length: 40 }, (_, index) => `src/${index}`).join(' ')}`
    const calls = [
      ['An empty Node process', `'${process.execPath}' '${empty}'`, ''],
      ['Guard hook, a command that reads', hookCommand(guard), event('ls src')],
      ['Guard hook, a command that writes a file', hookCommand(guard), event('touch src/a')],
      ['Guard hook, 40 files beside 2,000 places without coverage', hookCommand(crowded), event(reads)],
    ] as const
    const found: BenchRow[] = []
    // One after another, so that the calls do not compete for the processor.
    for (const [name, command, input] of calls) found.push({ name, value: await median(command, input), unit: 'ms' })
    return found
  } finally {
    guard.cleanup()
    crowded.cleanup()
  }
}

async function median(command: string, input: string): Promise<number> {
  const times: number[] = []
  for (let call = 0; call < CALLS; call += 1) {
    const start = performance.now()
    const { code, output } = await runHookCommand(command, input)
    // Passing means exit code 0 and no output. Anything else stops the measurement, since the time
    // of a refusal would say nothing about a call that passes.
    if (code !== 0 || output !== '') throw new Error(`The call was not let through: ${output}`)
    times.push(performance.now() - start)
  }
  // Index 10 of 20 sorted times, the upper of the two in the middle. CALLS has to stay even, or
  // the index would be a fraction.
  return times.sort((a, b) => a - b)[CALLS / 2]!
}
