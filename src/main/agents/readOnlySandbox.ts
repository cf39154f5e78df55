import { readFileSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { targetAt } from '../base/paths.ts'
import { realPath } from '../base/realPath.ts'

export interface Command {
  readonly command: string
  readonly args: readonly string[]
}

/**
 * On macOS, a program that has no sandbox of its own runs read-only inside the system's: its shell commands can't write to
 * the project either.
 */
export function inReadOnlySandbox(program: Command, folder: string, platform = process.platform): Command {
  if (platform !== 'darwin') return program
  return { command: 'sandbox-exec', args: ['-p', readOnlySandboxProfile(folder), program.command, ...program.args] }
}

function readOnlySandboxProfile(folder: string): string {
  const paths = readOnlySandboxPaths(folder).map((path) => `(subpath ${JSON.stringify(path)})`)
  return ['(version 1)', '(allow default)', `(deny file-write* ${paths.join(' ')})`].join('\n')
}

/** The working folder and, for a linked worktree, the git folders it belongs to. */
export function readOnlySandboxPaths(folder: string): readonly string[] {
  const gitFolder = linkedGitFolder(folder)
  const worktrees = gitFolder === undefined ? undefined : dirname(gitFolder)
  const paths = [
    folder,
    ...(gitFolder === undefined ? [] : [gitFolder]),
    ...(worktrees !== undefined && basename(worktrees) === 'worktrees' ? [dirname(worktrees)] : []),
  ]
  return [...new Set(paths.flatMap((path) => [path, realPath(path) ?? path]))]
}

function linkedGitFolder(folder: string): string | undefined {
  const pointer = join(folder, '.git')
  try {
    if (!targetAt(pointer)?.isFile()) return undefined
    const target = /^gitdir:(.*)$/m.exec(readFileSync(pointer, 'utf8'))?.[1]?.trim()
    return target ? resolve(folder, target) : undefined
  } catch {
    return undefined
  }
}

/** The sandbox reports a missing program in its own words; callers know the ones of a plain start. */
export function missingProgramText(program: string, stderr: string): string | undefined {
  const reported = new RegExp(`execvp\\(\\) of '${program}' failed:\\s*No such file or directory`, 'i')
  return reported.test(stderr) ? `Failed to start ${program}: spawn ${program} ENOENT` : undefined
}
