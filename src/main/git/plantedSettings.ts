import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { gitMetadataDirs } from '../agentGuard/gitMetadata.ts'
import { sha256 } from '../base/digest.ts'
import { canonicalPath, entryAt, inside, targetAt } from '../base/paths.ts'
import { shellQuote } from '../base/shellQuote.ts'

// Git starts the programs that a repository's settings and hooks name, many of them also when it only looks for changes.
// In Agent mode the assistant's commands can make repositories in the project: as soon as we ran git there, they would
// have left their sandbox. So git is started in none that has appeared while the assistant is at work, and afterwards in
// those only whose settings are harmless, or stand in the user's own repositories too, or that the user trusts. Who has
// made them can't be told: the user clones and sets up repositories at the same time.

/** Of another computer. Git takes "ext::" and the like for a program, and whatever has no host for a folder. */
const ADDRESS = /(?:(?:https?|ssh|git):\/\/|[\w.-]+@[\w.-]+:|\w[\w.-]*:(?!:|\/\/))/

/** Entries that lead git neither to a program nor to another place. Whatever else stands there counts as harmful. */
const HARMLESS = [
  /^core\.(?:repositoryformatversion|filemode|bare|logallrefupdates|ignorecase|precomposeunicode|symlinks) = /i,
  /^core\.(?:autocrlf|eol|safecrlf|quotepath|sparsecheckout|sparsecheckoutcone|commentchar|excludesfile) = /i,
  /^core\.(?:fsmonitor|untrackedcache) = (?:true|false)$/i,
  /^extensions\.(?:objectformat|refstorage|worktreeconfig|partialclone) = /i,
  /^index\.sparse = /i,
  /^user\.(?:name|email|signingkey) = /i,
  /^(?:commit|tag)\.gpgsign = /i,
  /^gpg\.format = /i,
  /^(?:gui|push|maintenance|rerere)\.[\w-]+ = /i,
  /^diff\.(?:algorithm|renames|colormoved) = /i,
  /^(?:pull|merge|rebase|fetch)\.(?:rebase|ff|conflictstyle|autostash|autosquash|prune) = /i,
  new RegExp(`^(?:remote|submodule)\\.[^=]*\\.(?:push)?url = ${ADDRESS.source}`, 'i'),
  /^remote\.[^=]*\.(?:fetch|prune|tagopt|gh-resolved|promisor|partialclonefilter) = /i,
  /^submodule\.(?:[^=]*\.)?active = /i,
  // Editors note much here.
  /^branch\.[^=]*\.(?!mergeoptions )[\w-]+ = /i,
  /^gitflow\.[^=]+ = /i,
  /^credential\.(?:[^=]*\.)?username = /i,
  /^lfs\.(?:repositoryformatversion|[^=]*\.(?:locksverify|access)) = /i,
  /^filter\.lfs\.(?:clean = git-lfs clean -- %f|smudge = git-lfs smudge -- %f|process = git-lfs filter-process)$/i,
  /^filter\.lfs\.required = true$/i,
  /^hooks\/([\w-]+) = #!\/bin\/sh\ncommand -v git-lfs >\/dev\/null 2>&1 \|\| \{ (?:echo|printf) >&2 "[^"$`]*"; exit 2; \}\ngit lfs \1 "\$@"\n$/,
  /^kivo\.trusted = /i,
]

/** These mean something else in each repository, by where it lies and what its git folder holds. */
const OF_ONE_REPOSITORY =
  /^(?!hooks\/)(?:include|remote\.|submodule\.|.*\.git(?![\w-])|.*git.?(?:common|dir|path))|^[^=]*$/i

interface Settings {
  /** "section.name.key = value", and the hooks with their text. */
  readonly harmful: readonly string[]
  /** Stands for the repository in the store, also where the user moves it, until they say that they trust it. */
  readonly mark: string
  /** Where the settings lie. None where git's files are not as git makes them: then nothing in them says who trusts it. */
  readonly folders: readonly string[]
}

/** Which git folders each checkout has. No command of the assistant can write in those, whereas the user goes on to. */
type Known = Readonly<Record<string, string>>

interface PlantedSettings {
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
  // The user may come to trust one that was left meanwhile. But where git's files are broken, not all of them are closed.
  const closed = checkouts.filter((path) => {
    const settings = readSettings(path)
    return settings.folders.length > 0 || !wasLeft(settings)
  })
  const known = Object.fromEntries(closed.map((path) => [path, gitFolders(path)]))
  state = { ...state, atWork: { ...state.atWork, [folder]: known } }
}

/** For when none of its processes is left. */
export function agentLeaves(folder: string, checkouts: readonly string[]): void {
  const { [folder]: known = {}, ...atWork } = state.atWork
  const isOwn = (path: string): boolean => known[path] === gitFolders(path)
  const own = checkouts
    .filter(isOwn)
    .map(readSettings)
    .filter((settings) => !wasLeft(settings))
  const usual = own.flatMap(({ harmful }) => harmful).filter((entry) => !OF_ONE_REPOSITORY.test(entry))
  // Of new worktrees and submodules: no command of the assistant could write there.
  const closed = own.flatMap(({ folders }) => folders)
  const isClosed = (path: string): boolean => closed.some((place) => inside(place, path))
  const marks = checkouts
    .filter((path) => !isOwn(path))
    .map(readSettings)
    .filter(({ harmful }) => harmful.some((entry) => !usual.includes(entry)))
    .filter(({ folders }) => folders.length === 0 || !folders.every(isClosed))
    .map(({ mark }) => mark)
  state = { atWork, left: [...new Set([...state.left, ...marks])] }
}

export function isAgentAtWork(folder: string): boolean {
  return Object.keys(state.atWork).some((root) => inside(root, folder))
}

