import { inEach } from './inEach.ts'
import { lookForChanges } from './indexCopy.ts'
import { NOT_IN_SUBMODULES } from './run.ts'
import { ignoreHidden, readSetting } from './settings.ts'

/** What git answers about a repository. */
export interface StatusAnswer {
  readonly status: string
  /** One line each. */
  readonly remotes: string
}

const STATUS = ['status', '--porcelain=v2', '--branch', '-z', '-uall', NOT_IN_SUBMODULES]

export async function readStatus(folder: string): Promise<StatusAnswer> {
  const args = [...(await ignoreHidden(folder)), ...STATUS]
  const [status, remotes] = await Promise.all([lookForChanges(folder, args), readSetting(folder, ['remote'])])
  return { status, remotes }
}

/** The same for many. Whatever could not be read so is missing, and tells why when it is read by itself. */
export async function readStatuses(folders: readonly string[]): Promise<readonly (StatusAnswer | undefined)[]> {
  const showsAll = '[ "$(git config status.showUntrackedFiles)" != no ]'
  const answers = await inEach(folders, `${showsAll} && git ${STATUS.join(' ')} && printf '\\000' && git remote`)
  return answers.map((answer) => {
    const [status, remotes] = answer?.output.split('\0\0') ?? []
    return answer?.code === 0 && remotes !== undefined ? { status: `${status}\0`, remotes } : undefined
  })
}
