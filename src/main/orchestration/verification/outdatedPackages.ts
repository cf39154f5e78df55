import { basename, dirname, join, relative } from 'node:path'
import { asRecord, type JsonRecord, stringOf } from '../../../shared/json.ts'
import { canonicalPath } from '../../base/paths.ts'
import { filesWith } from '../../git/filesWith.ts'
import type { Beside } from '../../git/worktrees/besideRepository.ts'
import { linksIn } from '../../git/worktrees/lent/dependencies.ts'
import { foldersToLend } from '../../git/worktrees/lent/folders.ts'
import { packageFiles } from '../../git/worktrees/lent/repositoryPackages.ts'
import { readPackage } from './markers.ts'
import { type Build, latestOf } from './outdated.ts'

// Packages of one repository read each other as they were last built, from folders that git ignores, and so do some tests. What a
// worktree lacks of them, Node and TypeScript look for further up, and find in the main checkout.

/** Bundlers write there unless they are told otherwise. */
const USUAL = 'dist/index.js'
const TEST = /(?:^|[/._-])(?:tests?|specs?|__tests__)[/._-]/i

/** Those that other packages need, or that tests name. `built` are the folders that git ignores in the worktree. */
export async function packagesToBuild(
  { worktree, repo }: Beside,
  changedFiles: () => Promise<readonly string[]>,
  built: readonly string[],
): Promise<readonly Build[]> {
  const files = (await packageFiles(worktree)).filter((file) => basename(file) === 'package.json')
  const linked = linksIn(join(repo, 'node_modules'))
  if (files.length === 0 || built.length + linked.length === 0) return []
  const folders = new Set([...built, ...(linked.length > 0 ? await foldersToLend(repo) : [])])
  const changed = await changedFiles()
  const packages = files.map(dirname).map((home) => ({ home, about: readPackage(join(worktree, home)) ?? {} }))
  const needed = packages.flatMap(({ about }) => needsOf(about))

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
      (await filesWith(worktree, [...names, `'${name}'`, `"${name}"`])).some((path) => TEST.test(path))
    if (!isNeeded && !(await isTested())) continue
    // Where TypeScript is led to the sources, it looks no further up.
    const isMapped = async (): Promise<boolean> =>
      (await filesWith(worktree, [`"${name}"`, `"${dirname(name)}/*"`], '--', '*tsconfig*.json')).length > 0
    const isAbove = isNeeded && linked.includes(canonicalPath(join(repo, home))) && !(await isMapped())
    const places = isAbove ? [worktree, repo] : [worktree]
    const changedAt = latestOf(worktree, sources)
    for (const folder of found)
      builds.push({ path: folder, places: places.map((root) => join(root, folder)), changedAt })
  }
  return builds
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
