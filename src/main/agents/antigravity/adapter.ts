/*
 * Runs `agy` for the `gemini` provider. The prompt goes in as one line of JSON on stdin, and
 * `parseGeminiLine` reads what comes back. Read-only runs are limited by deny rules in the
 * settings as well as by the wording of the prompt.
 */
import type { AgentAdapter, AgentRunOptions } from '../contract.ts'
import { readableFolderArgs } from '../run.ts'
import { instructedPrompt, refuseUnsupported, runUnguardedProgram } from '../unguardedProgram.ts'
import { parseGeminiLine } from './lines.ts'

const READ_ONLY_GUARDRAIL =
  'Read-only run: do NOT modify, create, or delete files, do NOT create plan artifacts, and do NOT run mutating shell or git commands (no write_file, edit_file, notebook_edit, generate_image, git commit, rm, mv, etc.).'

const MUTATING_COMMANDS = ['rm', 'rmdir', 'mv', 'cp', 'touch', 'mkdir', 'chmod', 'chown']
const MUTATING_GIT_COMMANDS = [
  'add',
  'commit',
  'reset',
  'checkout',
  'switch',
  'restore',
  'clean',
  'push',
  'merge',
  'rebase',
  'cherry-pick',
  'stash',
  'tag',
]

/**
 * Built once, as the rules do not depend on the run; `add` becomes `command(git add)`.
 */
const READ_ONLY_SETTINGS = JSON.stringify({
  permissions: {
    deny: [
      'write_file(/)',
      'edit_file(/)',
      ...MUTATING_COMMANDS.map((name) => `command(${name})`),
      ...MUTATING_GIT_COMMANDS.map((name) => `command(git ${name})`),
    ],
  },
})

export const geminiAdapter: AgentAdapter = {
  provider: 'gemini',
  run: (options, onEvent) => {
    // Comes first, so that nothing is prepared for options this tool can not honour.
    refuseUnsupported(options)
    const content = instructedPrompt(options, READ_ONLY_GUARDRAIL)
    const tool = {
      provider: 'gemini' as const,
      command: 'agy',
      args: agyArgs(options),
      stdin: `${JSON.stringify({ event: 'user', message: { content } })}\n`,
      parse: parseGeminiLine,
      // A denied call may still end with exit code 0, so stderr is searched for it.
      wasDenied: (stderr: string) => /no output produced|auto-denied/i.test(stderr),
    }
    return runUnguardedProgram(tool, options, onEvent)
  },
}

function agyArgs(options: AgentRunOptions): readonly string[] {
  // Approval is skipped for read-only runs too, which is why they need the deny rules in
  // `--settings`.
  return [
    '--input-format',
    'stream-json',
    '--output-format',
    'stream-json',
    '--model',
    options.model,
    // Without it, a headless tool call is denied for want of someone who could approve it.
    '--dangerously-skip-permissions',
    ...(options.readOnly ? ['--settings', READ_ONLY_SETTINGS] : []),
    ...(options.profile === 'title' ? ['--disable-slash-commands'] : []),
    ...(options.resumeSessionId ? ['--conversation', options.resumeSessionId] : []),
    ...(options.jsonSchema ? ['--json-schema', JSON.stringify(options.jsonSchema)] : []),
    ...readableFolderArgs(options),
  ]
}
