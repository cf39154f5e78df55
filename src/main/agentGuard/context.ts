import { isAbsolute, resolve } from 'node:path'
import { canonicalPath } from '../base/paths.ts'

/** Where a guarded run may change files. Written by the core before the agent starts, read by every hook process. */
export interface GuardContext {
  /** The project folders the run may write in; at least one. */
  readonly roots: readonly string[]
  /** The git repositories whose state can be brought back. What git ignores in them can't be. */
  readonly repos: readonly string[]
  /** Never read, written or entered. */
  readonly forbiddenRoots: readonly string[]
  /** Places that no checkpoint holds. */
  readonly uncoveredPaths: readonly string[]
  readonly allowGitCommit: boolean
  /** Whether files of the roots outside every repository can be brought back. */
  readonly looseSnapshot: boolean
  /** Temporary folders for scratch files outside the project. */
  readonly tempRoots?: readonly string[]
  /** Whether the agent has a tool that asks the user for approvals, as it has when absent. Workers of tasks have none. */
  readonly canAsk?: boolean
}

/** Bytes of a context file, and of what a hook is told. */
export const GUARD_INPUT_LIMIT = 1_048_576

/** The longest path that is looked at, in characters. */
export const PATH_LIMIT = 16_384

const ENTRY_LIMIT = 2000
const PATH_LISTS = ['roots', 'repos', 'forbiddenRoots', 'uncoveredPaths', 'tempRoots'] as const
const FLAGS = ['allowGitCommit', 'looseSnapshot', 'canAsk'] as const
const FIELDS: readonly string[] = [...PATH_LISTS, ...FLAGS]

/** Takes only what is a guard context whole. */
export function validateGuardContext(value: unknown): Required<GuardContext> {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) throw new Error('Invalid guard context')
  if (Object.keys(value).some((key) => !FIELDS.includes(key))) throw new Error('Unknown guard context field')
  const context = { tempRoots: [], canAsk: true, ...value } as Partial<GuardContext> as Required<GuardContext>
  for (const field of PATH_LISTS) {
    if (!isPathList(context[field])) throw new Error(`Invalid guard ${field}`)
  }
  if (context.tempRoots.some((root) => resolve(root) === '/' || canonicalPath(root) === '/')) {
    throw new Error('Invalid guard tempRoots')
  }
  if (context.roots.length === 0 || FLAGS.some((field) => typeof context[field] !== 'boolean')) {
    throw new Error('Incomplete guard context')
  }
  return context
}

function isPathList(value: unknown): value is readonly string[] {
  return (
    Array.isArray(value) &&
    value.length <= ENTRY_LIMIT &&
    value.every(
      (path) => typeof path === 'string' && isAbsolute(path) && !path.includes('\0') && path.length <= PATH_LIMIT,
    )
  )
}
