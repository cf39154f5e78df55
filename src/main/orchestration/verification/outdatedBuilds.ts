import { readdirSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { asRecord, type JsonRecord, present } from '../../../shared/json.ts'
import { canonicalPath, entryAt, isFolder } from '../../base/paths.ts'
import { readGit, splitNul } from '../../git/run.ts'
import { linksIn } from '../../git/worktrees/lent/dependencies.ts'
import { foldersToLend } from '../../git/worktrees/lent/folders.ts'
import { packageFiles } from '../../git/worktrees/lent/repositoryPackages.ts'
import type { VerifyResult } from '../types.ts'
import { readPackage } from './markers.ts'
import type { Asker } from './withoutTask.ts'

// Packages of one repository read each other as they were last built, from folders that git ignores, and so do some tests. What a
// worktree lacks of them, Node and TypeScript look for further up, and find in the main checkout.

/** A folder to which the task has to build a package anew. */
export interface Build {
  readonly folder: string
  /** Where it is looked for, one place after another. */
  readonly places: readonly string[]
  /** When the task has last changed the package. */
  readonly changedAt: number
}

/** Bundlers write there unless they are told otherwise. */
const USUAL = 'dist/index.js'
const TEST = /(?:^|[/._-])(?:tests?|specs?|__tests__)[/._-]/i

/** Those that other packages need, or that tests name. `built` are the folders that git ignores in the worktree. */
export async function buildsInUse(
  { beside: { worktree, repo }, commit }: Asker,
  built: readonly string[],
): Promise<readonly Build[]> {
  const files = (await packageFiles(worktree)).filter((file) => basename(file) === 'package.json')
  const linked = linksIn(join(repo, 'node_modules'))
  if (files.length === 0 || built.length + linked.length === 0) return []
  const folders = linked.length > 0 ? [...new Set([...built, ...(await foldersToLend(repo))])] : built
  const changed = splitNul(await readGit(worktree, ['diff', '--name-only', '-z', commit, '--']))
  const packages = files.map(dirname).map((home) => ({ home, about: readPackage(join(worktree, home)) ?? {} }))
  const needed = packages.flatMap(({ about }) => needsOf(about))

  const builds = packages.flatMap(({ home, about }) => {
    const sources = changed.filter((path) => (home === '.' || path.startsWith(`${home}/`)) && !TEST.test(path))
    const changedAt = sources.reduce((latest, path) => Math.max(latest, changeOf(join(worktree, path))), 0)
    const roots = linked.includes(canonicalPath(join(repo, home))) ? [worktree, repo] : [worktree]
    const isNeeded = needed.includes(String(about['name']))
    const entries = [USUAL, ...entriesOf(about)].map((entry) => join(home, entry))
    return folders
      .filter((folder) => sources.length > 0 && entries.some((entry) => entry.startsWith(folder)))
      .map((folder) => ({ folder, places: roots.map((root) => join(root, folder)), changedAt, isNeeded }))
      .filter(({ places }) => places.some(isFolder))
  })
  const areTested = builds.some(({ isNeeded }) => !isNeeded) && (await testsName(worktree, builds))
  return builds.filter(({ isNeeded }) => isNeeded || areTested)
}

async function testsName(worktree: string, builds: readonly Build[]): Promise<boolean> {
  const names = builds.flatMap(({ folder }) => ['-e', basename(folder)])
  // Git fails where it finds nothing.
  const files = await readGit(worktree, ['grep', '-l', '-z', '-I', '-w', '-F', ...names]).catch(() => '')
  return splitNul(files).some((path) => TEST.test(path))
}

/** What of them a check has run with that lacks the task's last change. */
export function outdated(builds: readonly Build[]): Pick<VerifyResult, 'lent' | 'outdated'> {
  const namesOf = (isMeant: (build: Build) => boolean): readonly string[] | undefined => {
    const names = builds.filter(isMeant).map(({ folder }) => folder)
    return names.length > 0 ? names : undefined
  }
  return present({
    lent: namesOf(({ places: [own, above = ''] }) => !isFolder(own!) && isFolder(above)),
    outdated: namesOf(({ places: [own], changedAt }) => isFolder(own!) && newestIn(own!) < changedAt),
  })
}

function needsOf(about: JsonRecord): readonly string[] {
  const lists = ['dependencies', 'devDependencies', 'peerDependencies', 'optionalDependencies']
  return lists.flatMap((list) => Object.keys(asRecord(about[list])))
}

function entriesOf({ main, module, types, typings, exports }: JsonRecord): readonly string[] {
  const textsIn = (value: unknown): readonly string[] =>
    typeof value === 'string' ? [value] : Object.values(asRecord(value)).flatMap(textsIn)
  return [main, module, types, typings, exports].flatMap(textsIn)
}

/** A file that is gone has changed its folder. */
function changeOf(path: string): number {
  return entryAt(path)?.mtimeMs ?? changeOf(dirname(path))
}

function newestIn(folder: string): number {
  const paths = readdirSync(folder, { recursive: true }).map((path) => join(folder, String(path)))
  return paths.reduce((newest, path) => Math.max(newest, entryAt(path)?.mtimeMs ?? 0), 0)
}