/** Why git must not be started in a checkout, in a sentence for the user. */
export function gitRefusal(checkout: string): string | undefined {
  const settings = state.left.length > 0 ? readSettings(checkout) : undefined
  if (settings && wasLeft(settings)) {
    const names = settings.harmful.map((entry) => entry.replace(/ = [^]*/, '')).join(', ')
    const wayOut =
      settings.folders.length > 0
        ? `If you trust it, run \`git -C ${shellQuote(checkout)} config --add kivo.trusted yes\`.`
        : 'Remove it, or make its git folder anew.'
    return `The repository ${checkout} has appeared during a reply of the assistant, and git could start any program: see ${names} in its git folder. ${wayOut}`
  }
  const isNew = Object.entries(state.atWork).some(
    ([root, known]) => inside(root, checkout) && known[checkout] !== gitFolders(checkout),
  )
  if (!isNew) return undefined
  return `The repository ${checkout} is new since the assistant began its reply. It can be used when the reply has ended.`
}

function wasLeft({ harmful, mark }: Settings): boolean {
  return harmful.length > 0 && state.left.includes(mark)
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
  const broken = (what: string): Settings => ({
    harmful: [what],
    mark: sha256(`${identity(checkout)}\n${what}`),
    folders: [],
  })
  // Where ".git" is broken, git takes the folder itself for a repository that has no checkout.
  if (['HEAD', 'objects'].every((name) => existsSync(join(checkout, name)))) return broken('HEAD')
  try {
    const folders = gitMetadataDirs(checkout, 'followed')
    const [own, common = own] = folders
    if (own === undefined || common === undefined) return { harmful: [], mark: '', folders }
    const hooks = join(common, 'hooks')
    const text = [join(common, 'config'), join(own, 'config.worktree')].map(readText).join('\n')
    const isOwnFolder = (entry: string): boolean => {
      const [, folder] = /^core\.worktree = (.+)$/i.exec(entry) ?? []
      return folder !== undefined && canonicalPath(resolve(own, folder)) === checkout
    }
    const entries = entriesOf(text)
    const harmful = [
      ...harmfulEntries(entries).filter((entry) => !isOwnFolder(entry)),
      ...(existsSync(hooks) ? readdirSync(hooks) : [])
        .filter((name) => !name.endsWith('.sample'))
        .map((name) => hookEntry(hooks, name))
        .filter((entry) => !isHarmless(entry)),
      ...([own, common, hooks].every(isOnlyForGit) ? [] : ['.git']),
    ]
    const trusted = entries.filter((entry) => /^kivo\.trusted = /i.test(entry))
    return { harmful, mark: sha256([identity(own), ...trusted].join('\n')), folders }
  } catch {
    return broken('.git')
  }
}

/** Whatever else lies in the project can change later, by the user or by other agents, without a thought of git. */
function isOnlyForGit(folder: string): boolean {
  const isReal = entryAt(folder)?.isDirectory() ?? true
  return isReal && /\/\.git(?:\/|$)/.test(folder)
}

function readText(file: string): string {
  const found = entryAt(file)
  // Reading a pipe would never end, and a link can lead to any file of the project.
  if (found && (!found.isFile() || found.nlink > 1)) throw new Error(`${file} is no file of its own`)
  return found ? readFileSync(file, 'utf8') : ''
}

/** A large one is a program, and would be read again and again. */
const MAX_HOOK_BYTES = 65_536

function hookEntry(folder: string, name: string): string {
  const found = targetAt(join(folder, name))
  return found?.isFile() && found.size <= MAX_HOOK_BYTES
    ? `hooks/${name} = ${readFileSync(join(folder, name), 'utf8')}`
    : `hooks/${name}`
}

/** Each as "section.name.key = value", but a line in a form that git itself never writes as it stands. */
function entriesOf(text: string): readonly string[] {
  let section = ''
  return text.split(/\r?\n/).flatMap((line) => {
    if (/^\s*(?:[#;].*)?$/.test(line)) return []
    if (line.startsWith('[')) {
      const [, name, part] = /^\[([a-z]+)(?: "([^"\\=]*)")?\]$/i.exec(line) ?? []
      section = name === undefined ? '' : part === undefined ? name : `${name}.${part}`
      return section === '' ? [line] : []
    }
    const [, key, value = ''] = /^\s*([a-z\d-]+)\s*=\s*(.*)$/i.exec(line) ?? []
    // Git puts a value with ";" or "#" in quotes.
    return [key === undefined ? line : `${section}.${key} = ${value.replace(/^"([^"\\]*)"$/, '$1')}`]
  })
}

function isHarmless(entry: string): boolean {
  return HARMLESS.some((form) => form.test(entry))
}

/** Names a remote: in the settings of one, or as where a branch or missing files come from. */
const NAMES_REMOTE =
  /^(?:remote\.([^=]*)\.[\w-]+ = |(?:branch\.[^=]*\.(?:push)?remote|extensions\.partialclone) = (.*)$)/i

function harmfulEntries(entries: readonly string[]): readonly string[] {
  const harmful = entries.filter((entry) => /["\\]/.test(entry) || !isHarmless(entry))
  const named = entries.flatMap((entry) => NAMES_REMOTE.exec(entry)?.slice(1).find(Boolean) ?? [])
  const hasAddress = (name: string): boolean =>
    name === '.' ||
    ADDRESS.exec(name)?.index === 0 ||
    entries.some((entry) => entry.startsWith(`remote.${name}.url = `))
  // Without an address, git takes the name of a remote for a folder.
  const folders = new Set(named.filter((name) => !hasAddress(name)))
  return [...harmful, ...Array.from(folders, (name) => `remote.${name}.url`)]
}
