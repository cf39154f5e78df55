// What the settings of a project hold for each of its repositories.

type TextMap = Readonly<Record<string, string>> | undefined

/** A repository's own text in one of the settings' maps, or "". */
function repoEntry(map: TextMap, repoPath: string): string {
  if (!map || !Object.hasOwn(map, repoPath)) return ''
  const entry: unknown = map[repoPath]
  return typeof entry === 'string' ? entry : ''
}

export function getDeployCommand(commands: TextMap, repoPath: string): string {
  return repoEntry(commands, repoPath)
}

/** A repository's checks: one command per line, without blank lines and comments. */
export function getVerifyCommands(commands: TextMap, repoPath: string): readonly string[] {
  return repoEntry(commands, repoPath)
    .split(/\r?\n/)
    .map((line) => line.trim())
    .filter((line) => line !== '' && !line.startsWith('#'))
}

/** What agents are told about a repository, or "". */
export function getRepoDescription(descriptions: TextMap, repoPath: string): string {
  return repoEntry(descriptions, repoPath)
}
