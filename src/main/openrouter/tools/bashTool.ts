/*
 * Offers the model a Bash tool that checks its input, then takes one of two ways: a guarded run
 * goes through the sandbox, another starts `/bin/sh` directly. Both share the same bounds and end
 * in the same kind of outcome.
 */
import { agentProjectEnv } from '../../toolchain/projectTools.ts'
import { runSandboxedBash, spawnShellBounded } from '../shell.ts'
import { MAX_TOOL_OUTPUT_BYTES } from '../toolOutcome.ts'
import { failure } from './outcomes.ts'
import { type BuiltinTool, defineTool, filled } from './workspace.ts'

const DEFAULT_BASH_TIMEOUT = 60
const MAX_BASH_TIMEOUT = 300

export const BASH_TOOL: BuiltinTool = {
  definition: defineTool(
    'Bash',
    'Runs a shell command in the workspace.',
    {
      command: { type: 'string', description: 'The command' },
      timeout: { type: 'integer', description: 'Time limit in seconds (default 60, max 300)' },
      description: { type: 'string', description: 'What the command does, in a few words' },
    },
    ['command'],
  ),
  async run({ cwd, guard, runMark, proxyPort }, { command: given, timeout, run_in_background: inBackground }, signal) {
    const command = filled(given)
    if (command === undefined) return failure('Bash requires a non-empty command string.')
    // The definition doesn't offer this flag, but a model may send it. It is told so instead of
    // waiting for a command it believes to be in the background.
    if (inBackground === true) return failure('Background Bash commands are not supported.')
    const shell = { cwd, timeoutSec: seconds(timeout), signal, runMark, outputLimit: MAX_TOOL_OUTPUT_BYTES }
    // A guarded command must not fall through to the plain shell below when the port is missing.
    if (guard && !proxyPort) return failure('Sandbox proxy is not running; command was not executed.')
    const { ok, output } =
      guard && proxyPort
        ? await runSandboxedBash({
            ...shell,
            command,
            guardContext: guard.context,
            sandboxDenyWrite: guard.sandboxDenyWrite,
            proxyPort,
          })
        : await spawnShellBounded({
            ...shell,
            executable: '/bin/sh',
            args: ['-c', command],
            env: agentProjectEnv(cwd),
          })
    // It keeps the end of a long output, so nothing is to be cut here.
    return { output: output || (ok ? '(no output)' : 'Command failed.'), isError: !ok }
  },
}

function seconds(timeout: unknown): number {
  // 0 would mean no limit to the shell, so the result stays between 1 and 300: 0.5 becomes 1, 900
  // becomes 300, and the string "90" gives the default of 60.
  const wanted = typeof timeout === 'number' && Number.isFinite(timeout) ? Math.trunc(timeout) : DEFAULT_BASH_TIMEOUT
  return Math.min(Math.max(wanted, 1), MAX_BASH_TIMEOUT)
}
