import { withIndexCopy } from './indexCopy.ts'
import { operationInProgress } from './mainCheckout.ts'
import { gitWithoutHooks, hasCommits } from './run.ts'

export const OTHERS_STAGED = 'Other staged paths are not included in this approval.'

/** Modes, contents and names of all that is staged. */
export const STAGED_CHANGES = ['diff', '--cached', '--raw', '--no-renames', '--no-abbrev', '-z']

/** What a commit of the listed files would bring: these alone, or in the middle of a merge and the like all that is staged. */
export function listedChanges(repo: string, files: readonly string[]): Promise<string> {
  return withIndexCopy(repo, async (env) => {
    if (!operationInProgress(repo)) {
      await gitWithoutHooks(repo, ['read-tree', (await hasCommits(repo)) ? 'HEAD' : '--empty'], { env })
    }
    const stage = ['update-index', '--add', '--remove', '--replace', '-z', '--stdin']
    await gitWithoutHooks(repo, stage, { env, input: files.join('\0') })
    return gitWithoutHooks(repo, STAGED_CHANGES, { env })
  })
}
