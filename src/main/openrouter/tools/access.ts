import { tmpdir } from 'node:os'
import { dirname, resolve } from 'node:path'
import type { GuardContext } from '../../agentGuard/context.ts'
import { pathGuard } from '../../agentGuard/paths.ts'
import { entryBelow, within } from '../../agentGuard/targets.ts'
import { isKivoPrivateTempName, systemTempRoots } from '../../agentGuard/tempRoots.ts'
import { canonicalPath, isFolder } from '../../base/paths.ts'

/** What the tools of a run may read, as plain data. All paths are canonical. */
export interface ReadScope {
  /** Where relative paths start from. */
  readonly cwd: string
  /** In a guarded run it decides alone. */
  readonly guard?: GuardContext
  readonly folders: readonly string[]
  readonly files: readonly string[]
}

interface ReadablePlaces {
  readonly cwd: string
  /** Of a file, the whole folder can be read. */
  readonly readablePaths?: readonly string[]
  /** Of a file, nothing else can be read. */
  readonly referenceFiles?: readonly string[]
  readonly guard?: GuardContext
}

export function readScope({ cwd, readablePaths = [], referenceFiles = [], guard }: ReadablePlaces): ReadScope {
  const root = canonicalPath(cwd)
  const readable = readablePaths.flatMap(located).map((path) => (isFolder(path) ? path : dirname(path)))
  const references = referenceFiles.flatMap(located)
  return {
    cwd: root,
    ...(guard ? { guard } : {}),
    folders: [...new Set([root, ...readable, ...references.filter(isFolder)])],
    files: [...new Set(references.filter((path) => !isFolder(path)))],
  }
}

/** Nothing for a path that can't be followed. */
function located(path: string): readonly string[] {
  try {
    return [canonicalPath(path)]
  } catch {
    return []
  }
}

type ReadCheck = (canonical: string) => boolean

/** The judge of one tool call. It remembers what it has looked up, so it must not outlive the call. */
export function readCheck({ cwd, guard, folders, files }: ReadScope): ReadCheck {
  const judge = guard && pathGuard(guard)
  let isScratch: ReadCheck | undefined
  const verdicts = new Map<string, boolean>()
  return (path) => {
    const known = verdicts.get(path)
    if (known !== undefined) return known
    const verdict = judge
      ? judge([{ path, cwd, kind: 'read' }]).allow
      : files.includes(path) ||
        folders.some((folder) => within(folder, path)) ||
        (isScratch ??= unguardedTempScratch())(path)
    verdicts.set(path, verdict)
    return verdict
  }
}

/** Whether the path is a scratch file or folder in a temporary folder of the system, and nothing of the application. */
export function isUnguardedTempScratch(canonical: string): boolean {
  return unguardedTempScratch()(canonical)
}

function unguardedTempScratch(): ReadCheck {
  const roots = [...new Set(systemTempRoots().flatMap((root) => [resolve(root), canonicalPath(root)]))]
  const kept = [...new Set([...roots, resolve(tmpdir()), canonicalPath(tmpdir())])]
  return (path) =>
    roots.some((root) => root !== path && within(root, path)) &&
    !kept.some((folder) => within(path, folder) || isKivoPrivateTempName(entryBelow(folder, path)))
}

/** Where a path of a tool call really lies. */
export function resolveTarget(cwd: string, path: string): string {
  if (path === '' || path.includes('\0')) throw new Error('Invalid path.')
  return canonicalPath(resolve(cwd, path))
}
