import { dirname } from 'node:path'
import { canonicalPath } from '../base/paths.ts'
import { probe } from '../base/processes.ts'
import { processTurn } from '../base/processTurns.ts'
import { gitEnvironment, READ_ONLY_ENV, readGit, readSetting } from './run.ts'

/** What git answers about a repository. */
export interface StatusAnswer {
  readonly status: string
  /** One line each. */
  readonly remotes: string
}

const STATUS = ['status', '--porcelain=v2', '--branch', '-z', '-uall']

export async function readStatus(folder: string): Promise<StatusAnswer> {
  const [status, remotes] = await Promise.all([readGit(folder, STATUS), readSetting(folder, ['remote'])])
  return { status, remotes }
}

/** No name and no line of git's holds two NUL in a row. */
const SCRIPT = `for folder do
  cd "$folder" && git ${STATUS.join(' ')} && printf '\\000' && git remote
  printf '\\000\\000%d\\000\\000' $?
done`

const TIME_LIMIT_MS = 60_000

/**
 * Reads many repositories. The core is large, so that starting a process costs it many times what a small shell needs:
 * it starts that one alone. Whatever could not be read so is missing, and tells why when it is read by itself.
 */
export async function readStatuses(folders: readonly string[]): Promise<readonly (StatusAnswer | undefined)[]> {
  const [first] = folders
  // A list that colons separate can't hold such a folder.
  if (first === undefined || folders.length === 1 || folders.some((path) => canonicalPath(path).includes(':')))
    return []
  const parents = new Set(folders.map((folder) => dirname(canonicalPath(folder))))
  const env = { ...gitEnvironment(first), ...READ_ONLY_ENV, GIT_CEILING_DIRECTORIES: [...parents].join(':') }
  await processTurn()
  const { stdout } = await probe('/bin/sh', ['-c', SCRIPT, 'sh', ...folders], { env, timeoutMs: TIME_LIMIT_MS })
  return parseStatuses(stdout)
}

function parseStatuses(output: string): readonly (StatusAnswer | undefined)[] {
  return [...output.matchAll(/([^]*?)\0\0(\d+)\0\0/g)].map(([, answer = '', code]) => {
    const [status, remotes] = answer.split('\0\0')
    return code === '0' && remotes !== undefined ? { status: `${status}\0`, remotes } : undefined
  })
}
