import { existsSync, readFileSync, statSync } from 'node:fs'
import { join, resolve } from 'node:path'

// What in a folder belongs to git and what to the user.

/** Whether the folder is git's own, such as a bare repository. What lies in it are no files of the user. */
export function isGitFolder(folder: string): boolean {
  // Only a folder has anything behind the slash.
  return ['HEAD', 'objects/', 'refs/'].every((name) => existsSync(join(folder, name)))
}

/**
 * Whether the folder holds files of a repository. Beside the ".git" of a bare one lie worktrees and whatever else the user
 * puts there.
 */
export function isCheckout(folder: string): boolean {
  const entry = join(folder, '.git')
  if (!existsSync(entry)) return false
  try {
    const gitDir = statSync(entry).isDirectory() ? entry : resolve(folder, gitPointer(entry) ?? '')
    // A linked worktree has files, whatever its repository is.
    return (
      existsSync(join(gitDir, 'commondir')) || !['config', 'config.worktree'].some((name) => saysBare(gitDir, name))
    )
  } catch {
    // Whoever uses it is told what is wrong there.
    return true
  }
}

function saysBare(gitDir: string, name: string): boolean {
  const file = join(gitDir, name)
  return existsSync(file) && /^[ \t]*bare[ \t]*(?:=[ \t]*(?:true|yes|on|1)\b|$)/im.test(readFileSync(file, 'utf8'))
}

/** The git folder that a file ".git" names, as it stands there. */
export function gitPointer(file: string): string | undefined {
  return /^gitdir: ([^]+?)[\r\n]*$/.exec(readFileSync(file, 'utf8'))?.[1]
}
