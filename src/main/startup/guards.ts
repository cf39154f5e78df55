/** Variables that bind git to one repository, whatever folder it is called in. A git hook or alias that started us leaves them behind. */
const REPOSITORY_VARIABLES = [
  'GIT_DIR',
  'GIT_WORK_TREE',
  'GIT_IMPLICIT_WORK_TREE',
  'GIT_COMMON_DIR',
  'GIT_INDEX_FILE',
  'GIT_OBJECT_DIRECTORY',
  'GIT_ALTERNATE_OBJECT_DIRECTORIES',
  'GIT_PREFIX',
  'GIT_NAMESPACE',
  'GIT_SHALLOW_FILE',
  'GIT_GRAFT_FILE',
  'GIT_REPLACE_REF_BASE',
  'GIT_NO_REPLACE_OBJECTS',
]

export function forgetRepository(env: NodeJS.ProcessEnv): void {
  for (const name of REPOSITORY_VARIABLES) delete env[name]
}

/** One error that nobody caught must not end the application with every agent that works for it. */
export function surviveStrayErrors(): void {
  process.on('unhandledRejection', (reason) => console.error('Unhandled rejection', reason))
  process.on('uncaughtException', (error) => console.error('Uncaught exception', error))
  // The terminal that we were started from may close first.
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => undefined)
}
