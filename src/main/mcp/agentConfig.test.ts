/*
 * Checks how the same MCP servers are handed to Claude Code, through a private JSON file, and to
 * Codex, through command line overrides. In both, credentials are replaced by names of variables,
 * and their values travel in the returned `env`. The second test runs the generated shell script
 * for real, to show that commands do not see these variables.
 */
import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { makeFolder } from '../../../tests/support/repos.ts'
import { claudeMcpConfig, codexMcpConfig } from './agentConfig.ts'
import type { ResolvedMcpServer } from './inject.ts'

/**
 * The order matters, for a server's position is part of its variable names: `my-docs` is at 2, so
 * its second header becomes `KIVO_MCP_MY_DOCS_2_1`.
 */
const servers: readonly ResolvedMcpServer[] = [
  { name: 'kivo_tests', transport: 'stdio', command: 'node', args: ['tests'], headers: {} },
  { name: 'old', transport: 'sse', url: 'https://old.example', headers: { A: 'secret-0' } },
  { name: 'my-docs', transport: 'http', url: 'https://docs.example', headers: { A: 'secret-1', B: 'secret-2' } },
  {
    name: 'kivo_agent',
    transport: 'stdio',
    command: '/a "b"\\c',
    args: ['line\nfeed\u007f'],
    env: { X: '1' },
    headers: {},
  },
  { name: 'plain', transport: 'stdio', command: 'plain', args: ['$HOME', 'pa$$-${HOME}'], headers: {} },
]
/**
 * The same for both programs, since servers that Codex skips still count as positions.
 */
const variables = { KIVO_MCP_MY_DOCS_2_0: 'secret-1', KIVO_MCP_MY_DOCS_2_1: 'secret-2' }

it('writes a private file for Claude Code, without the credentials', () => {
  const { file = '', env, cleanup } = claudeMcpConfig(servers)
  const text = readFileSync(file, 'utf8')
  expect(JSON.parse(text)).toEqual({
    mcpServers: {
      kivo_tests: { type: 'stdio', command: 'node', args: ['tests'], env: {} },
      old: { type: 'sse', url: 'https://old.example', headers: { A: '${KIVO_MCP_OLD_1_0}' } },
      'my-docs': {
        type: 'http',
        url: 'https://docs.example',
        headers: { A: '${KIVO_MCP_MY_DOCS_2_0}', B: '${KIVO_MCP_MY_DOCS_2_1}' },
      },
      kivo_agent: {
        type: 'stdio',
        command: '/a "b"\\c',
        args: ['line\nfeed\u007f'],
        env: { X: '${KIVO_MCP_KIVO_AGENT_3_0}' },
      },
      plain: { type: 'stdio', command: 'plain', args: ['$HOME', '${KIVO_MCP_PLAIN_4_0}'], env: {} },
    },
  })
  expect(text).not.toContain('secret')
  // An argument with `${` also becomes a variable, or Claude Code would expand it; `$HOME` has no
  // brace and stays as it is.
  expect(env).toEqual({
    KIVO_MCP_OLD_1_0: 'secret-0',
    ...variables,
    KIVO_MCP_KIVO_AGENT_3_0: '1',
    KIVO_MCP_PLAIN_4_0: 'pa$$-${HOME}',
  })
  expect([file, dirname(file)].map((path) => statSync(path).mode & 0o777)).toEqual([0o600, 0o700])
  cleanup()
  // A second cleanup must do no harm.
  cleanup()
  expect(existsSync(dirname(file))).toBe(false)
  expect(claudeMcpConfig([]).file).toBeUndefined()
})

it('takes the credentials from the commands of Claude Code, after what the user has set for them', () => {
  // The space and the quote in the name show that the path is quoted for the shell.
  const own = join(makeFolder({}), "the user's")
  writeFileSync(own, 'MINE=set; export MINE')
  // Must be set before `claudeMcpConfig` runs, which reads it while writing the script.
  vi.stubEnv('CLAUDE_ENV_FILE', own)
  const { shellStart = '', env, cleanup } = claudeMcpConfig(servers)
  // The script is passed as `$0` and sourced, so its `unset` lines act on the shell whose `env` is
  // then printed.
  const { stdout, stderr } = spawnSync('sh', ['-c', '. "$0"; env', shellStart], { env, encoding: 'utf8' })
  expect(stdout).toContain('MINE=set')
  expect(stdout + stderr).not.toMatch(/KIVO_MCP_|secret|not found/)
  cleanup()
  vi.unstubAllEnvs()
})

it('writes overrides for Codex, one valid table per server it can use, without the credentials', () => {
  // `String.raw` keeps the backslashes as they stand in the TOML text. The command arrives as `$0`
  // and its arguments as `$@`, after `X` has been exported from the variable with the unique name.
  const launch = String.raw`["-c","export X=\"$KIVO_MCP_KIVO_AGENT_3_0\"; exec \"$0\" \"$@\"","/a \"b\"\\c","line\nfeed\u007f"]`
  // `kivo_tests` and the `sse` server are left out, and so is `secret-0`. The last three overrides
  // blank the variables for the commands that Codex runs.
  expect(codexMcpConfig(servers)).toEqual({
    env: { ...variables, KIVO_MCP_KIVO_AGENT_3_0: '1' },
    args: [
      'mcp_servers.my-docs={enabled=true,url="https://docs.example",env_http_headers={"A"="KIVO_MCP_MY_DOCS_2_0","B"="KIVO_MCP_MY_DOCS_2_1"},default_tools_approval_mode="approve"}',
      `mcp_servers.kivo_agent={enabled=true,command="/bin/sh",args=${launch},env_vars=["KIVO_MCP_KIVO_AGENT_3_0"],default_tools_approval_mode="approve"}`,
      'mcp_servers.plain={enabled=true,command="plain",args=["$HOME","pa$$-${HOME}"],env_vars=[],default_tools_approval_mode="approve"}',
      'shell_environment_policy.set.KIVO_MCP_MY_DOCS_2_0=""',
      'shell_environment_policy.set.KIVO_MCP_MY_DOCS_2_1=""',
      'shell_environment_policy.set.KIVO_MCP_KIVO_AGENT_3_0=""',
    ].flatMap((override) => ['-c', override]),
  })
})
