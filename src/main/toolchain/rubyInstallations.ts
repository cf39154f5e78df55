/*
 * Finds the installed Ruby that answers a request by reading the version managers' folders; no
 * manager is run. The folders are settled from the environment, their entries are collected in
 * order of preference, and the choice relies on that order wherever two are equal. Each result
 * also carries the paths it depends on, so that the caller can tell when a kept answer is
 * outdated.
 */
import { lstatSync, readdirSync, realpathSync } from 'node:fs'
import { join } from 'node:path'
import type { Env } from '../base/env.ts'
import { inside, isFolder, targetAt } from '../base/paths.ts'
import type { RubyRequest } from './rubyRequest.ts'
import { isRubyVersion } from './versionFiles.ts'

/** Version managers; the first one wins where two have the same Ruby. */
const MANAGERS = ['rvm', 'rbenv', 'asdf', 'mise', 'chruby'] as const

type RubyManager = (typeof MANAGERS)[number]

interface RubyManagerDirs {
  readonly rvmRoot: string
  readonly rbenvRoot: string
  readonly asdfRoot: string
  readonly miseRoot: string
  readonly chrubyDirs: readonly string[]
}

/** The Ruby that was chosen for a project. */
export interface ResolvedRuby {
  readonly version: string
  /**
   * What the project wrote, which may be shorter than the version: "3.3" can lead to 3.3.5.
   */
  readonly requested: string
  readonly source: string
  readonly manager: RubyManager
  readonly path: string
  readonly gemset?: string
}

/** A Ruby that no version manager has. The system may have it. */
export interface MissingRuby {
  readonly version: string
  readonly note: string
}

/**
 * Either ruby or missing is set, never both; watched is there in both cases.
 */
interface Selection {
  readonly ruby?: ResolvedRuby
  readonly missing?: MissingRuby
  readonly watched: readonly string[]
}

interface Installation {
  readonly version: string
  readonly manager: RubyManager
  readonly path: string
}

export function getManagerDirs(env: Env, home: string, systemDirs: readonly string[]): RubyManagerDirs {
  // An empty variable counts as unset, hence "||" here and below.
  const dataHome = env['XDG_DATA_HOME'] || join(home, '.local/share')
  return {
    rvmRoot: env['rvm_path'] || join(home, '.rvm'),
    rbenvRoot: env['RBENV_ROOT'] || join(home, '.rbenv'),
    asdfRoot: env['ASDF_DATA_DIR'] || join(home, '.asdf'),
    miseRoot: env['MISE_DATA_DIR'] || join(dataHome, 'mise'),
    chrubyDirs: [join(home, '.rubies'), ...systemDirs],
  }
}

