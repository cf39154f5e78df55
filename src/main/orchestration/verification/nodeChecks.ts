import { asRecord } from '../../../shared/json.ts'
import { has, readPackage } from './markers.ts'

interface PackageManager {
  readonly locks: readonly string[]
  readonly run: string
  readonly compile: string
}

/** The first whose lock file exists. */
const MANAGERS: readonly PackageManager[] = [
  // "-s" would silence the packages of a workspace, too, and nobody would learn what has failed there.
  { locks: ['pnpm-lock.yaml'], run: 'pnpm run', compile: 'pnpm exec tsc --noEmit' },
  { locks: ['yarn.lock'], run: 'yarn run', compile: 'yarn exec tsc --noEmit' },
  // "bun exec" knows none of the package's programs.
  { locks: ['bun.lock', 'bun.lockb'], run: 'bun run', compile: 'bun x tsc --noEmit' },
]
const NPM: PackageManager = { locks: [], run: 'npm run -s', compile: 'npm exec --no -- tsc --noEmit' }

/** What `npm init` writes in place of a test. */
const NO_TEST_RE = /^\s*echo\s+(["'])Error: no test specified\1\s*&&\s*exit\s+1\s*;?\s*$/

/** A type check and the tests of a package. */
export function nodeChecks(worktree: string): readonly string[] {
  const description = readPackage(worktree)
  if (!description) return []
  const manager = MANAGERS.find(({ locks }) => locks.some((lock) => has(worktree, lock))) ?? NPM
  const scripts = asRecord(description['scripts'])
  const script = (name: string): string => {
    const body = scripts[name]
    return typeof body === 'string' ? body.trim() : ''
  }
  const uses = (name: string): boolean =>
    ['dependencies', 'devDependencies'].some((list) => asRecord(description[list])[name])
  // Next.js names types that it first has to write, into a folder that git ignores. Older versions have none.
  const types = uses('next') ? `${manager.compile.replace('tsc --noEmit', 'next typegen')} > /dev/null 2>&1; ` : ''

  const checks: string[] = []
  if (script('typecheck') !== '') checks.push(`${manager.run} typecheck`)
  else if (uses('typescript') && has(worktree, 'tsconfig.json')) checks.push(types + manager.compile)
  if (script('test') !== '' && !NO_TEST_RE.test(script('test'))) checks.push(`${manager.run} test`)
  return checks
}

/** Whether the package can't run yet: it needs others, and nothing is installed. */
export function lacksDependencies(worktree: string): boolean {
  // Yarn can do without a folder of packages.
  if (['node_modules', '.pnp.cjs'].some((installed) => has(worktree, installed))) return false
  const description = readPackage(worktree) ?? {}
  const lists = ['dependencies', 'devDependencies', 'optionalDependencies']
  const needsOthers = lists.some((list) => Object.keys(asRecord(description[list])).length > 0)
  return needsOthers || 'workspaces' in description || has(worktree, 'pnpm-workspace.yaml')
}
