import { mkdirSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import type { Env } from '../base/env.ts'
import { readIfExists } from '../base/files.ts'
import { canonicalPath, entryAt, inside, isFolder } from '../base/paths.ts'
import { taskWorktreeOf } from './taskWorktree.ts'

/** What Cargo has built goes to the first, and what it needs for that to the second, unless both are one. The first variable wins. */
const BUILD_FOLDERS = [
  { setting: 'target-dir', variables: ['CARGO_TARGET_DIR', 'CARGO_BUILD_TARGET_DIR'] },
  { setting: 'build-dir', variables: ['CARGO_BUILD_BUILD_DIR'] },
]

interface Settings {
  /** What their relative paths begin with. */
  readonly place: string
  readonly text: string
}

/**
 * A task's worktree lies inside the main checkout, and Cargo takes the settings and workspaces of all folders above the one that it
 * is started in: aliases and flags of the project would hold twice, and its excluded crates belong to the user's workspace. In a
 * build folder that the worktree shares with others, it would take their code for the task's, and the user's "cargo run" the task's.
 */
export function withOwnCargo(folder: string, env: Env): Env {
  const worktree = taskWorktreeOf(folder)
  if (!worktree || !isFolder(worktree.path)) return env
  const path = canonicalPath(worktree.path)
  const home = canonicalPath(env['CARGO_HOME'] || join(homedir(), '.cargo'))
  const own = settingsIn(join(path, '.cargo'))
  const checkout = canonicalPath(worktree.checkout)
  const above = foldersFrom(own.length > 0 ? dirname(checkout) : checkout)
    .map((outer) => join(outer, '.cargo'))
    .filter((outer) => outer !== home)
    .flatMap(settingsIn)
  const settings = [...own, ...above, ...settingsIn(home)]
  const shared = BUILD_FOLDERS.filter(({ setting, variables }) => {
    const chosen = variables.map((name) => env[name]).find(Boolean)
    const place = chosen ? resolve(folder, chosen) : placeIn(settings, setting)
    return place !== undefined && ![path, worktree.path].some((root) => inside(root, place))
  })
  return {
    ...env,
    // No documented setting ends the search. Without what only stands further up, such as a registry, nothing might be built.
    ...(above.some(saysMore) ? {} : { __CARGO_TEST_ROOT: path }),
    ...(shared.length > 0 ? toOwnFolder(path, shared) : {}),
  }
}

function settingsIn(folder: string): readonly Settings[] {
  return ['config', 'config.toml'].flatMap((name) => {
    const text = readIfExists(join(folder, name))
    return text === null ? [] : [{ place: dirname(folder), text }]
  })
}

function foldersFrom(folder: string): readonly string[] {
  return folder === dirname(folder) ? [folder] : [folder, ...foldersFrom(dirname(folder))]
}

/** The nearest settings win. */
function placeIn(settings: readonly Settings[], setting: string): string | undefined {
  const line = new RegExp(`^[^#\\n]*\\b${setting}\\s*=\\s*["'](.+?)["']`, 'm')
  const places = settings.map(({ place, text }) => ({ place, path: line.exec(text)?.[1] }))
  const found = places.find(({ path }) => path !== undefined)
  return found && resolve(found.place, found.path!)
}

/** Than where to build. */
function saysMore({ text }: Settings): boolean {
  return text.replaceAll(/^\s*(?:#.*|\[build\].*|(?:build\.)?(?:target|build)-dir\s*=.*)$/gm, '').trim() !== ''
}

/** Who builds elsewhere needs no ignore rule for it, and one in the build folder would go with "cargo clean". */
function toOwnFolder(worktree: string, shared: typeof BUILD_FOLDERS): Env {
  const own = join(worktree, '.kivo')
  if (!entryAt(own)) {
    mkdirSync(own, { recursive: true })
    writeFileSync(join(own, '.gitignore'), '*\n')
  }
  return Object.fromEntries(shared.map(({ variables }) => [variables[0], join(own, 'target')]))
}
