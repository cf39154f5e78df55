/*
 * Checks which agent programs are admitted by starting real processes: small shell scripts take
 * the place of the installed tools. Each test first puts its scripts on the search path, then asks
 * for versions through it, so time limits, exit codes and shared questions are exercised as they
 * are, not mocked. The slow tests wait out the real limits, 3 seconds and then 20.
 */
import { chmodSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { makeFolder } from '../../../tests/support/repos.ts'
import type { AgentProvider } from '../../shared/types.ts'
import {
  checkRuntimeGuardCompatibility,
  detectCliVersion,
  guardUnavailableMessage,
  requireRuntimeGuardCompatibility,
} from './admission.ts'

// Private folders lie below it.
process.env['TMPDIR'] = makeFolder()

/** Puts programs on the search path that answer to "--version" with these shell commands. */
function install(tools: Readonly<Record<string, string>>): string {
  const files = Object.entries(tools).map(([name, answer]) => [name, `#!/bin/sh\n${answer}\n`] as const)
  const folder = makeFolder(Object.fromEntries(files))
  for (const [name] of files) chmodSync(join(folder, name), 0o755)
  // The system folders stay on the path because the scripts call `sleep`.
  vi.stubEnv('PATH', `${folder}:/usr/bin:/bin`)
  return folder
}

// Undoes the stubbed PATH only; TMPDIR was assigned directly and keeps its value.
beforeEach(() => vi.unstubAllEnvs())

// "0.52" fails because a version needs three numbers, and "1.2.3" because the exit code is 1. For
// an unguarded program the output is ignored: exit code 0 is enough.
test.each<[AgentProvider, string, string, string | undefined]>([
  ['claude', 'claude', 'echo "2.1.9-beta.1 (Claude Code)"', '2.1.9-beta.1'],
  ['codex', 'codex', 'echo codex-cli 0.52', undefined],
  ['codex', 'codex', 'echo 1.2.3; exit 1', undefined],
  ['codex', 'other', 'true', undefined],
  ['cursor', 'cursor-agent', 'echo whatever', 'unguarded'],
  ['gemini', 'other', 'true', undefined],
])('%s, where %s does %j, is admitted with %s', async (provider, tool, answer, version) => {
  install({ [tool]: answer })
  // The padded name matches because profiles are trimmed before the lookup.
  for (const profile of ['agent', 'worker', ' read-only ']) {
    expect((await checkRuntimeGuardCompatibility(provider, profile))?.cliVersion).toBe(version)
  }
  expect(await checkRuntimeGuardCompatibility(provider, 'image')).toBeUndefined()
})

test('a tool that hangs is asked once more, holds up nothing and is refused', async () => {
  // `$0` is the script's own path, so each start adds a line to claude.log beside it. `exec`
  // leaves no shell between the caller and `sleep`.
  const folder = install({ claude: 'echo asked >> "$0.log"; exec sleep 600', codex: 'echo 1.2.3' })
  let refused = false
  // Settling both at once keeps a rejection from going unhandled while codex is awaited.
  const refusals = Promise.allSettled([
    requireRuntimeGuardCompatibility('claude', 'agent'),
    requireRuntimeGuardCompatibility('claude', 'worker'),
  ]).finally(() => (refused = true))
  await requireRuntimeGuardCompatibility('codex', 'agent')
  expect(refused).toBe(false)
  const reason = new Error('Agent guard unavailable for this provider/CLI version')
  expect(await refusals).toEqual([
    { status: 'rejected', reason },
    { status: 'rejected', reason },
  ])
  // Two lines, not four: both callers share one question, which starts the program twice.
  expect(readFileSync(join(folder, 'claude.log'), 'utf8')).toBe('asked\nasked\n')
})

test('a tool that answers late is as good as one that answers at once', async () => {
  // 4 seconds miss the first limit of 3, but the second start has 20.
  install({ claude: 'sleep 4; echo 2.1.9' })
  expect((await checkRuntimeGuardCompatibility('claude', 'worker'))?.cliVersion).toBe('2.1.9')
})

test('a refusal tells the state of every runtime once', async () => {
  install({ claude: 'echo 2.0.0', agy: 'true' })
  const detect = async (provider: AgentProvider) => ({ provider, cliVersion: await detectCliVersion(provider) })
  // The repeated codex must appear once in the message, which keeps the first entry for each
  // provider.
  const found = await Promise.all((['claude', 'codex', 'gemini', 'codex'] as const).map(detect))
  expect(guardUnavailableMessage([...found, { provider: 'openrouter' }], 'image')).toBe(
    'Agent guard unavailable for this provider/CLI version: ' +
      'claude (CLI 2.0.0): Claude Code 2.0.0 is not admitted for the image profile (admitted: none); ' +
      'codex (CLI not installed): Codex CLI is not installed or its version could not be read; ' +
      'gemini (CLI installed, unguarded): Gemini CLI unguarded is not admitted for the image profile (admitted: none); ' +
      'openrouter (runtime sandbox unavailable): OpenRouter API runtime requires the macOS sandbox (sandbox-exec), which is unavailable on this platform',
  )
  // Without a profile, "agent" applies; its wildcard still demands a three-part version.
  expect(guardUnavailableMessage([{ provider: 'codex', cliVersion: '0.52' }])).toContain(
    'Codex CLI 0.52 is not admitted for the agent profile (admitted: any installed version)',
  )
  expect(guardUnavailableMessage([])).toBe('Agent guard unavailable for this provider/CLI version')
})
