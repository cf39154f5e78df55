import { dirname } from 'node:path'
import { canonicalPath } from '../base/paths.ts'
import { probe } from '../base/processes.ts'
import { processTurn } from '../base/processTurns.ts'
import { gitRefusal } from './plantedSettings.ts'
import { gitEnvironment, READ_ONLY_ENV } from './run.ts'

export interface Answer {
  readonly code: number
  readonly output: string
}

const TIME_LIMIT_MS = 60_000

/**
 * Runs commands of a shell that only look, in one repository after the other. The core is large, so that starting a process
 * costs it many times what a small shell needs: it starts that one alone. Answers are missing where there was no time left
 * or git must not be started, and altogether where one repository is no trouble or lies where git needs an environment of
 * its own.
 */
export async function inEach(folders: readonly string[], commands: string): Promise<readonly (Answer | undefined)[]> {
  const open = folders.filter((folder) => gitRefusal(canonicalPath(folder)) === undefined)
  const [first] = open
  // A list that colons separate can't hold such a folder.
  if (first === undefined || open.length === 1 || open.some((path) => canonicalPath(path).includes(':'))) return []
  const parents = new Set(open.map((folder) => dirname(canonicalPath(folder))))
  const env = { ...gitEnvironment(first), ...READ_ONLY_ENV, GIT_CEILING_DIRECTORIES: [...parents].join(':') }
  // No name and no line of git's holds two NUL in a row.
  const script = `for folder do cd "$folder" && ${commands}; printf '\\000\\000%d\\000\\000' $?; done`
  await processTurn()
  const { stdout } = await probe('/bin/sh', ['-c', script, 'sh', ...open], { env, timeoutMs: TIME_LIMIT_MS })
  const answers = [...stdout.matchAll(/([^]*?)\0\0(\d+)\0\0/g)].map(([, output = '', code]) => ({
    code: Number(code),
    output,
  }))
  return folders.map((folder) => answers[open.indexOf(folder)])
}
