import { spawnSync } from 'node:child_process'
import { existsSync, readdirSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, isAbsolute, join, relative, resolve } from 'node:path'
import { isCheckout, isGitFolder } from '../base/gitFolders.ts'
import { canonicalPath, entryAt, isFolder } from '../base/paths.ts'
import { PATH_LIMIT, type GuardContext } from './context.ts'
import { linkedReads } from './linkedReads.ts'
import { entryBelow, REGENERABLE_DIRS, within, type AccessKind, type CommandTarget } from './targets.ts'
import { isKivoPrivateTempName, isUnreadableTemp } from './tempRoots.ts'
import { denyFailure, refuse, type GuardVerdict } from './verdict.ts'

/** How long one check may take, with everything it looks into. */
const TIME_LIMIT = 2000

const DEPTH_LIMIT = 256
const PRIVATE_SEGMENTS = new Set(['.git', '.codex', '.claude', '.aws', '.ssh', '.gnupg'])

/**
 * Judges the paths of one tool call. The deadline is a time in milliseconds since the epoch. Never throws: every failure
 * is a denial.
 */
type PathGuard = (targets: readonly CommandTarget[], deadline?: number) => GuardVerdict

/**
 * The judge of the paths of one tool call. It looks up where the places of the context really lie only once, which for
 * thousands of them takes longer than anything else; so it must not outlive the call.
 */
export function pathGuard(context: GuardContext): PathGuard {
  let places: Places | undefined
  return (targets, deadline = Date.now() + TIME_LIMIT) => {
    try {
      const call: Call = { deadline, questions: new Map(), found: new Map(), checkedFolders: new Set(), made: [] }
      for (const { path, cwd, kind } of targets) {
        if (MAKING.includes(kind)) call.made.push(findPlace(resolve(cwd, path), call).place.toLowerCase())
      }
      for (const { path, cwd, kind, ...reach } of targets) {
        if (kind === 'read' && leadsNowhere(path, cwd, call)) continue
        const target = locateTarget(path, cwd, kind, call)
        places ??= locatePlaces(context)
        judge(target, places)
        if (kind !== 'read' || (reach.names ?? reach.search) === undefined) continue
        for (const place of linkedReads(target.physical, reach, deadline)) {
          judge(locateTarget(place, cwd, kind, call), places)
        }
      }
      requireNotIgnored(call)
      return { allow: true }
    } catch (error) {
      return denyFailure(error, 'Path validation failed')
    }
  }
}

export function checkGuardPath(
  path: string,
  context: GuardContext,
  cwd: string,
  kind: AccessKind = 'write',
  deadline?: number,
): GuardVerdict {
  return pathGuard(context)([{ path, cwd, kind }], deadline)
}

/** For each repository the paths of which git has to tell whether it ignores them: all at once, for it starts slowly. */
type Questions = Map<Place, Set<string>>

interface Call {
  readonly deadline: number
  readonly questions: Questions
  /** The paths that were looked up. */
  readonly found: Map<string, Found>
  /** Folders without a repository of their own, each behind the repository that is asked for. */
  readonly checkedFolders: Set<string>
  /** What the call itself puts somewhere, in small letters. */
  readonly made: string[]
}

const MAKING: readonly AccessKind[] = ['write', 'make-directory', 'write-directory']

interface Place {
  /** As the context names it. */
  readonly lexical: string
  readonly canonical: string
}

interface Places {
  readonly roots: readonly Place[]
  /** The longest name first, so that a repository inside another is found before it. */
  readonly repos: readonly Place[]
  readonly forbidden: readonly Place[]
  readonly uncovered: readonly Place[]
  readonly temp: readonly Place[]
  readonly systemTemp: Place
  readonly looseSnapshot: boolean
}

function locatePlaces(context: GuardContext): Places {
  const locate = (path: string): Place => ({ lexical: resolve(path), canonical: canonicalPath(path) })
  return {
    roots: context.roots.map(locate),
    repos: context.repos.toSorted((a, b) => b.length - a.length).map(locate),
    forbidden: context.forbiddenRoots.map(locate),
    uncovered: context.uncoveredPaths.map(locate),
    temp: (context.tempRoots ?? []).map(locate),
    systemTemp: locate(tmpdir()),
    looseSnapshot: context.looseSnapshot,
  }
}

/**
 * One path in the forms that programs may take it for. They differ where ".." follows a symbolic link: the system climbs
 * from where the link leads, a shell that keeps its directory as text climbs from the link.
 */
interface Target {
  readonly path: string
  readonly cwd: string
  readonly kind: AccessKind
  readonly call: Call
  /** "." and ".." removed from the text, links left alone. */
  readonly lexical: string
  /** Where the system finds it. */
  readonly physical: string
  /** Where such a shell finds it. */
  readonly logical: string
  /** As `physical`, but a link at the end is the target itself. */
  readonly entry: string
}

