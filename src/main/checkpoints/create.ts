/*
 * Takes the bundle of checkpoints that a turn can be undone by: one for each repository that can
 * be captured and, unless the project is itself a repository, a snapshot of its loose files. The
 * scope is found first, then everything is captured under the repositories' locks, and the bundle
 * is assembled and written as the manifest. What stays out is carried along as excluded folders
 * and warnings, and ends up in the coverage as paths barred to the agent. When a step fails after
 * the turn's folder was made, refs, snapshot and folder are removed and the error is passed on.
 */
import { existsSync, mkdirSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { repoScanDepth } from '../../shared/settings.ts'
import { errorText, isDiskFull } from '../../shared/texts.ts'
import type { Project } from '../../shared/types.ts'
import { withSortedRepositoryLocks } from '../base/locks.ts'
import { operationsStopping } from '../base/operationContext.ts'
import { canonicalPath, projectPath, targetAt } from '../base/paths.ts'
import { getProject } from '../db/projects.ts'
import { isNested, nestedRepos, scanRepos } from '../git/repos.ts'
import { gitRefusal } from '../git/plantedSettings.ts'
import { gitWithoutHooks, isRepositoryRoot } from '../git/run.ts'
import { forgetDatabases, keepDatabases } from './databases.ts'
import { keepMarks } from './filtered.ts'
import { assertRepoNotConflicted } from './gitState.ts'
import { type LooseSnapshotManifest, snapshotLooseFiles } from './loose.ts'
import { keepModes } from './modes.ts'
import { keepStaged } from './staged.ts'
import {
  CHECKPOINT_LIFE_MS,
  CHECKPOINT_REF_PREFIX,
  dedupeStrings,
  ensurePrivateDir,
  listed,
  nextCheckpointId,
  resolveStorageRoot,
  writePrivateJson,
} from './storage.ts'
import { buildRepoTree, MAX_UNTRACKED_BYTES, type RepoTreeCapture } from './tree.ts'
import { type CheckpointBundle, CheckpointError, type GitCheckpoint, type LooseCheckpoint } from './types.ts'
import { boundUncoveredPaths, shouldIncludeSymlinkInGuardUncovered } from './uncovered.ts'

interface CreateOptions {
  /**
   * Goes into the ids as well as into createdAt and expiresAt.
   */
  readonly now?: number
  readonly ttlMs?: number
  /** Larger files that git doesn't track stay out. */
  readonly maxUntrackedBytes?: number
  readonly storageDir?: string
  /**
   * With more files than this the snapshot is incomplete, and no loose file is covered.
   */
  readonly maxLooseFiles?: number
  readonly maxLooseBytes?: number
}

/** Remembers the files of a project, so that what an agent does to them can be shown and undone. */
export async function createCheckpoints(
  projectOrId: Project | string,
  options: CreateOptions = {},
): Promise<CheckpointBundle> {
  const project = typeof projectOrId === 'string' ? getProject(projectOrId) : projectOrId
  const { now = Date.now(), ttlMs = CHECKPOINT_LIFE_MS } = options
  if (!targetAt(project.path)?.isDirectory()) {
    throw new CheckpointError(`Project path does not exist or is not a directory: ${project.path}`)
  }
  const projectRoot = canonicalPath(project.path)
  const storageRoot = ensurePrivateDir(resolveStorageRoot(options.storageDir))
  // Comes before the turn's folder is made, so a refusal thrown in there leaves no folder behind.
  const scope = await findScope(project, projectRoot)

  const id = nextCheckpointId(now)
  const folder = join(storageRoot, `turn-${id}`)
  // Without the recursive option this fails if the folder exists, so two bundles can't end up in
  // one.
  mkdirSync(folder, { mode: 0o700 })
  const made: Made = {
    id,
    project,
    manifestPath: join(folder, 'manifest.json'),
    createdAt: now,
    expiresAt: now + ttlMs,
  }
  // These lists and loose stand outside the try, because the catch clears up by what they hold at
  // that moment.
  const captured: Captured[] = []
  const barred: Barred[] = []
  const unkept: string[] = []
  let loose: LooseSnapshotManifest | undefined
  try {
    const places = scope.covered.map(({ path }) => path)
    // Loose files are locked under the project's own path. If the project is a repository, that
    // path is among the places already, provided it is covered.
    await withSortedRepositoryLocks([...places, ...(scope.rootIsRepo ? [] : [projectRoot])], async () => {
      for (const repo of scope.covered) {
        const one = await capture(repo, made, options.maxUntrackedBytes).catch((error: unknown) => {
          // A full disk or a shutdown would stop the other repositories too, so it ends
          // everything. Any other error bars just this one, and the loop goes on.
          if (isDiskFull(error) || operationsStopping()) throw error
          barred.push({ repo, error })
        })
        if (!one) continue
        // Noted before the databases get their second names: should that throw, the catch has to
        // know the ref to delete it.
        captured.push(one)
        unkept.push(
          ...keepDatabases(repo.path, one.databases, folder, one.checkpoint.id).map((path) => join(repo.repo, path)),
        )
      }
      // One of many that is in the middle of a merge, or that git can't read, keeps nobody from the others.
      if (captured.length === 0 && barred[0]) throw barred[0].error
      // With loose left undefined, looseSnapshot becomes false, but there is no warning as there
      // is for an incomplete snapshot.
      if (scope.rootIsRepo) return
      // Repositories whose capture failed are still among the excluded roots, while coveredRoots
      // names just those that have a checkpoint.
      loose = await snapshotLooseFiles(projectRoot, {
        now,
        ttlMs,
        storageDir: storageRoot,
        maxFiles: options.maxLooseFiles,
        maxBytes: options.maxLooseBytes,
        excludedRoots: [...places, ...scope.excluded],
        coveredRoots: captured.map(({ checkpoint }) => checkpoint.repoPath),
        bundleId: id,
        projectId: project.id,
      })
      // The notes about databases are named by checkpoint id, so those of the loose files lie
      // beside those of the repositories in one folder.
      unkept.push(...keepDatabases(projectRoot, loose.databases ?? [], folder, loose.id))
    })
    const bundle = assemble(made, { projectRoot, storageRoot, scope: bar(scope, barred), captured, loose, unkept })
    // Written last, when the refs and files that it names are there.
    writePrivateJson(made.manifestPath, bundle)
    return bundle
  } catch (error) {
    await removeCheckpoints(
      folder,
      captured.map(({ checkpoint }) => checkpoint),
      loose,
    )
    throw error
  }
}

/** For a bundle that nobody will undo anything by. */
export async function discardCheckpoints({ manifestPath, repos, loose }: CheckpointBundle): Promise<void> {
  // Takes the snapshot from loose and not from the list of checkpoints, which leaves out an
  // incomplete one whose folder has to go too.
  await removeCheckpoints(dirname(manifestPath), repos, loose ?? undefined)
}

async function removeCheckpoints(
  folder: string,
  repos: readonly GitCheckpoint[],
  loose: LooseCheckpoint | undefined,
): Promise<void> {
  // Refs that can't be deleted are passed over here, so that they don't keep the folders from
  // being removed.
  for (const { repoPath, ref } of repos) await deleteRefs(repoPath, [ref])
  if (loose) rmSync(loose.storageDir, { recursive: true, force: true })
  // The notes in the turn's folder tell where the second names lie, which can be inside the
  // project when that is on another disk. Once the folder is gone, nobody could find them.
  forgetDatabases(folder)
  rmSync(folder, { recursive: true, force: true })
}

interface CoveredRepo {
  /** Relative to the project. */
  readonly repo: string
  readonly path: string
  /** Known repositories inside it. */
  readonly nested: readonly string[]
}

interface Scope {
  readonly rootIsRepo: boolean
  /**
   * Those to be captured. One whose capture fails stays in this list, but bar adds it to the
   * excluded ones, and the coverage names just those that were captured.
   */
  readonly covered: readonly CoveredRepo[]
  /** Repositories without a checkpoint of their own. */
  readonly excluded: readonly string[]
  /** Why some are, that the user knows nothing of. */
  readonly warnings: readonly string[]
}

/**
 * Which repositories of the project get a checkpoint: neither hidden ones nor those that lie inside another. The user may
 * have made, moved or deleted some a moment ago, so the stored list is not asked.
 */
async function findScope({ path, settings }: Project, projectRoot: string): Promise<Scope> {
  const registered = await scanRepos(projectRoot, repoScanDepth(settings))
  const hidden = (settings.hiddenRepos ?? []).map(normalizeRepoRel)
  const rootIsRepo = await isRepositoryRoot(projectRoot)
  // Hidden repositories count here too, so that a covered one learns of those nested in it.
  const known = dedupeStrings([...registered, ...hidden, ...(rootIsRepo ? ['.'] : [])])
  const locate = (repo: string): string => (repo === '.' ? projectRoot : canonicalPath(projectPath(path, repo)))
  // With a and a/inner registered, a/inner is inside another and a is not. A hidden repository
  // that the scan has found counts as the outer one too, so what lies in it gets no checkpoint
  // either.
  const isInsideAnother = (repo: string): boolean =>
    registered.some((other) => other !== repo && (other === '.' || isNested(repo, [other])))

  const covered: CoveredRepo[] = []
  const excluded: string[] = []
  const warnings: string[] = []
  for (const repo of registered) {
    const folder = locate(repo)
    // In a project that is itself a repository, "." is the only one that can pass.
    if (hidden.includes(repo) || (repo !== '.' && (rootIsRepo || isInsideAnother(repo)))) {
      excluded.push(folder)
      continue
    }
    const refusal = gitRefusal(folder)
    if (refusal !== undefined || !(await isRepositoryRoot(folder))) {
      const reason = refusal ?? `${folder} is no valid git repository, though there is a ".git" in it.`
      // All others count as lying inside this one, so no repository would be left to cover, and
      // the whole bundle is refused. For any other repository a warning is enough.
      if (repo === '.') throw new CheckpointError(reason)
      warnings.push(`The assistant has no access to "${repo}". ${reason}`)
      excluded.push(folder)
      continue
    }
    covered.push({ repo, path: folder, nested: nestedRepos(repo, known) })
  }
  // A hidden repository can lie deeper than the scan goes. It is barred all the same, as long as
  // it exists.
  for (const repo of hidden.filter((path) => !registered.includes(path))) {
    try {
      if (existsSync(locate(repo))) excluded.push(locate(repo))
    } catch {
      // Nothing of the project lies there.
    }
  }
  // Happens when "." is hidden. No loose snapshot is taken then either, so the whole project has
  // to be barred.
  if (rootIsRepo && !covered.some(({ repo }) => repo === '.')) excluded.push(projectRoot)
  return { rootIsRepo, covered, excluded: dedupeStrings(excluded), warnings }
}

interface Barred {
  readonly repo: CoveredRepo
  readonly error: unknown
}

/** What can't be remembered can't be undone, and so is out of the assistant's reach. */
function bar(scope: Scope, barred: readonly Barred[]): Scope {
  const told = barred.map(({ repo, error }) => `The assistant has no access to "${repo.repo}". ${errorText(error)}`)
  return {
    ...scope,
    excluded: [...scope.excluded, ...barred.map(({ repo }) => repo.path)],
    warnings: [...scope.warnings, ...told],
  }
}

/**
 * Makes paths from the settings comparable with those of the scan: "./a/b/" becomes "a/b", and
 * "./" or an empty path becomes ".". Steps inside a path, as in "a/../b", stay as they are.
 */
export function normalizeRepoRel(path: string): string {
  return (
    path
      .replaceAll('\\', '/')
      .replace(/^(?:\.\/+)+/, '')
      .replace(/\/+$/, '') || '.'
  )
}

/** What all checkpoints of one bundle share. */
interface Made {
  readonly id: string
  readonly project: Project
  /**
   * Its folder is the turn's folder, and bundleFolder finds that again through this path.
   */
  readonly manifestPath: string
  readonly createdAt: number
  readonly expiresAt: number
}

interface Captured {
  readonly checkpoint: GitCheckpoint
  /**
   * Links that may have to be barred. Capture can't decide it, since that takes knowledge of the
   * other repositories, so assemble does.
   */
  readonly symlinkCandidates: readonly string[]
  readonly databases: readonly string[]
  /** Filtered files that are too large to be kept. */
  readonly tooLarge: readonly string[]
}

/** Keeps the files of a repository under a new ref. */
async function capture(
  { repo, path, nested }: CoveredRepo,
  { id: bundleId, project, manifestPath, createdAt, expiresAt }: Made,
  maxUntrackedBytes = MAX_UNTRACKED_BYTES,
): Promise<Captured> {
  // Comes first, so that a repository in the middle of a merge is turned away before anything is
  // written for it.
  await assertRepoNotConflicted(path, repo)
  const captured = await buildRepoTree(path, {
    nestedRepos: nested,
    maxUntrackedBytes,
    folder: dirname(manifestPath),
  })
  const { tree, head, headRef, refsDigest, nestedRepos, submodules, uncoveredPaths, symlinkCandidates, databases } =
    captured
  // Differs from the bundle's id, because several repositories share the turn's folder and their
  // notes there are told apart by checkpoint id.
  const id = nextCheckpointId(createdAt)
  await keepModes(path, tree, { id, manifestPath })
  keepStaged({ id, manifestPath }, captured.staged)
  keepMarks({ id, manifestPath }, captured.marks)
  const ref = CHECKPOINT_REF_PREFIX + id
  const commit = await commitTree(path, captured, `kivo chat checkpoint ${id}\ncreatedAt: ${createdAt}`)
  // The last step that can fail, so a failed capture leaves no ref that the clearing up wouldn't
  // know of. Without a ref, git's garbage collection would in time delete the commit and its
  // files.
  await gitWithoutHooks(path, ['update-ref', ref, commit])
  const checkpoint: GitCheckpoint = {
    kind: 'git',
    id,
    bundleId,
    projectId: project.id,
    repo,
    repoPath: path,
    ref,
    commit,
    tree,
    head,
    headRef,
    refsDigest,
    nestedRepos,
    submodules,
    uncoveredPaths,
    manifestPath,
    createdAt,
    expiresAt,
  }
  return { checkpoint, symlinkCandidates, databases, tooLarge: captured.marks.tooLarge.map((file) => join(repo, file)) }
}

async function commitTree(repo: string, { tree, head }: RepoTreeCapture, message: string): Promise<string> {
  // Git makes no commit without a name and an address, and the user may have set none.
  const env = {
    GIT_AUTHOR_NAME: 'kivo',
    GIT_AUTHOR_EMAIL: 'kivo@localhost',
    GIT_COMMITTER_NAME: 'kivo',
    GIT_COMMITTER_EMAIL: 'kivo@localhost',
  }
  // A repository without any commit has no head, so the checkpoint gets no parent. The command
  // writes just a commit object: branch, index and files stay as they are.
  const parent = head === null ? [] : ['-p', head]
  return (await gitWithoutHooks(repo, ['commit-tree', tree, ...parent, '-m', message], { env })).trim()
}

/** Gives those that are still there: one that can't be deleted keeps no other from it. */
export async function deleteRefs(repo: string, refs: readonly string[]): Promise<readonly string[]> {
  if (refs.length === 0) return []
  // With -z, one NUL ends the ref and the second an expected old value. That is left empty, so the
  // ref goes whatever it points to.
  const input = refs.map((ref) => `delete ${ref}\0\0`).join('')
  try {
    // One process for each would hold up the start after some weeks of work.
    await gitWithoutHooks(repo, ['update-ref', '-z', '--stdin'], { input })
    return []
  } catch {
    // Git treats the whole input as one transaction, so one bad ref fails them all. Each is then
    // tried alone, and a single one that fails again is the answer: of three refs with the second
    // one locked, just the second comes back.
    if (refs.length === 1) return refs
    const left: string[] = []
    for (const ref of refs) left.push(...(await deleteRefs(repo, [ref])))
    return left
  }
}

function assemble(
  { id, project, manifestPath, createdAt, expiresAt }: Made,
  found: {
    readonly projectRoot: string
    readonly storageRoot: string
    readonly scope: Scope
    readonly captured: readonly Captured[]
    readonly loose: LooseSnapshotManifest | undefined
    /** Databases without a second name. */
    readonly unkept: readonly string[]
  },
): CheckpointBundle {
  const { projectRoot, storageRoot, captured, loose } = found
  const tooLarge = captured.flatMap((each) => each.tooLarge)
  const coveredRepos = captured.map(({ checkpoint }) => checkpoint.repoPath)
  // False both without a snapshot and with an incomplete one.
  const looseSnapshot = loose?.complete ?? false
  const uncoveredPaths = dedupeStrings([
    ...found.scope.excluded,
    ...captured.flatMap(({ checkpoint }) => checkpoint.uncoveredPaths),
    ...(loose?.uncoveredPaths ?? []),
    ...(loose?.unknownRepos ?? []),
  ])
  const around = { projectRoot, coveredRepos, looseFilesCovered: looseSnapshot, uncoveredPaths }
  const repos = captured.map(({ checkpoint, symlinkCandidates }): GitCheckpoint => {
    // Judged only now, because a link can lead into another repository, and which of them are
    // covered is known once all captures are over.
    const links = symlinkCandidates.filter((link) => shouldIncludeSymlinkInGuardUncovered(link, around))
    return { ...checkpoint, uncoveredPaths: dedupeStrings([...checkpoint.uncoveredPaths, ...links]) }
  })
  // Kept in the bundle even when incomplete, so that its folder can be found and removed. Only a
  // complete one also joins the checkpoints.
  const looseCheckpoint = loose ? withoutFiles(loose) : null
  return {
    id,
    projectId: project.id,
    projectPath: projectRoot,
    manifestPath,
    createdAt,
    expiresAt,
    coverage: {
      roots: [projectRoot],
      repos: coveredRepos,
      forbiddenRoots: [storageRoot],
      uncoveredPaths: boundUncoveredPaths(
        [...uncoveredPaths, ...repos.flatMap((repo) => repo.uncoveredPaths)],
        [projectRoot, ...coveredRepos],
      ),
      looseSnapshot,
    },
    repos,
    loose: looseCheckpoint,
    checkpoints: [...repos, ...(looseCheckpoint?.complete ? [looseCheckpoint] : [])],
    changes: [],
    historyChanges: [],
    warnings: [
      ...found.scope.warnings,
      ...(tooLarge.length > 0
        ? [
            `The assistant has no access to ${listed(tooLarge)}: git filters them, and all together they are too large for Undo.`,
          ]
        : []),
      ...(found.unkept.length > 0
        ? [`Undo can’t bring back databases here, should they be deleted: ${listed(found.unkept)}.`]
        : []),
      ...(loose && !loose.complete
        ? [
            `Loose workspace snapshot incomplete (${loose.limitExceeded ?? 'limit'}); writes outside checkpointed git repositories are blocked.`,
          ]
        : []),
    ],
  }
}

/** The list of files stays in the snapshot's own folder. */
function withoutFiles({
  files: _files,
  unknownRepos: _unknown,
  databases: _databases,
  ...checkpoint
}: LooseSnapshotManifest): LooseCheckpoint {
  // Nothing is lost with the other two: the unknown repositories are already among the uncovered
  // paths, and the databases have their own notes in the turn's folder.
  return checkpoint
}
