import { readGit, splitNul } from './run.ts'

export interface RawChange {
  readonly path: string
  /** As git has it: "A" for a new file, "D" for one that goes, "M" and "T" for others. */
  readonly state: string
  /** Is, or was, a commit of another repository in place of files. */
  readonly isLink: boolean
}

const LINK_MODE = '160000'

/** Reads what git lists with "--raw -z --no-renames": ":<mode> <mode> <id> <id> <state>", then the path. */
export function readRawChanges(output: string): readonly RawChange[] {
  const pieces = splitNul(output)
  return pieces.flatMap((path, at) => {
    if (at % 2 === 0) return []
    const [mode = '', newMode, , , state = ''] = pieces[at - 1]!.slice(1).split(' ')
    return [{ path, state, isLink: [mode, newMode].includes(LINK_MODE) }]
  })
}

/** How one tree differs from another. */
export async function changesBetween(repo: string, from: string, to: string): Promise<readonly RawChange[]> {
  return readRawChanges(await readGit(repo, ['diff', '--raw', '--no-renames', '-z', from, to, '--']))
}
