import { gitWithoutHooks as git, GitError, readGit } from './run.ts'

export interface StashEntry {
  readonly commit: string
  readonly subject: string
}

/** The newest first. The list is shared by all worktrees, and agents may stash too. */
export async function stashEntries(repo: string): Promise<readonly StashEntry[]> {
  const list = await readGit(repo, ['stash', 'list', '--format=%H %gs']).catch((error: unknown) => {
    // The last one has gone while git was looking.
    if (error instanceof GitError && error.message === "bad revision 'refs/stash'") return ''
    throw error
  })
  const lines = list.split('\n').filter(Boolean)
  return lines.map((line) => {
    const blank = line.indexOf(' ')
    return { commit: line.slice(0, blank), subject: line.slice(blank + 1) }
  })
}

export async function storeStash(repo: string, { commit, subject }: StashEntry): Promise<void> {
  await git(repo, ['stash', 'store', '--quiet', '-m', subject, commit])
}

/**
 * Git drops by position alone. An entry that has slipped into ours meanwhile is stored again. The list is named in full, for
 * the user may have a branch or tag "stash".
 */
export async function dropStash(repo: string, commit: string): Promise<void> {
  const position = (await stashEntries(repo)).findIndex((entry) => entry.commit === commit)
  if (position === -1) return
  const [dropped] = /[0-9a-f]+(?=\)\s*$)/.exec(await git(repo, ['stash', 'drop', `refs/stash@{${position}}`])) ?? []
  if (dropped === undefined || dropped === commit) return
  const subject = (await readGit(repo, ['log', '-1', '--format=%s', dropped, '--'])).trim()
  await storeStash(repo, { commit: dropped, subject })
  await dropStash(repo, commit)
}