function locateTarget(path: string, cwd: string, kind: AccessKind, call: Call): Target {
  if (path === '' || path.includes('\0') || !isAbsolute(cwd)) refuse('Invalid tool path')
  if (Date.now() > call.deadline) refuse('Guard path validation timed out')
  const lexical = resolve(cwd, path)
  const { physical, entry } = walk(path, cwd, call)
  const logical = lexical === physical ? physical : findPlace(lexical, call).place
  return { path, cwd, kind, call, lexical, physical, entry, logical }
}

/** Follows a path step by step, as the system does. */
function walk(path: string, cwd: string, call: Call): Pick<Target, 'physical' | 'entry'> {
  const text = isAbsolute(path) ? path : `${cwd}/${path}`
  if (text.length > PATH_LIMIT) refuse('Tool path is too long')
  const segments = text.split('/').filter((segment) => segment !== '' && segment !== '.')
  if (segments.length > DEPTH_LIMIT) refuse('Tool path is too deep')
  let physical = '/'
  let entry = '/'
  let isThere = true
  for (const segment of segments) {
    entry = segment === '..' ? dirname(physical) : `${physical === '/' ? '' : physical}/${segment}`
    const next: Found = isThere || segment === '..' ? findPlace(entry, call) : { place: entry, isThere }
    physical = next.place
    isThere = next.isThere
  }
  // With a slash at the end even a command that removes links follows them.
  return { physical, entry: /\/\.?$/.test(text) ? physical : entry }
}

/**
 * Whether no program can read there, for a name is too long or lies below a file. Mostly it is no path at all but a text to
 * print or to search for. With ".." it can lead somewhere all the same: many programs take that out of the text first.
 */
function leadsNowhere(path: string, cwd: string, call: Call): boolean {
  if (path.split('/').includes('..')) return false
  try {
    walk(path, cwd, call)
    return false
  } catch (error) {
    return ['ENAMETOOLONG', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '')
  }
}

interface Found {
  readonly place: string
  readonly isThere: boolean
}

/** The paths of one call have most of their folders in common. */
function findPlace(path: string, { found }: Call): Found {
  const known = found.get(path)
  if (known !== undefined) return known
  const place = canonicalPath(path)
  const result = { place, isThere: existsSync(place) }
  found.set(path, result)
  return result
}

function judge(target: Target, places: Places): void {
  const { path, kind, lexical, physical, logical } = target
  if (kind === 'cwd' && physical !== logical) refuse('Ambiguous logical and physical working directory')
  if (
    places.forbidden.some((place) => blocks(place, target, true)) ||
    places.uncovered.some((place) => blocks(place, target, false))
  ) {
    refuse('Private or uncovered path')
  }
  if (kind === 'read') return requireReadable(target, places)
  if (kind === 'cwd') requireNoBareRepository(target, places)
  if ([path, lexical, physical].some(hasPrivateSegment)) refuse('Git metadata or private configuration')

  const root = places.roots.find(({ canonical }) => within(canonical, physical) && within(canonical, logical))
  if (root) requireCovered(target, root, places)
  else requireScratch(target, places)
  if (kind !== 'cwd') requireExpectedEntry(target, root, places)
}

/** The application's own data in a temporary folder, unless the run works there. */
function requireReadable({ lexical, physical }: Target, places: Places): void {
  if (places.roots.some(({ canonical }) => within(canonical, physical))) return
  const temp = [...places.temp, places.systemTemp].flatMap(bothForms)
  if (temp.some((root) => isUnreadableTemp(root, lexical) || isUnreadableTemp(root, physical))) {
    refuse('kIVO private temp data')
  }
}

/**
 * In a folder that looks like a bare repository, and in all below it, git runs what the settings in there name: ordinary
 * files, which an agent can write.
 */
function requireNoBareRepository({ physical, call: { made } }: Target, { roots, repos }: Places): void {
  const isOneOf = (places: readonly Place[], folder: string): boolean =>
    places.some(({ canonical }) => canonical === folder)
  for (let folder = physical; !isOneOf(repos, folder); folder = dirname(folder)) {
    const holds = (name: string): boolean => {
      const place = join(folder, name)
      const found = entryAt(place)
      return found !== undefined || made.some((path) => within(place.toLowerCase(), path))
    }
    if (holds('HEAD') && (holds('commondir') || (holds('objects') && holds('refs')))) {
      refuse('Uncheckpointed repository boundary')
    }
    if (folder === '/' || isOneOf(roots, folder)) return
  }
}

/** A place blocks what lies in it, and mostly also what holds it. */
function blocks(place: Place, { kind, lexical, physical }: Target, isPrivate: boolean): boolean {
  if (within(place.lexical, lexical) || within(place.canonical, physical)) return true
  if (kind === 'cwd' || (kind === 'read' && !isPrivate)) return false
  return within(lexical, place.lexical) || within(physical, place.canonical)
}

/** Disks of macOS ignore letter case: there ".GIT" is the same folder. */
function hasPrivateSegment(path: string): boolean {
  return path.split('/').some((segment) => PRIVATE_SEGMENTS.has(segment.toLowerCase()))
}

