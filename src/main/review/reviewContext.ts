import { randomUUID } from 'node:crypto'
import { adapterCapabilities } from '../../shared/programs/index.ts'
import type { AgentConfig, AgentProvider } from '../../shared/types.ts'
import { dataLinksAmong } from '../git/dataLinks.ts'
import { dirtyFiles } from '../git/mainCheckout.ts'
import { type ReviewRange, reviewGit, reviewGitUpTo, reviewRange } from '../git/review.ts'
import { PLAIN_PATCH } from '../git/run.ts'
import type { InlinePatch, ReviewContext, ReviewFile, ReviewRangeName } from './types.ts'

// The project tools server imports this module: nothing here may reach the store, the bus or the settings.

/** The longest patch that stands in a prompt. */
const INLINE_DIFF_THRESHOLD = 12_000

/** A repository can hide the changes of its submodules from every diff, but not from a reviewer. */
const DIFF_BASE_ARGS = ['diff', ...PLAIN_PATCH, '--no-textconv', '--find-renames', '--ignore-submodules=none']

const COMMIT_RE = /^[0-9a-f]{40,64}$/
const RAW_RE = /^:(\d{6}) (\d{6}) ([0-9a-f]+) ([0-9a-f]+) ([A-Z]\d*)$/
/** With its path, or the two of a moved or copied file. */
const RAW_RECORD_RE = /:[^\0]* (?:[RC]\d*\0[^\0]*|[^RC\0]\d*)\0[^\0]*\0/y
const NUMSTAT_RE = /^([^\t]+)\t([^\t]+)\t([\s\S]*)$/

const SUBMODULE_MODE = '160000'
const CHANGE_KINDS: Readonly<Record<string, ReviewFile['changeKind']>> = {
  A: 'added',
  M: 'modified',
  D: 'deleted',
  R: 'renamed',
  C: 'copied',
  T: 'typechanged',
}

// Capture

/** Fixes what a reviewer is to judge: everything on the task's branch, and what came since the previous review. */
export async function captureReviewContext(
  repo: string,
  worktree: string,
  previous: ReviewContext | undefined,
  findings: readonly string[],
): Promise<ReviewContext> {
  const cumulative = await reviewRange(repo, worktree)
  const context: ReviewContext = {
    id: randomUUID(),
    cwd: worktree,
    repo,
    cumulative,
    files: await reviewManifest(worktree, cumulative),
    outstandingFindings: [...findings],
  }
  if (!previous) return context
  const { baseCommit, headCommit } = previous.cumulative
  const captured = { ...context, previousReviewedHead: headCommit, previousReviewedBase: baseCommit }
  const grown = baseCommit === cumulative.baseCommit && (await isAncestor(worktree, headCommit, cumulative.headCommit))
  if (!grown) return captured
  const fix: ReviewRange = { baseCommit: headCommit, headCommit: cumulative.headCommit }
  return { ...captured, fix, fixFiles: await reviewManifest(worktree, fix) }
}

/** A verdict counts only for the commits that were reviewed. */
export async function validateReviewContext({ repo, cwd, cumulative }: ReviewContext): Promise<void> {
  const now = await reviewRange(repo, cwd, cumulative)
  // A link to data is never committed, and stands there before the review as well.
  const uncommitted = await dirtyFiles(cwd, '--untracked-files=all')
  const isChanged = uncommitted.length > (await dataLinksAmong(cwd, uncommitted)).size
  if (now.baseCommit !== cumulative.baseCommit || now.headCommit !== cumulative.headCommit || isChanged) {
    throw new Error(
      'Stale review context: HEAD, base commit, or worktree changed during review. Worker changes were kept; run review again.',
    )
  }
}

function isAncestor(worktree: string, ancestor: string, commit: string): Promise<boolean> {
  return reviewGit(worktree, ['merge-base', '--is-ancestor', ancestor, commit]).then(
    () => true,
    () => false,
  )
}

// Manifest

async function reviewManifest(worktree: string, range: ReviewRange): Promise<readonly ReviewFile[]> {
  const listings = ['--raw', '--numstat', '--no-abbrev', '-z']
  const output = await reviewGit(worktree, [...DIFF_BASE_ARGS, ...listings, ...commitsOf(range), '--'])
  // Git prints one after the other.
  let end = 0
  while (RAW_RECORD_RE.test(output)) end = RAW_RECORD_RE.lastIndex
  return parseManifest(output.slice(0, end), output.slice(end))
}

type LineCounts = Pick<ReviewFile, 'binary' | 'insertions' | 'deletions'>

/** Joins git's two listings of one range. Anything incomplete fails: a reviewer must not miss a file. */
export function parseManifest(raw: string, numstat: string): readonly ReviewFile[] {
  const counts = parseNumstat(numstat)
  const records = nulRecords(raw, 'Truncated Git raw manifest output')
  const files: ReviewFile[] = []
  for (const record of records) {
    const [, oldMode, mode, oldObject, object, status] = RAW_RE.exec(record) ?? []
    if (!oldMode || !mode || !oldObject || !object || !status) throw new Error('Incomplete Git manifest metadata')
    const oldPath = records.next().value
    const path = /^[RC]/.test(status) ? records.next().value : oldPath
    const count = path ? counts.get(path) : undefined
    if (!oldPath || !path || !count) throw new Error('Incomplete Git manifest path or statistics')
    const submodule = oldMode === SUBMODULE_MODE || mode === SUBMODULE_MODE
    files.push({
      id: `f${files.length}`,
      status,
      changeKind: submodule ? 'submodule' : (CHANGE_KINDS[status.charAt(0)] ?? 'other'),
      oldPath,
      path,
      oldMode,
      mode,
      oldObject,
      object,
      ...count,
    })
  }
  if (files.length !== counts.size) {
    throw new Error('Incomplete Git change discovery: raw and numstat mismatch')
  }
  return files
}

