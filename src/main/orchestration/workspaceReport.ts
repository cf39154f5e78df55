import { accessSync, constants, realpathSync, statSync } from 'node:fs'
import { dirname, join, relative, sep } from 'node:path'
import { isCheckout } from '../base/gitFolders.ts'
import { canonicalPath, inside } from '../base/paths.ts'
import { realPath } from '../base/realPath.ts'

const BLOCK_RE = /<changed_files>([\s\S]*?)<\/changed_files>/g
const METADATA_FOLDERS = ['.git', '.kivo']

interface Repository {
  /** Relative to the project folder, as the settings name it. */
  readonly path: string
  readonly folder: string
}

/**
 * The files that a worker says it changed among the loose files of a project folder. There is no commit to compare
 * with, so each must exist, lie in the folder itself and belong to no repository.
 */
export function workspaceChangedFiles(
  report: string,
  projectFolder: string,
  repositories: readonly string[],
): readonly string[] {
  const base = realpathSync.native(projectFolder)
  const known = repositories.map((path) => ({
    path: path
      .replaceAll('\\', '/')
      .replace(/^(\.\/)+/, '')
      .replace(/\/+$/, ''),
    folder: canonicalPath(join(base, path)),
  }))
  return [...new Set(reportedPaths(report).map((path) => checkedPath(path, base, known)))]
}

/** The paths as the worker has written them. */
export function reportedPaths(report: string): readonly string[] {
  const block = [...report.matchAll(BLOCK_RE)].at(-1)?.[1]
  if (block === undefined) {
    throw new Error('Workspace report requires <changed_files> containing a JSON array of workspace-relative paths')
  }
  let value: unknown
  try {
    value = JSON.parse(block)
  } catch {
    throw new Error('Workspace report <changed_files> must contain valid JSON array of workspace-relative paths')
  }
  if (!Array.isArray(value) || !value.every((path) => typeof path === 'string')) {
    throw new Error('Invalid workspace <changed_files>: expected a JSON array of string paths')
  }
  return value
}

function checkedPath(listed: string, base: string, repositories: readonly Repository[]): string {
  const refuse = (reason: string): never => {
    throw new Error(`${reason}: ${listed}`)
  }
  const text = listed.trim().replaceAll('\\', '/')
  const segments = text.split('/').filter((segment) => segment !== '')
  const leaves = /^(?:\/|[a-z]:)/i.test(text) || segments.includes('..') || text.includes('\0')
  if (segments.length === 0 || leaves || entersMetadata(segments)) refuse('Forbidden workspace report path')

  const path = segments.filter((segment) => segment !== '.').join('/')
  const target = join(base, path)
  const real = realPath(target) ?? refuse('Missing or unreadable workspace report file')
  if (!inside(base, real)) refuse('Workspace report escapes allowed workspace root')
  if (entersMetadata(relative(base, real).split(sep))) refuse('Workspace report resolves into forbidden metadata')
  if (
    repositories.some((repo) => inside(repo.folder, real) || path === repo.path || path.startsWith(`${repo.path}/`))
  ) {
    refuse('Workspace report crosses a repository boundary')
  }
  if (belowRepository(target, base) || belowRepository(real, base)) refuse('Workspace report enters a repository')
  if (!isReadable(real)) refuse('Unreadable workspace report file')
  if (!statSync(real).isFile()) refuse('Workspace report path is not a regular file')
  return path
}

function entersMetadata(segments: readonly string[]): boolean {
  return segments.some((segment) => METADATA_FOLDERS.includes(segment.toLowerCase()))
}

function belowRepository(file: string, base: string): boolean {
  for (let folder = dirname(file); folder !== base && inside(base, folder); folder = dirname(folder)) {
    if (isCheckout(folder)) return true
  }
  return false
}

function isReadable(path: string): boolean {
  try {
    accessSync(path, constants.R_OK)
    return true
  } catch {
    return false
  }
}
