import { dirname } from 'node:path'
import type { Env } from '../base/env.ts'
import { probe } from '../base/processes.ts'
import { sandboxGoCache } from './buildCaches.ts'

const APPLES_DOORS = '/usr/bin'
const XCRUN_LIMIT_MS = 10_000

let realTools: Promise<string | undefined> | undefined

/**
 * What the project's own commands need under the sandbox of macOS: a place where Go may keep what it has built, and Apple's
 * real `git`, `make` and the like. Those in /usr/bin only lead there, and complain each time that the sandbox lets them
 * ask for nothing.
 */
export async function withSandboxTools(env: Env): Promise<Env> {
  const tools = await (realTools ??= findRealTools())
  const folders = (env['PATH'] ?? '').split(':')
  // Not before the user's own: these may have other versions.
  const path = folders.flatMap((folder) => (folder === APPLES_DOORS && tools ? [tools, folder] : [folder]))
  return { ...env, PATH: path.join(':'), GOCACHE: sandboxGoCache() }
}

async function findRealTools(): Promise<string | undefined> {
  const { code, stdout } = await probe('xcrun', ['--find', 'git'], { timeoutMs: XCRUN_LIMIT_MS })
  return code === 0 && stdout.startsWith('/') ? dirname(stdout.trim()) : undefined
}
