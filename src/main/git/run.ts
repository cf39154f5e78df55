import { isUtf8 } from 'node:buffer'
import { randomUUID } from 'node:crypto'
import { existsSync, readFileSync, realpathSync, statfsSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { cut, errorText, isDiskFull } from '../../shared/texts.ts'
import { gitPointer, isCheckout, isGitFolder } from '../base/gitFolders.ts'
import { MARK_VARIABLE } from '../base/markedProcesses.ts'
import { startProcess } from '../base/processes.ts'
import { processTurn } from '../base/processTurns.ts'
import { canonicalPath, inside, targetAt } from '../base/paths.ts'
import { REPOSITORY_VARIABLES } from '../base/repositoryVariables.ts'
import { gitRefusal } from './plantedSettings.ts'

const DISK_FULL = /No space left on device|Disk quota exceeded|Out of diskspace/i
/** Often git doesn't say why. */
const NOT_WRITTEN = /(?:unable to|could ?n[o']t|failed to) write|write error/i
const NO_ROOM_BYTES = 16_384

/** A git command that failed, with what it printed. The message is for people; the log shows the command as well. */
export class GitError extends Error {
  readonly stdout: string
  readonly stderr: string
  readonly command: string
  /** As of a file that Node could not write. */
  readonly code: string | undefined

  constructor(message: string, stdout = '', stderr = '', command = '', isDiskFull = DISK_FULL.test(stderr)) {
    super(message)
    this.name = 'GitError'
    this.stdout = stdout
    this.stderr = stderr
    this.command = command
    this.code = isDiskFull ? 'ENOSPC' : undefined
  }
}

/** What went wrong, with what git printed: hooks and "nothing to commit" speak on standard output. */
export function failureText(error: unknown): string {
  if (isDiskFull(error)) return errorText(error)
  return (error instanceof GitError ? `${error.stdout}\n${error.message}` : errorText(error)).trim()
}

export interface GitOptions {
  readonly env?: Readonly<Record<string, string>>
  /** Given to git on its standard input. */
  readonly input?: string
}

/** Keeps a reading command from refreshing the index, for which it would lock it. */
export const READ_ONLY_ENV = { GIT_OPTIONAL_LOCKS: '0' }

/** Paths are taken as they are and through standard input: a command line has no room for thousands of them. */
export const PATHS_FROM_INPUT = ['--pathspec-from-file=-', '--pathspec-file-nul']

/** Patches in the one form that our readers know, whatever the user has set. */
export const PLAIN_PATCH = ['--no-ext-diff', '--no-color', '--submodule=short', '--src-prefix=a/', '--dst-prefix=b/']

/**
 * For whatever looks for changes. Git would look for some inside submodules too, by the settings in there, which can name
 * programs to run: a guarded agent could leave its sandbox that way. What a submodule has come to counts all the same.
 */
export const NOT_IN_SUBMODULES = '--ignore-submodules=dirty'

/**
 * "--no-verify" alone leaves some commit hooks running, and staging runs one too. With a relative hooks path they lie in
 * the worktree, where an agent may have written them.
 */
export const NO_HOOKS = ['-c', 'core.hooksPath=/dev/null']

/** For commits that nobody attends: a signing key may want its passphrase. */
export const UNSIGNED = ['-c', 'commit.gpgSign=false']

const LOCK_RETRY_DELAYS_MS = [100, 200, 400, 600, 700]
const DAMAGED_INDEX = /^(?:fatal|error): .*(?:index file (?:smaller|corrupt)|bad index file|bad signature)/m
const LOCK_EXISTS_RE =
  /index\.lock'?:? File exists|Unable to create '.*\.lock': File exists|could not lock config file .*: File exists/i
/** Of a file that was there when git listed the folder: other programs make some for a moment only. */
const GONE_MEANWHILE_RE = /^(?:fatal: (?:unable to )?stat '.*'|error: open\(".*"\)): No such file or directory$/m
const MAX_OUTPUT = 64 * 1024 * 1024
const MAX_TOLD_ARGUMENTS = 500

/** Names as they are, and no line about a signature before a commit's own, whatever the user has set. */
const READABLE = ['-c', 'core.quotePath=false', '-c', 'log.showSignature=false']

/**
 * In a merge, new files go along with their folder when the other side has moved it. Git would call each a conflict, though
 * there is nothing to decide.
 */
const FOLLOW_FOLDERS = ['-c', 'merge.directoryRenames=true']

/** Every git command of this process carries it, so that the next start can end one that a killed core has left. */
export const GIT_MARK = randomUUID()

/** Where the worktrees of a repository's tasks lie in it. */
export const TASK_PLACES = '.kivo/worktrees'

/**
 * The environment of every git command. Git looks for a repository in the folder itself and no further up: a task's
 * worktree lies inside the main checkout, which would answer for it as soon as its own `.git` is gone.
 * Throws where git must not be started, because of what the assistant has left there.
 */
export function gitEnvironment(folder: string): Record<string, string | undefined> {
  const env = { ...process.env }
  for (const name of REPOSITORY_VARIABLES) delete env[name]
  const repo = taskRepository(folder)
  const refusal = gitRefusal(canonicalPath(repo ?? folder))
  if (refusal !== undefined) throw new GitError(refusal)
  const parent = dirname(canonicalPath(folder))
  // A list that colons separate can't hold such a folder.
  const gitDir = repo ? resolveGitDir(folder) : parent.includes(':') ? join(folder, '.git') : undefined
  return {
    ...env,
    // Messages that are compared stay English; the encoding stays the user's.
    LANGUAGE: 'en',
    GIT_TERMINAL_PROMPT: '0',
    [MARK_VARIABLE]: GIT_MARK,
    ...(gitDir === undefined ? { GIT_CEILING_DIRECTORIES: parent } : { GIT_DIR: gitDir }),
  }
}

/** The repository of a task, by the place of the task's worktree. */
export function taskRepository(folder: string): string | undefined {
  const places = dirname(resolve(folder))
  return places.endsWith(`/${TASK_PLACES}`) ? dirname(dirname(places)) : undefined
}

/**
 * Runs git and gives its standard output as it is. Waits for an index that another git process is using, and looks again
 * where a file has gone meanwhile.
 */
export async function git(cwd: string, args: readonly string[], options: GitOptions = {}): Promise<string> {
  for (let attempt = 1; ; attempt += 1) {
    const { ok, stdout, stderr, failure } = await runGit(cwd, args, options)
    if (ok) return stdout
    const detail = stderr.trim() || failure
    // "git stash" says nothing at all when the index is locked.
    const locked = LOCK_EXISTS_RE.test(detail) || (stdout + stderr === '' && args.includes('stash'))
    const delay = LOCK_RETRY_DELAYS_MS[attempt - 1]
    if ((locked || GONE_MEANWHILE_RE.test(detail)) && delay !== undefined) {
      await sleep(delay)
      continue
    }
    const reason = locked
      ? `Another git process is still using the index after ${attempt} attempts; the lock file was left in place. ${detail}`
      : explain(cwd, stderr.trim()) || `Git failed: ${failure}`
    const isDiskFull = DISK_FULL.test(stderr) || (NOT_WRITTEN.test(stderr) && [cwd, tmpdir()].some(hasNoRoom))
    throw new GitError(reason, stdout, stderr, `git ${clip(args.join(' '))} in ${cwd}`, isDiskFull)
  }
}

/** Git names the file first, whose path can be long. */
const SYSTEM_REASON = /^(.+): (Permission denied|Operation not permitted|Read-only file system|Input\/output error)$/m

export function explain(cwd: string, complaint: string): string {
  if (!DAMAGED_INDEX.test(complaint)) {
    const reason = complaint.replace(/^warning: .*\n/gm, '')
    return reason.replace(/^(?:fatal|error): /, '').replace(SYSTEM_REASON, '$2: $1')
  }
  return `Git can’t read the index of ${cwd}. Build it anew there, which changes no file: \`rm "$(git rev-parse --git-path index)"; git reset\``
}

function hasNoRoom(folder: string): boolean {
  const { bavail, bsize } = statfsSync(folder)
  return bavail * bsize < NO_ROOM_BYTES
}

function clip(text: string): string {
  return text.length > MAX_TOLD_ARGUMENTS ? `${cut(text, MAX_TOLD_ARGUMENTS)}…` : text
}

/**
 * `git` for steps of ours that no hook of the user waits for: whatever writes an index or a branch would start some. Nobody
 * is there to settle line ends either, so git converts them also where the user has it refuse that.
 */
export function gitWithoutHooks(cwd: string, args: readonly string[], options?: GitOptions): Promise<string> {
  return git(cwd, [...NO_HOOKS, '-c', 'core.safecrlf=false', ...args], options)
}

/** `git` for commands that only look. Filters run all the same, and that of git-lfs writes hooks wherever they are kept. */
export function readGit(cwd: string, args: readonly string[]): Promise<string> {
  return git(cwd, [...NO_HOOKS, ...args], { env: READ_ONLY_ENV })
}

interface GitOutcome {
  readonly ok: boolean
  /** Null when git was ended from outside or never ran. */
  readonly code: number | null
  readonly stdout: string
  readonly stderr: string
  /** What happened, for a git that failed without saying why. */
  readonly failure: string
}

/** One run of git without any retry. Never rejects. */
export async function runGit(
  cwd: string,
  args: readonly string[],
  { env, input, maxOutput = MAX_OUTPUT }: GitOptions & { readonly maxOutput?: number } = {},
): Promise<GitOutcome> {
  const stdout: Buffer[] = []
  const stderr: Buffer[] = []
  let flooded = false
  const collect = (chunks: Buffer[]): ((chunk: Buffer) => void) => {
    let size = 0
    return (chunk) => {
      size += chunk.length
      if (size <= maxOutput) return void chunks.push(chunk)
      flooded = true
      running.stop()
    }
  }
  await processTurn()
  let running: ReturnType<typeof startProcess>
  try {
    running = startProcess('git', [...READABLE, ...FOLLOW_FOLDERS, ...args], {
      cwd,
      env: { ...gitEnvironment(cwd), ...env },
      ...(input === undefined ? {} : { stdin: input }),
      onStdout: collect(stdout),
      onStderr: collect(stderr),
    })
  } catch (error) {
    const { message } = error as Error
    return { ok: false, code: null, stdout: '', stderr: error instanceof GitError ? message : '', failure: message }
  }
  const { code, signal, failure } = await running.end
  return {
    ok: code === 0 && !flooded,
    code,
    stdout: (args.includes(PLAIN_PATCH[0]!) ? patchText : String)(Buffer.concat(stdout)),
    stderr: Buffer.concat(stderr).toString('utf8'),
    failure: flooded
      ? `it printed more than ${maxOutput} bytes`
      : (failure?.message ?? (signal ? `it was ended by ${signal}` : `it ended with code ${code}`)),
  }
}

const OLD_TEXT = new TextDecoder('windows-1252')

/** Files of older projects are in no UTF-8. Their lines are read as browsers read such pages. */
function patchText(patch: Buffer): string {
  if (isUtf8(patch)) return patch.toString()
  const lines = patch.toString('latin1').split('\n')
  const read = (line: Buffer): string => (isUtf8(line) ? line.toString() : OLD_TEXT.decode(line))
  return lines.map((line) => read(Buffer.from(line, 'latin1'))).join('\n')
}

/** The pieces of output that git ends or separates with NUL. */
export function splitNul(output: string): readonly string[] {
  return output.split('\0').filter((piece) => piece !== '')
}

/** Of an entry of an index or a tree, as git lists them: what there is, a tab and its path. */
export function pathOf(entry: string): string {
  return entry.slice(entry.indexOf('\t') + 1)
}

/**
 * The real path of a checkout's own git folder: the private one of a linked worktree, else the repository's. The worktree of
 * a task leads to its own repository or nowhere, for the assistant's commands can change its ".git" at any moment.
 */
export function resolveGitDir(folder: string): string {
  const repo = taskRepository(folder)
  if (repo === undefined) return linkedGitDir(folder)
  try {
    const gitDir = linkedGitDir(folder)
    if (inside(commonGitDir(repo), gitDir)) return gitDir
  } catch {
    // Git could not find it either.
  }
  throw new GitError(`${folder} is no worktree of ${repo} any more. Start the task again to repair it.`)
}

/** Where ".git" leads, whoever has written it. */
export function linkedGitDir(folder: string): string {
  const entry = join(folder, '.git')
  if (statSync(entry).isDirectory()) return realpathSync.native(entry)
  const target = gitPointer(entry)
  if (target === undefined) throw new GitError(`${entry} names no git folder.`)
  return realpathSync.native(resolve(folder, target))
}

/** The real path of the git folder that all worktrees of a repository share. */
export function commonGitDir(folder: string, gitDir = resolveGitDir(folder)): string {
  const link = join(gitDir, 'commondir')
  return existsSync(link) ? realpathSync.native(resolve(gitDir, readFileSync(link, 'utf8').trim())) : gitDir
}

/** False also for a folder inside a repository, and whenever git can't tell. */
export async function isRepositoryRoot(folder: string): Promise<boolean> {
  if (!isCheckout(folder)) return false
  if (isPlainCheckout(folder)) return true
  try {
    const topLevel = (await readGit(folder, ['rev-parse', '--show-toplevel'])).replace(/\n$/, '')
    return realpathSync.native(topLevel) === realpathSync.native(folder)
  } catch {
    return false
  }
}

/**
 * Whether the folder holds what git looks for, and nothing that could move the root elsewhere. This is asked many times for
 * each task, and a process each time would hold up everything else.
 */
function isPlainCheckout(folder: string): boolean {
  try {
    const gitDir = resolveGitDir(folder)
    const common = commonGitDir(folder, gitDir)
    // Where the files of a linked worktree lie, the settings of all have no say.
    const isLinked = common !== gitDir
    return isGitFolder(common) && (isLinked || !/^\s*worktree\b/im.test(readFileSync(join(common, 'config'), 'utf8')))
  } catch {
    return false
  }
}

/** What a checkout's HEAD says: a full branch name, or nothing when it names a commit. */
function branchRef(folder: string): string | undefined {
  return /^ref: (refs\/heads\/.*\S)/.exec(readFileSync(join(resolveGitDir(folder), 'HEAD'), 'utf8'))?.[1]
}

/**
 * The branch and its last commit as git's files hold them. These are asked many times for each task too. Gives nothing
 * on no branch, and when the commit stands in no file of its own: then only git can tell.
 */
function readHead(folder: string): { readonly branch: string; readonly commit: string } | undefined {
  try {
    const ref = branchRef(folder)
    if (ref === undefined) return undefined
    const commit = readFileSync(join(commonGitDir(folder), ref), 'utf8').trim()
    return /^[0-9a-f]{40,64}$/.test(commit) ? { branch: ref.slice('refs/heads/'.length), commit } : undefined
  } catch {
    return undefined
  }
}

/** The branch that a checkout is on, also without any commit; "HEAD" when it is on none. */
export async function checkedOutBranch(folder: string): Promise<string> {
  let ref = branchRef(folder)
  // Stands there wherever git keeps its branches in tables instead of files.
  if (ref === 'refs/heads/.invalid') {
    ref = (await readGit(folder, ['symbolic-ref', '--quiet', 'HEAD']).catch(() => '')).trim()
  }
  return ref?.replace(/^refs\/heads\//, '') || 'HEAD'
}

/** "HEAD" when the checkout is on no branch. Fails in a repository without commits. */
export async function currentBranch(folder: string): Promise<string> {
  const head = readHead(folder)
  if (head) return head.branch
  // The short form of git's own is "heads/main" as soon as a tag "main" exists.
  const name = (await readGit(folder, ['rev-parse', '--symbolic-full-name', 'HEAD'])).trim()
  return name.replace(/^refs\/heads\//, '')
}

/** Most repositories have none of some kinds, and a process for each question would hold up whoever asks. */
export function mayHaveRefs(folder: string, prefix: string): boolean {
  const gitDir = commonGitDir(folder)
  const packed = join(gitDir, 'packed-refs')
  return (
    existsSync(join(gitDir, prefix)) ||
    existsSync(join(gitDir, 'reftable')) ||
    (existsSync(packed) && readFileSync(packed).includes(prefix))
  )
}

/** Whether a local branch exists. */
export function hasBranch(folder: string, branch: string): Promise<boolean> {
  return hasRef(folder, `refs/heads/${branch}`)
}

/** A name that means the branch and nothing else: git would rather take it for a tag of the same name. */
export async function branchRevision(folder: string, branch: string): Promise<string> {
  return (await hasRef(folder, `refs/tags/${branch}`)) ? `heads/${branch}` : branch
}

async function hasRef(folder: string, ref: string): Promise<boolean> {
  const gitDir = commonGitDir(folder)
  const loose = join(gitDir, ref)
  // A folder holds those below this name.
  if (existsSync(loose) && targetAt(loose)?.isFile()) return true
  const packed = join(gitDir, 'packed-refs')
  if (!existsSync(join(gitDir, 'reftable'))) {
    return (
      existsSync(packed) &&
      readFileSync(packed, 'utf8')
        .split('\n')
        .some((line) => line.endsWith(` ${ref}`))
    )
  }
  return (await runGit(folder, ['show-ref', '--verify', '--quiet', ref])).ok
}

export async function headCommit(folder: string): Promise<string> {
  return readHead(folder)?.commit ?? (await readGit(folder, ['rev-parse', '--verify', 'HEAD^{commit}'])).trim()
}

export function hasCommits(folder: string): Promise<boolean> {
  return headCommit(folder).then(
    () => true,
    () => false,
  )
}

export function isMerging(folder: string): boolean {
  try {
    return existsSync(join(resolveGitDir(folder), 'MERGE_HEAD'))
  } catch {
    return false
  }
}
