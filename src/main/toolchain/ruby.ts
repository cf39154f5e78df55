import { statSync } from 'node:fs'
import { homedir } from 'node:os'
import { resolve } from 'node:path'
import { targetAt } from '../base/paths.ts'
import type { Env } from '../base/env.ts'
import { buildRubyEnv } from './rubyEnv.ts'
import { getManagerDirs, type MissingRuby, type ResolvedRuby, resolveInstalledRuby } from './rubyInstallations.ts'
import { discoverRequestedRuby } from './rubyRequest.ts'

export interface RubyToolchain {
  readonly env: Env
  /** The project's Ruby, when it asks for one and it is installed. */
  readonly ruby?: ResolvedRuby
  readonly missing?: MissingRuby
}

interface CacheEntry {
  readonly ruby?: ResolvedRuby
  readonly missing?: MissingRuby
  /** What the answer rests on, as it was then. */
  readonly watchers: readonly { readonly path: string; readonly sig: string }[]
}

const MAX_CACHE_ENTRIES = 128

/** The least recently used first. */
const resolutions = new Map<string, CacheEntry>()

/** The environment for commands of a project, with the Ruby that the project asks for. Only reads files; never fails. */
export function withProjectRuby(
  folder: string,
  env: Env,
  { systemRubyDirs = ['/opt/rubies'] }: { readonly systemRubyDirs?: readonly string[] } = {},
): RubyToolchain {
  const start = resolve(folder)
  if (folder === '' || !targetAt(start)?.isDirectory()) return { env }
  const home = resolve(env['HOME'] || homedir())
  const dirs = getManagerDirs(env, home, systemRubyDirs)
  const key = JSON.stringify([start, home, dirs.rvmRoot, dirs.rbenvRoot, dirs.asdfRoot, dirs.miseRoot, systemRubyDirs])

  const known = resolutions.get(key)
  const current = known?.watchers.every(({ path, sig }) => statSig(path) === sig) ? known : undefined
  const { ruby, missing, watchers } =
    current ??
    ((): CacheEntry => {
      const { request, watched } = discoverRequestedRuby(start, home)
      const selection = request ? resolveInstalledRuby(request, dirs) : { watched: [] }
      const paths = new Set([...watched, ...selection.watched])
      return { ...selection, watchers: [...paths].map((path) => ({ path, sig: statSig(path) })) }
    })()
  remember(key, { ...(ruby ? { ruby } : {}), ...(missing ? { missing } : {}), watchers })

  if (ruby) return { env: buildRubyEnv(env, ruby, dirs.rvmRoot), ruby }
  return missing ? { env, missing } : { env }
}

function remember(key: string, entry: CacheEntry): void {
  resolutions.delete(key)
  resolutions.set(key, entry)
  if (resolutions.size > MAX_CACHE_ENTRIES) resolutions.delete(resolutions.keys().next().value!)
}

/** Changes whenever a file is written or a folder gains or loses an entry. */
function statSig(path: string): string {
  try {
    const stat = statSync(path, { bigint: true })
    return [stat.isDirectory() ? 'd' : 'f', stat.ino, stat.size, stat.mtimeNs].join(':')
  } catch {
    return 'missing'
  }
}