/** The installed Ruby that fits best: exactly the version, else the newest of its line. */
export function resolveInstalledRuby(request: RubyRequest, dirs: RubyManagerDirs): Selection {
  const { installations, watched } = collectInstalledRubies(dirs)
  const exact = installations.filter(({ version }) => version === request.version)
  // The first exact match is from the most preferred manager, because the list is in that order.
  const chosen = exact[0] ?? newestOfLine(installations, request.version)
  if (chosen) {
    const gemset = chosen.manager === 'rvm' ? request.gemset : undefined
    const ruby = { ...chosen, requested: request.version, source: request.source }
    return { ruby: gemset === undefined ? ruby : { ...ruby, gemset }, watched }
  }
  const hint = installHint(request.version, dirs)
  const { version } = request
  const note = `Ruby ${version} requested by ${request.source} is not installed${hint === undefined ? '' : ` (e.g. \`${hint}\`)`}`
  // The hint depends on which of these folders exist, so they are watched too: a new .rbenv can
  // change the note even before it holds a Ruby.
  const roots = [dirs.rvmRoot, dirs.rbenvRoot, dirs.asdfRoot, dirs.miseRoot, ...dirs.chrubyDirs]
  return { missing: { version, note }, watched: [...watched, ...roots] }
}

/** In the order in which they are preferred. */
function collectInstalledRubies(dirs: RubyManagerDirs): {
  readonly installations: readonly Installation[]
  readonly watched: readonly string[]
} {
  const places: readonly (readonly [RubyManager, string])[] = [
    ['rvm', join(dirs.rvmRoot, 'rubies')],
    ['rbenv', join(dirs.rbenvRoot, 'versions')],
    ['asdf', join(dirs.asdfRoot, 'installs/ruby')],
    ['mise', join(dirs.miseRoot, 'installs/ruby')],
    ...dirs.chrubyDirs.map((folder) => ['chruby', folder] as const),
  ]
  const installations: Installation[] = []
  const watched: string[] = []
  for (const [manager, folder] of places) {
    // Noted even if the folder doesn't exist, so that its creation is noticed.
    watched.push(folder)
    for (const name of listFolder(folder)) {
      if (manager === 'rvm' && !name.startsWith('ruby-')) continue
      // "ruby-3.3.0" and "3.3.0" thus become the same version, whichever way a manager names its
      // folders.
      const version = name.replace(/^ruby-/, '')
      const path = join(folder, name)
      if (!isRubyVersion(version) || isAlias(folder, path)) continue
      // Watched before the check, so that an installation still without its program is found once
      // that appears.
      watched.push(join(path, 'bin'), join(path, 'bin/ruby'))
      if (isFile(join(path, 'bin/ruby'))) installations.push({ version, manager, path })
    }
  }
  return { installations, watched }
}

/** "3.3" stands for the newest 3.3.x. */
function newestOfLine(installations: readonly Installation[], wanted: string): Installation | undefined {
  // A full version such as "3.3.1" has no substitute: it is there exactly or it is missing.
  if (!/^\d+\.\d+$/.test(wanted)) return undefined
  // The dot behind the wanted line keeps 3.30.1 out of "3.3". On a tie the earlier one stays, and
  // with it the preferred manager.
  return installations
    .filter(({ version }) => version.startsWith(`${wanted}.`))
    .reduce<Installation | undefined>(
      (best, next) => (best && compareVersions(next.version, best.version) <= 0 ? best : next),
      undefined,
    )
}

/** A release sorts after its previews. */
export function compareVersions(a: string, b: string): number {
  const [first, second] = [parseVersion(a), parseVersion(b)]
  // Numbers decide before tags, so 3.3.6-preview1 is newer than 3.3.5.
  for (let index = 0; index < 3; index++) {
    const difference = first.numbers[index]! - second.numbers[index]!
    if (difference !== 0) return difference
  }
  if (first.tag === second.tag) return 0
  if (first.tag === '') return 1
  if (second.tag === '') return -1
  // Numeric order puts preview10 after preview2. Tags that differ only in leading zeros, like rc1
  // and rc01, are equal to it, so plain text order settles those.
  return first.tag.localeCompare(second.tag, 'en', { numeric: true }) || (first.tag < second.tag ? -1 : 1)
}

function parseVersion(version: string): { readonly numbers: readonly number[]; readonly tag: string } {
  // Only the first "-" ends the numbers; the tag keeps its own. "3.3" becomes 3, 3, 0 with an
  // empty tag.
  const [core = '', ...tag] = version.split('-')
  const parts = core.split('.').map(Number)
  return { numbers: [0, 1, 2].map((index) => parts[index] ?? 0), tag: tag.join('-') }
}

/**
 * Goes by which manager's folder exists, and asks for mise before asdf, unlike the order in which
 * installations are preferred.
 */
function installHint(version: string, dirs: RubyManagerDirs): string | undefined {
  if (isFolder(dirs.rvmRoot)) return `rvm install ${version}`
  if (isFolder(dirs.rbenvRoot)) return `rbenv install ${version}`
  if (isFolder(dirs.miseRoot)) return `mise install ruby@${version}`
  if (isFolder(dirs.asdfRoot)) return `asdf install ruby ${version}`
  return dirs.chrubyDirs.some(isFolder) ? `ruby-install ruby ${version}` : undefined
}

/** A link to another entry of the same folder, or one that can't be examined. */
function isAlias(folder: string, path: string): boolean {
  try {
    // The folder is resolved as well, since it may itself be reached through a link. A link that
    // leads out of it is an installation of its own.
    return lstatSync(path).isSymbolicLink() && inside(realpathSync.native(folder), realpathSync.native(path))
  } catch {
    // A dangling link ends up here, as its real path can't be found.
    return true
  }
}

function listFolder(folder: string): readonly string[] {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}

function isFile(path: string): boolean {
  return targetAt(path)?.isFile() ?? false
}
