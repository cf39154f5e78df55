/** What a tool call does with a path. */
export type AccessKind =
  | 'read'
  | 'write'
  | 'delete'
  /** The directory that a command enters or runs in. */
  | 'cwd'
  /** A directory that is made unless it is there. */
  | 'make-directory'
  /** A directory that a command fills with files. */
  | 'write-directory'
  /** A file or directory for what a tool can make again. */
  | 'cache'

/** What a command reads from a path on. */
export interface Reach {
  /** Below a folder, with wildcards. */
  readonly names?: string
  /** Folders are read with all that is in them, and also where links in them lead. */
  readonly search?: 'folders' | 'links'
}

export interface CommandTarget extends Reach {
  /** As written in the command. */
  readonly path: string
  /** The absolute directory that a relative path starts from. */
  readonly cwd: string
  readonly kind: AccessKind
  /** Entered by a name that a shell may take for something else when no folder is there. */
  readonly isBare?: boolean
}

/** Directories whose contents a build or an installation brings back, so that nothing is lost when they go. */
export const REGENERABLE_DIRS: readonly string[] = [
  'node_modules',
  'dist',
  'build',
  'out',
  '.next',
  '.turbo',
  '.cache',
  'coverage',
  'target',
  '.pytest_cache',
  '__pycache__',
]

// Both tests go by the text alone and expect absolute paths without "." and "..".

/** Whether the path is the root or lies below it. */
export function within(root: string, path: string): boolean {
  return path === root || path.startsWith(root === '/' ? root : `${root}/`)
}

/** The entry of the root that holds the path; empty when the path is not below the root. */
export function entryBelow(root: string, path: string): string {
  if (path === root || !within(root, path)) return ''
  return path.slice(root === '/' ? 1 : root.length + 1).split('/', 1)[0] ?? ''
}
