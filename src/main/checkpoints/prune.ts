/*
 * Finds the checkpoints that are too old or too many and deletes their refs, their loose snapshots
 * and the bundle folders that describe them. The checkpoints that chat turns count on are loaded
 * once, and refs and folders are matched with them by name, so that a turn gives up its Undo
 * before its data goes. Git refs and loose snapshots come first, because the bundle step relies on
 * which turns have lost something by then. Nearly all steps collect their failures, so that one
 * broken repository doesn't keep the others from being pruned. Checkpoints of removed projects are
 * found through the manifests in the storage folder instead.
 */
import { existsSync, lstatSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { asRecord, type JsonRecord, listOf } from '../../shared/json.ts'
import { repoScanDepth } from '../../shared/settings.ts'
import type { Project } from '../../shared/types.ts'
import { withRepositoryLock } from '../base/locks.ts'
import { canonicalPath, projectPath } from '../base/paths.ts'
import { listTurnCheckpoints, listUndone, setChatTurnCheckpoints, setUndoneFolder } from '../db/chatMessages.ts'
import { listProjects } from '../db/projects.ts'
import { emit } from '../events.ts'
import { inEach } from '../git/inEach.ts'
import { scanRepos } from '../git/repos.ts'
import { commonGitDir, isRepositoryRoot, mayHaveRefs, readGit } from '../git/run.ts'
import { bundleFolder } from './bundle.ts'
import { clearUp } from './collect.ts'
import { deleteRefs, normalizeRepoRel } from './create.ts'
import { forgetDatabases } from './databases.ts'
import { groupBy } from '../base/grouped.ts'
import { forgetHistories } from './looseHistory.ts'
import {
  CHECKPOINT_LIFE_MS,
  CHECKPOINT_REF_PREFIX,
  createdAtFromCheckpointId,
  dedupeStrings,
  resolveStorageRoot,
} from './storage.ts'
import { isTurnCheckpoint, type PruneResult, type TurnCheckpoint } from './types.ts'
import { removeUndone } from './undone.ts'

interface PruneOptions {
  readonly now?: number
  readonly ttlMs?: number
  /**
   * Counts for a single worktree, a single loose root, or the bundles of a single project.
   */
  readonly maxPerRepo?: number
  readonly storageDir?: string
  /** Leaves all other projects alone. */
  readonly projectId?: string
}

const MAX_PER_REPO = 50

/** Removes checkpoints that are too old or too many, after the turns that rely on them have given up their Undo. */
export async function pruneCheckpoints(options: PruneOptions = {}): Promise<PruneResult> {
  const { now = Date.now(), ttlMs = CHECKPOINT_LIFE_MS, maxPerRepo = MAX_PER_REPO, projectId } = options
  // Must be the real path: the folder names built from it are compared with the resolved storage
  // folders of the turns' checkpoints.
  const storageRoot = canonicalPath(resolveStorageRoot(options.storageDir))
  const stored = readStored()
  const errors: string[] = []
  const attempt = async (what: string, work: () => Promise<void>): Promise<void> => {
    try {
      await work()
    } catch (error) {
      errors.push(`Failed ${what}: ${(error as Error).message}`)
    }
  }
  const inScope = (owner: { readonly projectId: string | undefined }): boolean =>
    projectId === undefined || owner.projectId === projectId
  // Worktrees share one list of refs, so their limits are added up: with 50 for each, two
  // worktrees may keep 100 refs together.
  const select = (kept: readonly Kept[], places = 1): readonly Kept[] =>
    outdated(kept, { now, ttlMs, maxPerRepo: maxPerRepo * places })

  if (projectId === undefined) {
    await attempt('removing checkpoints of removed projects', () => removeOrphanedCheckpoints(storageRoot))
  }
  const projects = listProjects().filter(({ id }) => inScope({ projectId: id }))
  const ofGit = stored.owners.filter(({ checkpoint }) => checkpoint.kind === 'git')
  // Owners of all projects are grouped here, even when only one project is pruned. Two projects
  // can share a repository, and a ref that goes is lost to the turns of both.
  const ownersByStore = groupBy(ofGit, ({ place }) => storeOf(place))
  // The scan of the projects adds repositories that no turn points to any more but that may still
  // hold refs.
  const places = dedupeStrings([
    ...ofGit.filter(inScope).map(({ place }) => place),
    ...(await repositoriesOf(projects)),
  ])
  // Worktrees have their refs in common.
  const placesByStore = groupBy(places, storeOf)
  const listed = await listRefsOfMany([...placesByStore.values()].map(([repo]) => repo!))
  const cleared: string[] = []
  let prunedRefs = 0
  for (const [store, worktrees] of placesByStore) {
    const repo = worktrees[0]!
    const owners = ownersByStore.get(store) ?? []
    await attempt(`pruning refs in ${repo}`, async () => {
      // No refs can be listed or deleted here, so the turns just give up what is outdated by their
      // own records.
      if (!(await isRepositoryRoot(repo))) return stored.invalidate(select(owners.map(keptOwner)))
      if (owners.length === 0 && !mayHaveRefs(repo, CHECKPOINT_REF_PREFIX)) return
      const judge = (refs: readonly Ref[]): { readonly old: readonly Kept[]; readonly missing: readonly Kept[] } => {
        const names = new Set(refs.map(({ name }) => name))
        // A ref that is already missing takes up no room, so it is judged by age alone and doesn't
        // push others over the limit.
        const missing = owners.filter(({ name }) => !names.has(name)).map(keptOwner)
        return {
          old: select(withOwners(refs, owners), worktrees.length),
          missing: outdated(missing, { now, ttlMs, maxPerRepo: Infinity }),
        }
      }
      // A first look without the lock, which spares most of the work where nothing is due. Where
      // the joint listing gave no answer, the code goes on and asks again.
      const seen = listed.get(repo)
      if (seen && Object.values(judge(seen)).every(({ length }) => length === 0)) return
      await withRepositoryLock(repo, async () => {
        // Refs may have come or gone since the first look, so the decision is made anew while the
        // lock is held.
        const { old, missing } = judge(await listRefs(repo))
        // Has to come before the deletion: should git fail halfway, no turn offers an Undo whose
        // ref is gone.
        stored.invalidate([...old, ...missing])
        const left = await deleteRefs(
          repo,
          old.map(({ name }) => name),
        )
        // `left` holds the refs that could not be deleted: of 5 old ones with 1 left, 4 are
        // counted.
        prunedRefs += old.length - left.length
        if (old.length > left.length) cleared.push(repo)
      })
    })
  }

  // Stays empty if the storage can't be read; the loose roots are then known from the turns alone.
  let folders: readonly StoredFolder[] = []
  await attempt('reading private checkpoint storage', async () => {
    folders = readFolders(storageRoot, ttlMs)
  })
  const loose = folders.filter(({ kind }) => kind === 'loose')
  const ofLoose = stored.owners.filter(({ checkpoint }) => checkpoint.kind === 'loose')
  const looseRoots = dedupeStrings([
    ...ofLoose.filter(inScope).map(({ place }) => place),
    ...loose.filter(inScope).map(({ place }) => place),
  ])
  let prunedLooseSnapshots = 0
  for (const root of looseRoots) {
    await attempt(`pruning loose snapshots for ${root}`, async () => {
      const prune = (): void => {
        const owners = ofLoose.filter(({ place }) => place === root)
        const here = loose.filter(({ place }) => place === root)
        const names = new Set(here.map(({ name }) => name))
        const missing = owners.filter(({ name }) => !names.has(name)).map(keptOwner)
        // Unlike missing refs, missing snapshots do count towards the limit here, together with
        // the folders that exist.
        const old = select([...withOwners(here, owners), ...missing])
        stored.invalidate(old)
        for (const { name } of old.filter((kept) => names.has(kept.name))) {
          rmSync(name, { recursive: true, force: true })
          prunedLooseSnapshots += 1
        }
      }
      // This place is a mere label for folders without a known root, so there is nothing to lock.
      if (root === UNKNOWN) prune()
      else await withRepositoryLock(root, prune)
    })
  }

  // Read only now, after refs and snapshots have been pruned. A bundle that lost its ref in one
  // repository but still serves a turn elsewhere is retained; one that nobody counts on any more
  // is free to go.
  const retained = new Set(stored.activeBundleFolders())
  // A shared ref may have cost a turn of another project its checkpoint, so dropped folders are
  // taken even when they are out of scope.
  const bundles = folders.filter(
    (folder) =>
      folder.kind === 'turn' && !retained.has(folder.name) && (inScope(folder) || stored.dropped.has(folder.name)),
  )
  const groups = groupBy(bundles, (bundle) => bundle.projectId ?? bundle.place)
  for (const group of groups.values()) {
    const old = new Set(select(withOwners(group, [])).map(({ name }) => name))
    for (const { name } of group) {
      // A dropped folder goes whatever its age; the others go only when they are outdated within
      // their group.
      if (!stored.dropped.has(name) && !old.has(name)) continue
      await attempt(`removing ${name}`, async () => {
        forgetDatabases(name)
        rmSync(name, { recursive: true, force: true })
      })
    }
  }
  for (const { id, path } of projects.filter((project) => existsSync(project.path))) {
    await attempt(`removing what was undone in ${path}`, async () => {
      removeUndone(path, now - ttlMs)
      // Looks at what is really on disk, so messages also forget folders that disappeared in some
      // other way.
      const lost = listUndone(id).filter(({ undoneFolder }) => !existsSync(join(path, undoneFolder!)))
      for (const message of lost) emit.chatChanged(setUndoneFolder(message.id, null)!)
    })
  }
  clearUp(cleared)
  return { prunedRefs, prunedLooseSnapshots, invalidatedMessages: [...stored.invalidated], errors }
}

/**
 * Removes the checkpoints of projects that are gone, also from the repositories: they hold copies of files that git does
 * not track.
 */
export async function removeOrphanedCheckpoints(storageRoot = canonicalPath(resolveStorageRoot())): Promise<void> {
  const projects = new Set(listProjects().map(({ id }) => id))
  forgetHistories(projects)
  // Folders whose manifest names no project are left to pruning by age and number, since nobody
  // can tell whether their project is gone.
  const orphaned = readFolders(storageRoot, CHECKPOINT_LIFE_MS).filter(
    ({ projectId }) => projectId !== undefined && !projects.has(projectId),
  )
  const refs = groupBy(
    orphaned.flatMap(({ name }) => refsOf(name)),
    ([repo]) => repo,
  )
  const left = new Set<string>()
  const cleared: string[] = []
  for (const [repo, entries] of refs) {
    // Refs of a repository that is gone are not counted as left, so they don't hold back the
    // removal of the folder that lists them.
    if (!(await isRepositoryRoot(repo))) continue
    cleared.push(repo)
    const names = entries.map(([, ref]) => ref)
    for (const ref of await withRepositoryLock(repo, () => deleteRefs(repo, names))) left.add(ref)
  }
  clearUp(cleared)
  for (const { name } of orphaned) {
    // It tells the next start what is still to be deleted.
    if (refsOf(name).some(([, ref]) => left.has(ref))) continue
    forgetDatabases(name)
    rmSync(name, { recursive: true, force: true })
  }
  // Thrown last, so that everything that could be removed is gone by then. The folders kept above
  // let a later call try these refs again.
  if (left.size > 0) throw new Error(`Git could not delete ${[...left].join(', ')}`)
}

/** The checkpoints in repositories that a bundle consists of. */
function refsOf(bundle: string): readonly (readonly [repo: string, ref: string])[] {
  return listOf(readManifest(bundle)['repos']).flatMap((entry) => {
    const { repoPath, ref } = asRecord(entry)
    // The names come from a file and are handed on for deletion, so refs outside the checkpoint
    // prefix are left out.
    const isOurs = typeof repoPath === 'string' && typeof ref === 'string' && ref.startsWith(CHECKPOINT_REF_PREFIX)
    return isOurs ? [[repoPath, ref] as const] : []
  })
}

/** A checkpoint that a chat turn still counts on. */
interface Owner {
  readonly messageId: string
  readonly projectId: string
  readonly checkpoint: TurnCheckpoint
  /** The real path of its repository or loose root. */
  readonly place: string
  /** Its ref, or its snapshot's folder. */
  readonly name: string
}

/** Something that takes up room, with all that would lose their Undo with it. */
interface Kept {
  readonly name: string
  readonly id: string
  /** 0 when nobody knows. */
  readonly createdAt: number
  /** 0 when only its age counts. */
  readonly expiresAt: number
  readonly owners: readonly Owner[]
}

const keptOwner = (owner: Owner): Kept => {
  const { id, createdAt, expiresAt } = owner.checkpoint
  return {
    name: owner.name,
    id,
    createdAt: createdAt || (createdAtFromCheckpointId(id) ?? 0),
    expiresAt,
    owners: [owner],
  }
}

/**
 * Joins what was found with the turns that use it. The latest dates win: if two turns share a ref
 * and expire at 100 and 200, it expires at 200. Without owners an entry keeps its own dates.
 */
function withOwners(found: readonly Omit<Kept, 'owners'>[], owners: readonly Owner[]): readonly Kept[] {
  const byName = groupBy(owners, ({ name }) => name)
  return found.map((entry) => {
    const own = (byName.get(entry.name) ?? []).map(keptOwner)
    if (own.length === 0) return { ...entry, owners: [] }
    return {
      ...entry,
      createdAt: Math.max(entry.createdAt, ...own.map(({ createdAt }) => createdAt)),
      expiresAt: Math.max(...own.map(({ expiresAt }) => expiresAt)),
      owners: own.flatMap((kept) => kept.owners),
    }
  })
}

/** What has lived its time, and of the rest whatever comes after the newest. */
function outdated(
  kept: readonly Kept[],
  { now, ttlMs, maxPerRepo }: { readonly now: number; readonly ttlMs: number; readonly maxPerRepo: number },
): readonly Kept[] {
  // Either date is enough, and 0 never makes an entry old. With `now` 100 and `ttlMs` 30, one
  // created at 70 is old and one at 71 is not.
  const isOld = ({ createdAt, expiresAt }: Kept): boolean =>
    (expiresAt > 0 && expiresAt <= now) || (createdAt > 0 && createdAt <= now - ttlMs)
  // Entries of unknown age sort last, so they are the first to go beyond the limit; equal times
  // are ordered by id to keep the choice stable. With a limit of 2, creation times 5, 9 and 7 lose
  // the 5.
  const newestFirst = kept
    .filter((entry) => !isOld(entry))
    .toSorted((a, b) => b.createdAt - a.createdAt || (a.id < b.id ? 1 : -1))
  // A limit of Infinity makes the slice empty, which leaves just the old ones.
  return [...kept.filter(isOld), ...newestFirst.slice(maxPerRepo)]
}

interface Stored {
  readonly owners: readonly Owner[]
  /** Messages that have lost a checkpoint, and the bundle folders of those. */
  readonly invalidated: ReadonlySet<string>
  readonly dropped: ReadonlySet<string>
  readonly invalidate: (kept: readonly Kept[]) => void
  /**
   * A function and not a list, because the answer shrinks with each call of `invalidate`.
   */
  readonly activeBundleFolders: () => readonly string[]
}

/** The checkpoints of all chat turns. They are given up here before anything that they point to is deleted. */
function readStored(): Stored {
  const active = new Map<string, readonly TurnCheckpoint[]>()
  const owners: Owner[] = []
  for (const { messageId, projectId, checkpoints } of listTurnCheckpoints()) {
    const alive = checkpoints
      .filter((checkpoint: unknown) => isTurnCheckpoint(checkpoint))
      .filter(({ expiresAt }) => expiresAt > 0)
    active.set(messageId, alive)
    for (const checkpoint of alive) {
      // The name must be spelled exactly as `listRefs` and `readFolders` spell it, or the
      // checkpoint would look missing.
      const [place, name] =
        checkpoint.kind === 'git'
          ? [safeCanonical(checkpoint.repoPath), checkpoint.ref]
          : [safeCanonical(checkpoint.rootPath), safeCanonical(checkpoint.storageDir)]
      owners.push({ messageId, projectId, checkpoint, place, name })
    }
  }
  const invalidated = new Set<string>()
  const dropped = new Set<string>()
  const invalidate = (kept: readonly Kept[]): void => {
    // Grouped so that a message that loses several checkpoints at once is written and announced
    // once.
    const lost = groupBy(
      kept.flatMap((entry) => entry.owners),
      ({ messageId }) => messageId,
    )
    for (const [messageId, entries] of lost) {
      const ids = new Set(entries.map(({ checkpoint }) => checkpoint.id))
      const remaining = (active.get(messageId) ?? []).filter(({ id }) => !ids.has(id))
      // Later calls start from what is left. If a turn loses its ref first and its snapshot
      // afterwards, the second write would otherwise bring the first checkpoint back.
      active.set(messageId, remaining)
      const message = setChatTurnCheckpoints(messageId, remaining)
      invalidated.add(messageId)
      for (const { checkpoint } of entries) dropped.add(bundleFolder(checkpoint))
      if (message) emit.chatChanged(message)
    }
  }
  return {
    owners,
    invalidated,
    dropped,
    invalidate,
    activeBundleFolders: () => [...active.values()].flat().map(bundleFolder),
  }
}

/** What tells repositories apart that have refs of their own. */
function storeOf(repo: string): string {
  try {
    return commonGitDir(repo)
  } catch {
    // A repository that can't be resolved counts as a store of its own, under its path.
    return repo
  }
}

function safeCanonical(path: string): string {
  try {
    return canonicalPath(path)
  } catch {
    return path
  }
}

async function repositoriesOf(projects: readonly Project[]): Promise<readonly string[]> {
  const found: string[] = []
  for (const { path, settings } of projects) {
    if (!existsSync(path)) continue
    for (const repo of settings.repos ?? (await scanRepos(path, repoScanDepth(settings)))) {
      try {
        const folder = canonicalPath(projectPath(path, normalizeRepoRel(repo)))
        if (existsSync(folder)) found.push(folder)
      } catch {
        // It lies outside the project by now.
      }
    }
  }
  return found
}

type Ref = Omit<Kept, 'owners'>

/**
 * A NUL byte can't occur in a ref name, so it separates the name from the date without doubt.
 */
const REF_FORMAT = '--format=%(refname)%00%(committerdate:unix)'

async function listRefs(repo: string): Promise<readonly Ref[]> {
  return parseRefs(await readGit(repo, ['for-each-ref', REF_FORMAT, CHECKPOINT_REF_PREFIX]))
}

/** Few have anything to prune, and a process for each would hold up the start. Some may be missing. */
async function listRefsOfMany(repos: readonly string[]): Promise<ReadonlyMap<string, readonly Ref[]>> {
  const holding: string[] = []
  for (const repo of repos)
    if ((await isRepositoryRoot(repo)) && mayHaveRefs(repo, CHECKPOINT_REF_PREFIX)) holding.push(repo)
  // The answers are matched to `holding` by position, so the order of that list must not change in
  // between.
  const answers = await inEach(holding, `git for-each-ref '${REF_FORMAT}' ${CHECKPOINT_REF_PREFIX}`)
  return new Map(
    holding.flatMap((repo, at) => {
      const { code, output = '' } = answers[at] ?? {}
      return code === 0 ? [[repo, parseRefs(output)] as const] : []
    }),
  )
}

function parseRefs(output: string): readonly Ref[] {
  const lines = output.split('\n').filter(Boolean)
  return lines.map((line) => {
    const [name = '', seconds] = line.split('\0')
    const id = name.slice(CHECKPOINT_REF_PREFIX.length)
    // The time in the id comes first, then the commit date, turned from seconds into milliseconds;
    // an unreadable date becomes 0. A ref knows no expiry, so that stays 0 until an owner supplies
    // one.
    return { name, id, createdAt: createdAtFromCheckpointId(id) ?? (Number(seconds) * 1000 || 0), expiresAt: 0 }
  })
}

const UNKNOWN = 'unknown'

interface StoredFolder extends Omit<Kept, 'owners'> {
  readonly kind: 'loose' | 'turn'
  /** The real path of the folder that it belongs to, as far as it is known. */
  readonly place: string
  readonly projectId: string | undefined
}

function readFolders(storageRoot: string, ttlMs: number): readonly StoredFolder[] {
  if (!existsSync(storageRoot)) return []
  return readdirSync(storageRoot).flatMap((entry): readonly StoredFolder[] => {
    // "loose-abc" gives the kind "loose" and the id "abc". Other names leave the kind undefined
    // and are skipped, as are links, which `lstatSync` doesn't follow.
    const [, kind, id = ''] = /^(loose|turn)-(.*)$/.exec(entry) ?? []
    const name = join(storageRoot, entry)
    if ((kind !== 'loose' && kind !== 'turn') || !lstatSync(name).isDirectory()) return []
    const manifest = readManifest(name)
    const text = (field: string): string | undefined => {
      const value = manifest[field]
      return typeof value === 'string' ? value : undefined
    }
    const time = (field: string): number | undefined => {
      const value = manifest[field]
      return typeof value === 'number' ? value : undefined
    }
    // Stands in for dates that the manifest lacks. If the id holds no time either, both dates are
    // 0 and the folder can go only by number.
    const born = createdAtFromCheckpointId(id) ?? 0
    const place = text('rootPath') ?? text('projectPath')
    return [
      {
        kind,
        id,
        name,
        createdAt: time('createdAt') ?? born,
        expiresAt: time('expiresAt') ?? (born && born + ttlMs),
        place: place === undefined ? UNKNOWN : safeCanonical(place),
        projectId: text('projectId'),
      },
    ]
  })
}

/**
 * A missing or broken manifest reads as an empty record, so its folder is still listed and can be
 * pruned by the time in its name.
 */
function readManifest(folder: string): JsonRecord {
  try {
    return asRecord(JSON.parse(readFileSync(join(folder, 'manifest.json'), 'utf8')))
  } catch {
    return {}
  }
}
