import { errorText, withoutLogins } from '../../../shared/texts.ts'
import { projectPath } from '../../base/paths.ts'
import { pushDestination } from '../../git/repoActions.ts'
import { repoStatus } from '../../git/repos.ts'
import { git, GitError, NO_HOOKS, READ_ONLY_ENV, readGit, runGit } from '../../git/run.ts'

/** All that "push" would do now. */
interface PushPlan {
  readonly branch: string
  readonly upstream: string | null
  readonly remote: string
  /** As git uses them, with a login where they hold one: not for anybody's eyes. */
  readonly urls: readonly string[]
  readonly updates: readonly PushUpdate[]
  /** Submodules that git pushes first, as the user has set it. */
  readonly submodules: readonly PushedSubmodule[]
}

interface PushedSubmodule {
  readonly path: string
  readonly commits: string
}

export interface PushUpdate {
  readonly url: string
  /** Empty when the remote branch is deleted. */
  readonly source: string
  readonly target: string
  readonly sourceOid: string | null
  /** Null when the remote has no such ref yet. */
  readonly targetOid: string | null
  readonly flag: string
  /** One line each. */
  readonly commits: string
  /** What a forced update takes from the remote, in the same way. */
  readonly removed: string
}

const BRANCHES = 'refs/heads/'

export function pushPlan(folder: string): Promise<PushPlan> {
  // Git's errors begin with the command, and so with the address. That is why the error itself goes no further, either.
  return makePlan(folder).catch((error: unknown) => {
    throw new Error(withoutLogins(errorText(error)))
  })
}

async function makePlan(folder: string): Promise<PushPlan> {
  const { error, branch, upstream } = await repoStatus(folder)
  if (error !== undefined) throw new Error(error)
  if (branch === null) throw new Error('Push requires a checked-out branch')
  const { remote, args } = await pushDestination(folder, branch)
  if (remote === '.') throw new Error('Push requires a remote repository')
  // Git knows no remote by its address.
  const urls = lines(await readGit(folder, ['remote', 'get-url', '--push', '--all', remote]).catch(() => remote))
  const rehearsal = ['push', '--dry-run', '--porcelain', '--no-verify', ...args]
  const { ok, stdout, stderr, failure } = await runGit(folder, [...NO_HOOKS, ...rehearsal])
  // A refused update is told on standard output like the others.
  if (!ok && stdout === '') throw new GitError(`git push failed in ${folder}: ${stderr.trim() || failure}`)
  const planned = parseRehearsal(stdout, urls)
  const remoteRefs = new Map<string, ReadonlyMap<string, string>>()
  for (const url of new Set(urls)) remoteRefs.set(url, await listRefs(folder, url))
  const updates: PushUpdate[] = []
  for (const update of planned) {
    updates.push(await completed(folder, remote, update, remoteRefs.get(update.url) ?? new Map()))
  }
  const refused = updates.find(({ flag }) => flag === '!')
  if (refused) {
    const { target } = refused
    throw new Error(`The push would be refused: ${target} is rejected while the remote has commits that yours lacks.`)
  }
  const submodules: PushedSubmodule[] = []
  for (const [, path = ''] of stderr.matchAll(/^Pushing submodule '(.*)'$/gm)) {
    submodules.push({ path, commits: await listCommits(projectPath(folder, path), ['HEAD', '--not', '--remotes']) })
  }
  return { branch, upstream, remote, urls, updates, submodules }
}

type PlannedUpdate = Pick<PushUpdate, 'url' | 'source' | 'target' | 'flag'>

/** Git hides logins in what it prints, so that only the order tells which address is meant. */
function parseRehearsal(output: string, urls: readonly string[]): readonly PlannedUpdate[] {
  const updates: PlannedUpdate[] = []
  let destinations = 0
  for (const line of output.split('\n')) {
    if (line.startsWith('To ')) destinations += 1
    const [, flag, source, target] = /^([ =*+!-])\t([^:\t]*):([^\t]+)\t/.exec(line) ?? []
    if (flag === undefined || source === undefined || target === undefined) continue
    const url = urls[destinations - 1]
    if (url === undefined) throw new Error('Unable to resolve push destination')
    updates.push({ url, source, target, flag })
  }
  if (updates.length === 0 || destinations !== urls.length) throw new Error('Unable to resolve the complete push plan')
  return updates
}

async function listRefs(folder: string, url: string): Promise<ReadonlyMap<string, string>> {
  const listed = lines(await readGit(folder, ['ls-remote', '--refs', '--', url]))
  return new Map(listed.map((line) => line.split('\t') as [string, string]).map(([oid, ref]) => [ref, oid]))
}

async function completed(
  folder: string,
  remote: string,
  { url, source, target, flag }: PlannedUpdate,
  remoteRefs: ReadonlyMap<string, string>,
): Promise<PushUpdate> {
  const targetOid = remoteRefs.get(target) ?? null
  const sourceOid = source === '' ? null : await objectId(folder, source)
  const update = { url, source, target, sourceOid, targetOid, flag, commits: '', removed: '' }
  if (sourceOid === null || sourceOid === targetOid) return update
  const from = await objectId(folder, `${sourceOid}^{commit}`)
  if (targetOid === null) return { ...update, commits: await listCommits(folder, [from], heldBy(remote, remoteRefs)) }
  const known = await objectId(folder, `${targetOid}^{commit}`).catch(fetchFirst)
  const commits = await listCommits(folder, [from, `^${known}`])
  return { ...update, commits, removed: flag === '+' ? await listCommits(folder, [known, `^${from}`]) : '' }

  function fetchFirst(): never {
    throw new Error(`Fetch ${remote} before requesting approval: target ${target} is not available locally.`)
  }
}

/** What the branches of a remote hold. Of one that has moved on since the last fetch, only what it held then is known here. */
function heldBy(remote: string, refs: ReadonlyMap<string, string>): readonly string[] {
  const branches = [...refs].filter(([ref]) => ref.startsWith(BRANCHES))
  return branches.flatMap(([ref, oid]) => [oid, `refs/remotes/${remote}/${ref.slice(BRANCHES.length)}`])
}

/** A repository can have more branches than a command can name. */
async function listCommits(folder: string, range: readonly string[], without: readonly string[] = []): Promise<string> {
  const args = ['log', '--format=%H %s', '--ignore-missing', '--stdin', ...range, '--']
  const input = without.map((name) => `^${name}\n`).join('')
  return (await git(folder, [...NO_HOOKS, ...args], { env: READ_ONLY_ENV, input })).trimEnd()
}

async function objectId(folder: string, name: string): Promise<string> {
  return (await readGit(folder, ['rev-parse', '--verify', '--end-of-options', name])).trim()
}

function lines(text: string): readonly string[] {
  return text.split('\n').filter((line) => line !== '')
}
