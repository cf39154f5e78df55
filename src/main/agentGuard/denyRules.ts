import type { GuardContext } from './context.ts'
import { CLOUD, DB, GIT_DENY, HIDDEN, REMOTE, SYSTEM_DENY } from './denyTables.ts'

const NAMED = [...SYSTEM_DENY, ...HIDDEN, ...REMOTE, ...CLOUD]

/** For Claude Code's "--disallowedTools". The hook judges the same commands in full; these hold without it. */
export const CLAUDE_DENY_RULES: readonly string[] = [
  ...GIT_DENY.map((subcommand) => `git ${subcommand}`),
  ...NAMED,
  'git stash drop',
  'git stash clear',
  'git branch -D',
  'git branch -d',
  'git tag -d',
  'npm publish',
  'pnpm publish',
  'yarn publish',
  'docker push',
  'kamal deploy',
  'vercel',
  'netlify deploy',
  'fly deploy',
  'fly destroy',
  'eas submit',
  'eas update',
  'terraform apply',
  'terraform destroy',
  'terraform import',
  'pulumi up',
  'pulumi destroy',
  'helm install',
  'helm upgrade',
  'helm uninstall',
].map((command) => `Bash(${command}:*)`)

/** The words of a command's start; a list stands for any one of its words. */
type Pattern = readonly (string | readonly string[])[]

const CODEX_PATTERNS: readonly Pattern[] = [
  ...GIT_DENY.map((subcommand) => ['git', subcommand]),
  ...[...NAMED, ...DB].map((name) => [name]),
  ...['npm', 'pnpm', 'yarn'].map((manager) => [manager, 'publish']),
  ['git', 'stash', ['drop', 'clear']],
  ['git', 'branch', ['-d', '-D', '-f', '-m', '-M']],
  ['git', 'tag', ['-d', '-f']],
  ['git', 'worktree', ['remove', 'prune']],
  ['docker', 'push'],
  ['kamal', 'deploy'],
  ['vercel'],
  ['netlify', 'deploy'],
  ['fly', ['deploy', 'destroy']],
  ['eas', ['submit', 'update']],
  ['terraform', ['apply', 'destroy', 'import']],
  ['pulumi', ['up', 'destroy']],
  ['helm', ['install', 'upgrade', 'uninstall']],
]

/**
 * Codex starts every command as `bash -lc '…'`, and judges what is more than plain words by that first word alone. With
 * these refused, an agent can neither redirect nor read a variable; without, only the hook keeps it from `git push > log`.
 */
const CODEX_SHELLS = ['bash', 'sh', 'zsh']

/** The text of a rules file for Codex; `hooked` when it asks the hook before each command too. */
export function codexRules({ allowGitCommit }: Pick<GuardContext, 'allowGitCommit'>, hooked: boolean): string {
  const isShell = ([first]: Pattern): boolean => typeof first === 'string' && CODEX_SHELLS.includes(first)
  const patterns = [...CODEX_PATTERNS, ...(allowGitCommit ? [] : [['git', 'commit']])].filter(
    (pattern) => !(hooked && isShell(pattern)),
  )
  const rules = patterns.map((pattern) => `prefix_rule(pattern=${JSON.stringify(pattern)}, decision="forbidden")`)
  return ['# Supplemental deny rules; provider compatibility requires execution tests.', ...rules, ''].join('\n')
}