/** Inside the project: a checkpoint must be able to undo the change. */
function requireCovered(target: Target, root: Place, places: Places): void {
  const { kind, physical } = target
  const repository = places.repos.find(({ canonical }) => within(canonical, physical))
  const isNested = (folder: string): boolean =>
    folder !== repository?.canonical &&
    places.roots.some(({ canonical }) => within(canonical, folder)) &&
    (isCheckout(folder) || (!repository && isGitFolder(folder)))
  for (let folder = isFolder(physical) ? physical : dirname(physical); ; folder = dirname(folder)) {
    const checked = `${repository?.canonical ?? ''}\0${folder}`
    if (target.call.checkedFolders.has(checked)) break
    if (isNested(folder)) refuse('Uncheckpointed repository boundary')
    target.call.checkedFolders.add(checked)
    if (folder === '/') break
  }
  if (kind === 'cwd') return
  if (places.roots.some(({ canonical }) => within(physical, canonical))) refuse('Cannot replace a guarded root')
  if ((kind === 'delete' || kind === 'cache') && isRegenerable(physical, root)) return
  if (repository) askWhetherIgnored(target, repository)
  else if (!places.looseSnapshot) refuse('No checkpoint coverage')
}

function isRegenerable(physical: string, root: Place): boolean {
  return relative(root.canonical, physical)
    .split('/')
    .some((segment) => REGENERABLE_DIRS.includes(segment))
}

function askWhetherIgnored({ kind, physical, call: { questions } }: Target, repository: Place): void {
  // Without "./" a name that begins with ":" would be read as a pattern. A pattern for folders needs the slash at the end.
  const path = `./${relative(repository.canonical, physical)}${kind === 'write-directory' ? '/' : ''}`
  questions.set(repository, (questions.get(repository) ?? new Set()).add(path))
}

/** Checkpoints leave out what git ignores. */
function requireNotIgnored({ questions, deadline }: Call): void {
  for (const [repository, paths] of questions) {
    const remaining = deadline - Date.now()
    if (remaining <= 0) refuse('Guard path validation timed out')
    const { status } = spawnSync('git', ['check-ignore', '--no-index', '-z', '--stdin'], {
      cwd: repository.lexical,
      env: Object.fromEntries(Object.entries(process.env).filter(([name]) => !name.startsWith('GIT_'))),
      input: [...paths].join('\0'),
      stdio: ['pipe', 'ignore', 'ignore'],
      timeout: remaining,
      killSignal: 'SIGKILL',
    })
    if (status === 0) refuse('Gitignored path has no checkpoint coverage')
    if (status !== 1) refuse('Cannot establish gitignore coverage')
  }
}

/** Outside the project: only scratch files in a temporary folder, and nothing there that belongs to the application. */
function requireScratch({ kind, lexical, physical, logical }: Target, places: Places): void {
  const forms = [lexical, physical, logical]
  const temp = places.temp.flatMap(bothForms)
  const isScratch = (path: string): boolean =>
    temp.some((root) => within(root, path) && (kind === 'cwd' || path !== root))
  if (!isScratch(physical) || !isScratch(logical)) refuse('Write outside guarded roots')

  const holders = [...temp, ...bothForms(places.systemTemp)]
  if (kind !== 'cwd') {
    const holdsOneOf = (paths: readonly string[]): boolean =>
      paths.some((path) => forms.some((form) => within(form, path)))
    if (holdsOneOf(holders)) refuse('Cannot replace a system temp directory')
    if (holdsOneOf([...places.roots, ...places.repos].flatMap(bothForms))) refuse('Cannot replace a guarded root')
  }
  if (holders.some((root) => forms.some((form) => isKivoPrivateTempName(entryBelow(root, form))))) {
    refuse('kIVO private temp data')
  }
}

function bothForms({ lexical, canonical }: Place): readonly string[] {
  return [lexical, canonical]
}

/** What is there already must fit the kind of access, and everything in a folder must be allowed to change with it. */
function requireExpectedEntry(target: Target, root: Place | undefined, places: Places): void {
  const { kind, physical, entry } = target
  if (kind === 'write-directory') {
    if (!existsSync(physical)) return
    if (!isFolder(physical)) refuse('Expected a directory output target')
    for (const found of readdirSync(physical, { withFileTypes: true })) {
      judgeEntry(join(physical, found.name), found.isDirectory() ? 'write-directory' : 'write', target, places)
    }
    return
  }
  if (!entryAt(entry)?.isDirectory() || kind === 'make-directory') return
  if (kind === 'cache' && root && isRegenerable(physical, root)) return
  if (kind !== 'delete') refuse('Expected a file write target')
  if (root && isRegenerable(physical, root)) return
  for (const name of readdirSync(entry)) judgeEntry(join(entry, name), 'delete', target, places)
}

function judgeEntry(path: string, kind: AccessKind, { cwd, call }: Target, places: Places): void {
  judge(locateTarget(path, cwd, kind, call), places)
}
