import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { filesAsCommitted } from './asCommitted.ts'
import { look } from './checkoutFiles.ts'
import type { PendingChanges } from './conflicts.ts'
import { unstageDataLinks } from './dataLinks.ts'
import { exclude, linksIn } from './submodules.ts'
import { GitError, type GitOptions, gitWithoutHooks, NO_HOOKS, PATHS_FROM_INPUT, resolveGitDir, runGit } from './run.ts'

// Sparse checkouts hold only some folders of a repository. Agents write elsewhere all the same.

/**
 * What "git add" and "git rm" need to reach every file of a sparse checkout. They leave out what lies outside its chosen
 * folders: new files with a failure, changed ones without a word.
 */
export function sparseArgs(checkout: string): readonly string[] {
  return existsSync(join(resolveGitDir(checkout), 'info/sparse-checkout')) ? ['--sparse'] : []
}

/** Of so many files git need not look at all the others. */
export const FEW_PATHS = 100

/** Stages all changes of a checkout, new files too unless only known ones are wanted. `seen` are those that there are. */
export async function stageAll(
  checkout: string,
  options: GitOptions = {},
  which: '-A' | '-u' = '-A',
  seen: Pick<PendingChanges, 'paths' | 'untracked'> = { paths: [], untracked: [] },
): Promise<void> {
  const links = await linksIn(checkout, options)
  const others = links.length === 0 ? [] : ['--', '.', ...links.map(exclude)]
  const add = ['add', '--verbose', ...sparseArgs(checkout), which]
  const addAll = (): Promise<string> => gitWithoutHooks(checkout, [...add, ...others], options)
  const some = seen.paths.length > FEW_PATHS ? [] : seen.paths.filter((path) => !links.includes(path))
  const input = some.join('\0')
  const addSome = ['--literal-pathspecs', ...add, ...PATHS_FROM_INPUT]
  const added = await (input === ''
    ? addAll()
    : gitWithoutHooks(checkout, addSome, { ...options, input }).catch(async (error: unknown) => {
        // It refuses a file that is gone by now, and one in an ignored folder, when it may have staged others.
        const before = error instanceof GitError ? error.stdout : ''
        return before + (await addAll())
      }))
  await unstageConverted(checkout, added, seen.untracked, options)
  await unstageDataLinks(checkout, options)
  await stageLinks(checkout, links, options)
}

/** Files that nobody has changed: git has staged them only because it would store them in another form today. */
async function unstageConverted(
  checkout: string,
  added: string,
  untracked: readonly string[],
  options: GitOptions,
): Promise<void> {
  const isNew = new Set(untracked)
  const paths = Array.from(added.matchAll(/^add '(.+)'$/gm), ([, path]) => path!).filter((path) => !isNew.has(path))
  const unchanged = await filesAsCommitted(checkout, paths)
  if (unchanged.size === 0) return
  const input = [...unchanged].join('\0')
  await gitWithoutHooks(checkout, ['--literal-pathspecs', 'reset', '--quiet', ...PATHS_FROM_INPUT], {
    ...options,
    input,
  })
}

/** "git add" would look for changes inside, by the settings in there, which can name programs to run. */
export async function stageLinks(checkout: string, links: readonly string[], options: GitOptions = {}): Promise<void> {
  if (links.length === 0) return
  const update = ['update-index', '--remove', '--ignore-skip-worktree-entries', '-z', '--stdin']
  await gitWithoutHooks(checkout, update, { ...options, input: links.join('\0') })
}

/**
 * Writes the conflicting files that a merge has taken off the disk, as git does with those outside the chosen folders:
 * nobody could resolve them, and the next commit would take them for deleted.
 */
export async function writeConflicts(checkout: string, paths: readonly string[]): Promise<void> {
  if (sparseArgs(checkout).length === 0) return
  for (const path of paths.filter((path) => !look(checkout, path))) {
    // Where one side has deleted the file there is nothing to merge, only the other side's version.
    for (const version of ['--merge', '--ours', '--theirs']) {
      if ((await runGit(checkout, [...NO_HOOKS, '--literal-pathspecs', 'checkout', version, '--', path])).ok) break
    }
  }
}
