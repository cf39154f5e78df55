import { readdirSync } from 'node:fs'
import { basename, dirname, join, relative } from 'node:path'
import { asRecord, type JsonRecord, present, stringOf } from '../../../shared/json.ts'
import { canonicalPath, entryAt, isFolder } from '../../base/paths.ts'
import { readGit, runGit, splitNul } from '../../git/run.ts'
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
  const folders = new Set([...built, ...(linked.length > 0 ? await foldersToLend(repo) : [])])
  const changed = splitNul(await readGit(worktree, ['diff', '--name-only', '-z', commit, 'HEAD', '--']))
  const packages = files.map(dirname).map((home) => ({ home, about: readPackage(join(worktree, home)) ?? {} }))
  const needed = packages.flatMap(({ about }) => needsOf(about))
  const filesWith = async (words: readonly string[], ...places: readonly string[]): Promise<readonly string[]> => {
    const wanted = words.flatMap((word) => ['-e', word])
    return splitNul((await runGit(worktree, ['grep', '-l', '-z', '-w', '-F', ...wanted, '--', ...places])).stdout)
  }

  const builds: Build[] = []
  for (const { home, about } of packages) {
    const own = changed.filter((path) => home === '.' || path.startsWith(`${home}/`))
    const sources = own.filter((path) => !TEST.test(relative(home, path)))
    const entries = entriesOf(about).map((entry) => join(home, entry))
    const found = [...folders].filter((folder) => entries.some((entry) => entry.startsWith(folder)))
    if (sources.length === 0 || found.length === 0) continue

    const [name, names] = [stringOf(about['name']), found.map((folder) => basename(folder))]
    const isNeeded = needed.includes(name)
    const test = stringOf(asRecord(about['scripts'])['test']).split(/\W+/)
    const isTested = async (): Promise<boolean> =>
      names.some((each) => test.includes(each)) ||
      (await filesWith([...names, `'${name}'`, `"${name}"`])).some((path) => TEST.test(path))
    if (!isNeeded && !(await isTested())) continue
    // Where TypeScript is led to the sources, it looks no further up.
    const isMapped = async (): Promise<boolean> =>
      (await filesWith([`"${name}"`, `"${dirname(name)}/*"`], '*tsconfig*.json')).length > 0
    const isAbove = isNeeded && linked.includes(canonicalPath(join(repo, home))) && !(await isMapped())
    const places = isAbove ? [worktree, repo] : [worktree]
    const changedAt = Math.max(...sources.map((path) => changeOf(join(worktree, path))))
    for (const folder of found) builds.push({ folder, places: places.map((root) => join(root, folder)), changedAt })
  }
  return builds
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
  const entries = [main, module, types, typings, exports].flatMap(textsIn)
  return entries.length > 0 ? entries : [USUAL]
}

function changeOf(path: string): number {
  return entryAt(path)?.mtimeMs ?? 0
}

function newestIn(folder: string): number {
  const paths = readdirSync(folder, { recursive: true }).map((path) => join(folder, String(path)))
  return paths.reduce((newest, path) => Math.max(newest, changeOf(path)), 0)
}
