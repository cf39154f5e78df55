import { existsSync } from 'node:fs'
import { REPOSITORY_VARIABLES } from '../base/repositoryVariables.ts'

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

/**
 * The path of Node for the programs that we start. Homebrew deletes a version as soon as it has installed the next, also
 * while we run from it, and keeps a link that always leads to the present one.
 */
export function lastingNode(path: string): string {
  const link = path.replace(/\/Cellar\/([^/]+)\/[^/]+\//, '/opt/$1/')
  return existsSync(link) ? link : path
}
