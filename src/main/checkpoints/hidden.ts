import { cpSync, existsSync, mkdirSync, readdirSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { isGitFolder } from '../base/gitFolders.ts'
import { makePrivateTemp, removePrivateTemp } from '../base/privateTemp.ts'
import { look } from '../git/checkoutFiles.ts'
import { readGit, resolveGitDir, runGit, splitNul } from '../git/run.ts'
import { extractFiles, parseLsTreeZ } from './contents.ts'
import { collectPreExistingDirs } from './replaceFile.ts'
import type { GitCheckpoint } from './types.ts'

/**
 * Those of the ignored files and folders that are new since the checkpoint, and that its ignore rules did not hide. They
 * would stand among the untracked files as soon as the rules are undone. New folders are named whole, with a "/" at the end.
 */
export async function hiddenSince(
  { repoPath, tree, uncoveredPaths }: GitCheckpoint,
  ignored: readonly string[],
): Promise<readonly string[]> {
  const entries = parseLsTreeZ(await readGit(repoPath, ['ls-tree', '-r', '-z', tree]))
  const leftOut = uncoveredPaths.map((path) => path.slice(repoPath.length + 1))
  const known = new Set([...entries.keys(), ...leftOut])
  const foldersBefore = collectPreExistingDirs(known)
  const appeared = (path: string): readonly string[] => {
    const isFolder = look(repoPath, path)?.isDirectory()
    const replacesFile = isFolder && entries.has(path)
    if (known.has(path) && !replacesFile) return []
    // Repositories of their own stay.
    if (existsSync(join(repoPath, path, '.git')) || isGitFolder(join(repoPath, path))) return []
    if (!foldersBefore.has(path)) return [isFolder ? `${path}/` : path]
    return isFolder ? readdirSync(join(repoPath, path)).flatMap((name) => appeared(`${path}/${name}`)) : []
  }
  const found = ignored.flatMap(appeared)
  if (found.length === 0) return []

  const rules = new Map([...entries].filter(([path]) => basename(path) === '.gitignore'))
  const folder = makePrivateTemp('rules')
  try {
    const checkout = join(folder, 'checkout')
    mkdirSync(checkout)
    for (const [path, file] of await extractFiles(repoPath, tree, rules, folder)) {
      mkdirSync(dirname(join(checkout, path)), { recursive: true })
      cpSync(file, join(checkout, path))
    }
    // Some rules are for folders only, and git looks whether it is one.
    for (const path of found) if (path.endsWith('/')) mkdirSync(join(checkout, path), { recursive: true })
    const { stdout } = await runGit(checkout, ['check-ignore', '--no-index', '-z', '--stdin'], {
      env: { GIT_DIR: resolveGitDir(repoPath), GIT_WORK_TREE: checkout },
      input: found.join('\0'),
    })
    const hiddenBefore = new Set(splitNul(stdout))
    return found.filter((path) => !hiddenBefore.has(path))
  } finally {
    removePrivateTemp(folder)
  }
}
