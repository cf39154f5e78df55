import { operationsStopping } from '../base/operationContext.ts'
import { inBackground } from '../base/processTurns.ts'
import { gitWithoutHooks, readGit } from '../git/run.ts'
import { settingValues } from '../git/settings.ts'

/** From here on they are worth the time that git takes. */
const LARGE_KIB = 100 * 1024

/**
 * Has git clear up where checkpoints have gone. By itself it begins when there are thousands of objects, and a few large
 * ones would stay for ever. Nobody waits for it.
 */
export function clearUp(repos: readonly string[]): void {
  const collect = async (): Promise<void> => {
    for (const repo of repos) await collectGarbage(repo)
  }
  inBackground(collect).catch((error: unknown) => {
    if (!operationsStopping()) console.error('Git could not clear up after checkpoints', error)
  })
}

export async function collectGarbage(repo: string, large = LARGE_KIB): Promise<void> {
  const [, size = 0] = /^size: (\d+)$/m.exec(await readGit(repo, ['count-objects', '-v'])) ?? []
  // Whoever has switched it off clears up by hand.
  const isOff = (await settingValues(repo, 'gc.auto')).at(-1) === '0'
  if (Number(size) >= large && !isOff) await gitWithoutHooks(repo, ['gc', '--quiet'])
}
