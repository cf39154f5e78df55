import { existsSync, lstatSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { gitMetadataDirs } from '../agentGuard/gitMetadata.ts'
import { sha256 } from '../base/digest.ts'
import { canonicalPath, inside } from '../base/paths.ts'

// Git starts the programs that a repository's settings and hooks name, many of them also when it only looks for changes.
// In Agent mode the assistant's commands can make repositories in the project: as soon as we ran git there, they would
// have left their sandbox. So git is started in none that has appeared while the assistant is at work, and afterwards in
// those only whose settings are harmless, or were saved again by the user.

/** Entries that lead git neither to a program nor to another place. Whatever else stands there counts as harmful. */
const HARMLESS = [
  /^core\.(?:repositoryformatversion|filemode|bare|logallrefupdates|ignorecase|precomposeunicode|symlinks) = /i,
  /^core\.(?:autocrlf|eol|safecrlf|quotepath) = /i,
  /^core\.(?:fsmonitor|untrackedcache) = (?:true|false)$/i,
  /^extensions\.(?:objectformat|refstorage) = /i,
  /^user\.(?:name|email) = /i,
  /^(?:remote|submodule)\.[^=]*\.(?:push)?url = (?:(?:https?|ssh|git):\/\/|[\w.-]+@[\w.-]+:)/i,
  /^remote\.[^=]*\.fetch = /i,
  /^submodule\.(?:[^=]*\.)?active = /i,
  /^branch\.[^=]*\.remote = (?:origin|\.)$/i,
  /^branch\.[^=]*\.(?:merge|rebase) = /i,
  /^lfs\.repositoryformatversion = /i,
]

interface Settings {
  readonly harmful: readonly string[]
  /** Stand for them in the store, also where the user moves the repository. */
  readonly marks: readonly string[]
  /** The marks by which they are found there again. */
  readonly knownBy: readonly string[]
}

/** Which git folders each checkout has. No command of the assistant can write in those, whereas the user goes on to. */
type Known = Readonly<Record<string, string>>

export interface PlantedSettings {
  /** Of each folder in which the assistant is at work: the checkouts that it found there. */
  readonly atWork: Readonly<Record<string, Known>>
  /** Marks of the harmful settings that it has left. */
  readonly left: readonly string[]
}

let state: PlantedSettings = { atWork: {}, left: [] }

/** For the store: what is known has to outlive the application. */
export function plantedSettings(): PlantedSettings {
  return state
}

export function recallPlantedSettings(stored: PlantedSettings): void {
  state = stored
}

/** The checkouts are all that there are below the folder, by their real paths. */
export function agentEnters(folder: string, checkouts: readonly string[]): void {
  const own = checkouts.filter((path) => !wasLeft(readSettings(path)))
  const known = Object.fromEntries(own.map((path) => [path, gitFolders(path)]))
  state = { ...state, atWork: { ...state.atWork, [folder]: known } }
}

/** For when none of its processes is left. */
export function agentLeaves(folder: string, checkouts: readonly string[]): void {
  const { [folder]: known = {}, ...atWork } = state.atWork
  const found = checkouts.filter((path) => known[path] !== gitFolders(path)).map(readSettings)
  const marks = found.filter(({ harmful }) => harmful.length > 0).flatMap((settings) => settings.marks)
  state = { atWork, left: [...new Set([...state.left, ...marks])] }
}

export function isAgentAtWork(folder: string): boolean {
  return Object.keys(state.atWork).some((root) => inside(root, folder))
}

/** Why git must not be started in a checkout, in a sentence for the user. */
export function gitRefusal(checkout: string): string | undefined {
  const settings = state.left.length > 0 ? readSettings(checkout) : undefined
  if (settings && wasLeft(settings)) {
    const names = settings.harmful.map((entry) => entry.replace(/ = .*/, '')).join(', ')
    return `The assistant has left a repository in ${checkout} by which git could start any program: see ${names} in its git folder. Remove what you don’t want, or save the file .git/config with any change, such as a comment, if you trust it.`
  }
  const isNew = Object.entries(state.atWork).some(
    ([root, known]) => inside(root, checkout) && known[checkout] !== gitFolders(checkout),
  )
  if (!isNew) return undefined
  return `The repository ${checkout} is new since the assistant began its reply. It can be used when the reply has ended.`
}

function wasLeft({ harmful, knownBy }: Settings): boolean {
  return harmful.length > 0 && knownBy.some((mark) => state.left.includes(mark))
}

function gitFolders(checkout: string): string {
  try {
    return gitMetadataDirs(checkout, 'followed').map(identity).join(' ')
  } catch {
    return ''
  }
}

/** Stays the same wherever a folder is moved, and differs for another one in its place. */
function identity(folder: string): string {
  const { ino, birthtimeMs } = statSync(folder)
  return `${ino}-${birthtimeMs}`
}

function readSettings(checkout: string): Settings {
  const broken = (what: string): Settings => {
    const marks = [sha256(`${identity(checkout)}\n${what}`)]
    return { harmful: [what], marks, knownBy: marks }
  }
  // Where ".git" is broken, git takes the folder itself for a repository that has no checkout.
  if (['HEAD', 'objects'].every((name) => existsSync(join(checkout, name)))) return broken('HEAD')
  try {
    const [own, common = own] = gitMetadataDirs(checkout, 'followed')
    if (own === undefined || common === undefined) return { harmful: [], marks: [], knownBy: [] }
    const hooks = join(common, 'hooks')
    const files = [join(common, 'config'), join(own, 'config.worktree')]
    const text = files.map(readText).join('\n')
    const isOwnFolder = (entry: string): boolean => {
      const [, folder] = /^core\.worktree = (.+)$/i.exec(entry) ?? []
      return folder !== undefined && canonicalPath(resolve(own, folder)) === checkout
    }
    const harmful = [
      ...harmfulEntries(text).filter((entry) => !isOwnFolder(entry)),
      ...(existsSync(hooks) ? readdirSync(hooks) : [])
        .filter((name) => !name.endsWith('.sample'))
        .map((name) => `hooks/${name}`),
    ]
    const lasting = [sha256(identity(own))]
    const untilSaved = [checkout, identity(own)].map((place) => sha256(`${place}\n${text}`))
    const knownBy = [...lasting, ...untilSaved]
    return [own, hooks, ...files].every(isOnlyForGit)
      ? { harmful, marks: untilSaved, knownBy }
      : { harmful: [...harmful, '.git'], marks: lasting, knownBy }
  } catch {
    return broken('.git')
  }
}

/** Whatever else lies in the project can change later, by the user or by other agents, without a thought of git. */
function isOnlyForGit(path: string): boolean {
  const found = lstatSync(path, { throwIfNoEntry: false })
  if (!found) return true
  const isAlone = found.isDirectory() || (found.isFile() && found.nlink === 1)
  return isAlone && /\/\.git(?:\/|$)/.test(path)
}

function readText(file: string): string {
  const found = statSync(file, { throwIfNoEntry: false })
  // Reading a pipe would never end.
  if (found && !found.isFile()) throw new Error(`${file} is no file`)
  return found ? readFileSync(file, 'utf8') : ''
}

/** Each as "section.name.key = value". A line in a form that git itself never writes is harmful as it stands. */
function harmfulEntries(text: string): readonly string[] {
  let section = ''
  const entries = text.split(/\r?\n/).flatMap((line) => {
    if (/^\s*(?:[#;].*)?$/.test(line)) return []
    if (line.startsWith('[')) {
      const [, name, part] = /^\[([a-z]+)(?: "([^"\\=]*)")?\]$/i.exec(line) ?? []
      section = name === undefined ? '' : part === undefined ? name : `${name}.${part}`
      return section === '' ? [line] : []
    }
    const [, key, value] = /^\s*([a-z\d-]+)\s*=\s*(.*)$/i.exec(line) ?? []
    return [key === undefined ? line : `${section}.${key} = ${value}`]
  })
  const harmful = entries.filter((entry) => /["\\]/.test(entry) || !HARMLESS.some((form) => form.test(entry)))
  // Without an address, git takes the name of a remote for a folder.
  const needsOrigin = entries.some((entry) => /^remote\.origin\.|^branch\.[^=]*\.remote = origin$/i.test(entry))
  const hasOrigin = entries.some((entry) => /^remote\.origin\.url = /i.test(entry))
  return needsOrigin && !hasOrigin ? [...harmful, 'remote.origin.url'] : harmful
}
