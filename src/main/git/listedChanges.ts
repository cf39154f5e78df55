import { filteredFiles } from './filters.ts'
import { withIndexCopy } from './indexCopy.ts'
import { operationInProgress } from './mainCheckout.ts'
import { type GitOptions, gitWithoutHooks, hasCommits } from './run.ts'
import { exclude } from './submodules.ts'

export const OTHERS_STAGED = 'Other staged paths are not included in this approval.'

/** Modes, contents and names of all that is staged. */
const STAGED_CHANGES = ['diff', '--cached', '--raw', '--no-renames', '--no-abbrev', '-z']

/** Arguments of git commands that print what a commit consists of, one after the other. */
export type Listing = readonly (readonly string[])[]

/**
 * How to tell whether a commit of these files is still the same. Some filters encrypt a file anew each time, so the bytes of a
 * filtered one count, and not what git stores.
 */
export async function listingOf(repo: string, files: readonly string[]): Promise<Listing> {
  const filtered = await filteredFiles(repo, files)
  if (filtered.length === 0) return [STAGED_CHANGES]
  return [
    [...STAGED_CHANGES, '--', '.', ...filtered.map(exclude)],
    ['-c', 'core.quotePath=false', 'diff', '--cached', '--summary', '--no-renames', '--', ...filtered.map(literal)],
    ['hash-object', '--no-filters', '--', ...filtered],
  ]
}

const literal = (path: string): string => `:(literal)${path}`

interface ListedChanges {
  /** As git lists them. */
  readonly changes: string
  /** Stays the same until one of them changes. */
  readonly state: string
}

/** What a commit of the listed files would bring: these alone, or in the middle of a merge and the like all that is staged. */
export function listedChanges(repo: string, files: readonly string[]): Promise<ListedChanges> {
  return withIndexCopy(repo, async (index) => {
    const options: GitOptions = { env: index }
    if (!operationInProgress(repo)) {
      await gitWithoutHooks(repo, ['read-tree', (await hasCommits(repo)) ? 'HEAD' : '--empty'], options)
    }
    const stage = ['update-index', '--add', '--remove', '--replace', '-z', '--stdin']
    await gitWithoutHooks(repo, stage, { ...options, input: files.join('\0') })
    const listing = await listingOf(repo, files)
    const printed = []
    for (const args of listing) printed.push(await gitWithoutHooks(repo, args, options))
    const changes = listing.length === 1 ? printed[0]! : await gitWithoutHooks(repo, STAGED_CHANGES, options)
    return { changes, state: printed.join('') }
  })
}