/** Line counts by new path. A rename leaves the path of its record empty and names both paths in the next two. */
function parseNumstat(output: string): ReadonlyMap<string, LineCounts> {
  const records = nulRecords(output, 'Truncated Git numstat output')
  const counts = new Map<string, LineCounts>()
  for (const record of records) {
    if (record === '') throw new Error('Unexpected empty Git numstat record')
    const [, added, deleted, ownPath] = NUMSTAT_RE.exec(record) ?? []
    if (!added || !deleted || ownPath === undefined) throw new Error('Incomplete Git numstat output')
    const renamed = ownPath === ''
    const oldPath = renamed ? records.next().value : ownPath
    const newPath = renamed ? records.next().value : ownPath
    if (!oldPath || !newPath) throw new Error('Incomplete Git rename statistics')
    counts.set(newPath, lineCounts(added, deleted))
  }
  return counts
}

function lineCounts(added: string, deleted: string): LineCounts {
  if (added === '-' && deleted === '-') return { binary: true }
  if (!/^\d+$/.test(added) || !/^\d+$/.test(deleted)) throw new Error('Invalid Git numstat counts')
  return { binary: false, insertions: Number(added), deletions: Number(deleted) }
}

/** One record of a change takes several of these, so the caller draws them from the iterator as it needs them. */
function nulRecords(output: string, truncated: string): ArrayIterator<string> {
  if (output === '') return [].values()
  if (!output.endsWith('\0')) throw new Error(truncated)
  return output.slice(0, -1).split('\0').values()
}

// Patches

/** The git arguments for the patch of a range, or of one of its files. */
export function patchArgs(
  context: ReviewContext,
  rangeName: ReviewRangeName = 'cumulative',
  fileId?: string,
): readonly string[] {
  const range = rangeName === 'fix' ? context.fix : context.cumulative
  const files = rangeName === 'fix' ? context.fixFiles : context.files
  if (!range) throw new Error('No compatible fix range')
  if (!files) throw new Error('Missing captured file manifest')
  const patch = [...DIFF_BASE_ARGS, '--patch', ...commitsOf(range), '--']
  if (fileId === undefined) return patch
  const file = files.find(({ id }) => id === fileId)
  if (!file) throw new Error('Unknown captured file ID')
  return [...patch, ...new Set([file.oldPath, file.path])]
}

export async function reviewPatch(
  context: ReviewContext,
  range: ReviewRangeName = 'cumulative',
  fileId?: string,
): Promise<string> {
  return reviewGit(context.cwd, patchArgs(context, range, fileId))
}

/** The patch if it is short enough for a prompt; a longer one is only counted. */
export async function reviewInlinePatch(context: ReviewContext, range: ReviewRangeName): Promise<InlinePatch> {
  const result = await reviewGitUpTo(context.cwd, patchArgs(context, range), INLINE_DIFF_THRESHOLD)
  return result.exceeds ? { inline: false, totalChars: result.totalChars } : { inline: true, patch: result.output }
}

function commitsOf({ baseCommit, headCommit }: ReviewRange): readonly string[] {
  if (!COMMIT_RE.test(baseCommit) || !COMMIT_RE.test(headCommit)) throw new Error('Invalid captured review commit')
  return [baseCommit, headCommit]
}

/** As git writes a range. */
export function span({ baseCommit, headCommit }: ReviewRange): string {
  return `${baseCommit}..${headCommit}`
}

// Reviewers

/** Whether a reviewer of this provider can be shown the whole change. */
export function canDeliverReview(
  provider: AgentProvider,
  { wantProjectTools, inlineFits }: { readonly wantProjectTools: boolean; readonly inlineFits: boolean },
): boolean {
  const { projectTools, nativeReview } = adapterCapabilities(provider)
  return inlineFits || (wantProjectTools && projectTools) || nativeReview
}

interface ReviewerReuse {
  readonly enabled: boolean
  /** How often the session has been continued already. */
  readonly reused: number
  readonly previous: AgentConfig | undefined
  readonly current: AgentConfig
  readonly sessionId: string | null | undefined
  readonly workerSessionId: string | null
  readonly compatible: boolean
  readonly validFixRange: boolean
}

/** Whether the previous reviewer goes on in its session, once at most. */
export function canReuseReviewer(state: ReviewerReuse): boolean {
  const { enabled, reused, previous, current, sessionId, workerSessionId, compatible, validFixRange } = state
  return (
    enabled &&
    reused < 1 &&
    Boolean(sessionId) &&
    sessionId !== workerSessionId &&
    compatible &&
    validFixRange &&
    previous?.provider === current.provider &&
    previous.model === current.model
  )
}
