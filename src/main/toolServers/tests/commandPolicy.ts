import { resolve } from 'node:path'
import { analyzeCommand } from '../../agentGuard/commands.ts'
import type { GuardContext } from '../../agentGuard/context.ts'
import { classifyCommand } from '../../agentGuard/lexicalChecks.ts'
import { type CommandTarget, within } from '../../agentGuard/targets.ts'
import type { GuardVerdict } from '../../agentGuard/verdict.ts'
import { canonicalPath } from '../../base/paths.ts'
import type { TestToolsContext } from './context.ts'

const PRIVATE_FOLDERS = ['.git', '.codex', '.claude', '.aws', '.ssh', '.gnupg']

const OUTSIDE =
  'Command writes or changes directory outside the run directory or into private configuration. Use the normal shell approval flow.'

/** One of each kind that passes. Agents are told of them, or they would try many in vain. */
export const ACCEPTED_COMMANDS: readonly string[] = [
  'npm test',
  'pnpm run lint',
  'yarn build',
  'vitest run',
  'eslint .',
  'tsc --noEmit',
  'pytest',
  'go test ./...',
  'go vet ./...',
  'cargo test',
  'cargo clippy',
]

export const ACCEPTED = `Accepted are the project's own checks and commands like ${ACCEPTED_COMMANDS.map((command) => `"${command}"`).join(', ')}; make, jest, python and most other programs are not.`

/**
 * Refuses a command that says itself that it does what can't be undone, or writes outside the run's folder. What scripts
 * and tests do that it starts is their own matter.
 */
export function validateTestCommand(
  command: string,
  { cwd: rootCwd, logDir }: Pick<TestToolsContext, 'cwd' | 'logDir'>,
  cwd: string,
): void {
  const root = canonicalPath(rootCwd)
  const context: GuardContext = {
    roots: bothForms(rootCwd),
    repos: [],
    forbiddenRoots: bothForms(logDir),
    uncoveredPaths: [],
    allowGitCommit: false,
    looseSnapshot: true,
  }
  requireAllowed(classifyCommand(command, context, cwd))
  const analysis = analyzeCommand(command, context, cwd)
  requireAllowed(analysis)
  if (analysis.allow) for (const target of analysis.paths) requireInside(root, target)
}

/** As named and as it really lies: the temporary folder of macOS is reached through a link, and commands may name either. */
function bothForms(path: string): readonly string[] {
  return [...new Set([resolve(path), canonicalPath(path)])]
}

function requireAllowed(verdict: GuardVerdict): void {
  if (verdict.allow) return
  throw new Error(verdict.reason.replace('Use kivo_agent.request_approval.', 'Use the normal shell approval flow.'))
}

function requireInside(root: string, target: CommandTarget): void {
  if (target.kind === 'read') return
  const path = physicalPath(target)
  const isPrivate = path.split('/').some((segment) => PRIVATE_FOLDERS.includes(segment.toLowerCase()))
  if (isPrivate || !within(root, path) || (target.kind !== 'cwd' && path === root)) throw new Error(OUTSIDE)
}

/** Where the system finds the path: ".." after a link climbs from where the link leads. */
function physicalPath({ path, cwd }: CommandTarget): string {
  const segments = (path.startsWith('/') ? path : `${cwd}/${path}`).split('/').filter((segment) => segment !== '')
  return segments.reduce((place, segment) => canonicalPath(`${place}/${segment}`), '/')
}
