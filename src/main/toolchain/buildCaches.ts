import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { agentCache } from '../base/env.ts'
import { readIfExists } from '../base/files.ts'
import { findProgram } from '../base/findProgram.ts'

/** Where Go may keep what it builds under any sandbox. */
export const sandboxGoCache = (): string => agentCache('kivo-go-cache')

/** Of the user's programs. */
export const cacheFolder = (): string =>
  process.platform === 'darwin'
    ? join(homedir(), 'Library/Caches')
    : process.env['XDG_CACHE_HOME'] || join(homedir(), '.cache')

/** Where ccache keeps what C and C++ compilers have built. It compiles nothing where it can't write. None before its first use. */
export function compilerCaches(): readonly string[] {
  const settings = process.env['XDG_CONFIG_HOME'] || join(homedir(), '.config')
  const older = join(homedir(), '.ccache')
  const written = [join(older, 'ccache.conf'), join(settings, 'ccache/ccache.conf')].map(
    (file) => /^\s*cache_dir\s*=\s*(.*\S)/m.exec(readIfExists(file) ?? '')?.[1],
  )
  const chosen = process.env['CCACHE_DIR'] || written.find((folder) => folder !== undefined)
  return [chosen ?? (existsSync(older) ? older : join(cacheFolder(), 'ccache'))].filter((folder) => existsSync(folder))
}

/** Where the user's own Go keeps what it has built, and the libraries that it has fetched. None without Go. */
export function userGoCaches(): readonly string[] {
  if (!findProgram('go')) return []
  const home = homedir()
  const settings =
    process.platform === 'darwin'
      ? join(home, 'Library/Application Support')
      : process.env['XDG_CONFIG_HOME'] || join(home, '.config')
  // What "go env -w" writes.
  const written = readIfExists(process.env['GOENV'] || join(settings, 'go/env')) ?? ''
  const setting = (name: string): string | undefined =>
    process.env[name] || new RegExp(`^${name}=(.+)$`, 'm').exec(written)?.[1]
  const [workspace = ''] = (setting('GOPATH') ?? join(home, 'go')).split(':')
  return [setting('GOCACHE') ?? join(cacheFolder(), 'go-build'), setting('GOMODCACHE') ?? join(workspace, 'pkg/mod')]
}
