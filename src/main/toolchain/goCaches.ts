import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { readIfExists } from '../base/files.ts'
import { findProgram } from '../base/findProgram.ts'

/** Where Go may keep what it builds under any sandbox. */
export const sandboxGoCache = (): string => join(tmpdir(), 'kivo-go-cache')

/** Where the user's own Go keeps what it has built, and the libraries that it has fetched. None without Go. */
export function userGoCaches(): readonly string[] {
  if (!findProgram('go')) return []
  const home = homedir()
  const [cache, settings] =
    process.platform === 'darwin'
      ? [join(home, 'Library/Caches'), join(home, 'Library/Application Support')]
      : [process.env['XDG_CACHE_HOME'] || join(home, '.cache'), process.env['XDG_CONFIG_HOME'] || join(home, '.config')]
  // What "go env -w" writes.
  const written = readIfExists(process.env['GOENV'] || join(settings, 'go/env')) ?? ''
  const setting = (name: string): string | undefined =>
    process.env[name] || new RegExp(`^${name}=(.+)$`, 'm').exec(written)?.[1]
  const [workspace = ''] = (setting('GOPATH') ?? join(home, 'go')).split(':')
  return [setting('GOCACHE') ?? join(cache, 'go-build'), setting('GOMODCACHE') ?? join(workspace, 'pkg/mod')]
}
