/*
 * Lets a reviewer read the change that was captured for its run, first as a manifest and then one
 * patch at a time by the file ids in it. The context is checked on every call before any argument
 * is looked at. Wrong arguments are thrown as errors and not returned as results, so the caller
 * has to turn them into an answer. Both kinds of text are handed out in pages.
 */
import type { JsonRecord } from '../../../shared/json.ts'
import type { ReviewRange } from '../../git/review.ts'
import { page } from '../pages.ts'
import { reviewPatch } from '../../review/reviewContext.ts'
import type { ReviewContext, ReviewFile, ReviewRangeName } from '../../review/types.ts'
import type { ProjectToolsContext } from './context.ts'
import type { ToolResult } from './results.ts'

const ALLOWED_ARGS = ['kind', 'range', 'fileId', 'cursor']
const UUID_RE = /^[\da-f-]{36}$/i
/**
 * Full hashes in small letters: 40 digits for SHA-1, 64 for SHA-256. A short hash or a name such
 * as HEAD does not pass.
 */
const COMMIT_RE = /^[\da-f]{40,64}$/

/** The captured change that this run may see, if it is a reviewer's and is sound. */
export function authorizedReview(context: ProjectToolsContext | undefined): ReviewContext | undefined {
  const review = context?.role === 'reviewer' ? context.review : undefined
  // The review must have been captured for this very working directory; with any other the run
  // counts as having none.
  if (!review || !UUID_RE.test(review.id) || review.cwd !== context?.cwd) return undefined
  const { cumulative, files, fix, fixFiles } = review
  // A missing fix range is fine, but one that is present and malformed makes the whole review
  // unusable, the cumulative range included.
  const sound = isCaptured(cumulative, files) && (fix === undefined || isCaptured(fix, fixFiles))
  return sound ? review : undefined
}

function isCaptured({ baseCommit, headCommit }: ReviewRange, files: unknown): boolean {
  return COMMIT_RE.test(baseCommit) && COMMIT_RE.test(headCommit) && Array.isArray(files)
}

/** The list of changed files, or one file's patch. Its commits are fixed, so that pages fit together. */
export async function reviewChanges(context: ProjectToolsContext | undefined, args: JsonRecord): Promise<ToolResult> {
  const review = authorizedReview(context)
  if (!review) throw new Error('review_changes requires an authorized reviewer context')
  // An unknown argument is an error, since an agent that passes "path" would otherwise take the
  // answer to be filtered by it.
  const unsupported = Object.keys(args).find((name) => !ALLOWED_ARGS.includes(name))
  if (unsupported !== undefined) throw new Error(`Unsupported review_changes argument: ${unsupported}`)
  const { kind, fileId, cursor } = args
  if (kind !== 'manifest' && kind !== 'patch') throw new Error('Pass kind="manifest" or kind="patch"')
  const range = args['range'] ?? 'cumulative'
  if (range !== 'cumulative' && range !== 'fix') throw new Error('Invalid range: select "cumulative" or "fix"')
  const commits = range === 'fix' ? review.fix : review.cumulative
  const files = range === 'fix' ? review.fixFiles : review.files
  if (!commits || !files) {
    throw new Error('No compatible captured fix range is available; use range="cumulative"')
  }

  // Range and commits are part of the name, so a cursor from "cumulative" cannot continue a text
  // of "fix".
  const resource = `review_changes:${review.id}:${range}:${commits.baseCommit}:${commits.headCommit}`
  if (kind === 'manifest') {
    if (fileId !== undefined) throw new Error('fileId is only valid for kind="patch"')
    return page(`${resource}:manifest`, manifest(review, range, commits, files), cursor)
  }
  if (typeof fileId !== 'string' || fileId === '') throw new Error('Select a captured fileId from the manifest')
  // Looked up in the files of the chosen range, so only a captured id reaches reviewPatch.
  const file = files.find(({ id }) => id === fileId)
  if (!file) throw new Error(`Unknown captured fileId "${fileId}" for range "${range}"`)
  const patch = await reviewPatch(review, range, fileId)
  const shown = patch.trim() ? patch : '(No textual patch; inspect captured status/mode/rename/binary metadata above.)'
  return page(`${resource}:patch:${fileId}`, `${fileHeader(review, range, commits, file)}\n\n${shown}`, cursor)
}

function manifest(
  { id, fix, outstandingFindings }: ReviewContext,
  range: ReviewRangeName,
  commits: ReviewRange,
  files: readonly ReviewFile[],
): string {
  return JSON.stringify(
    {
      contextId: id,
      range,
      commits,
      totalFiles: files.length,
      hasFixRange: fix !== undefined,
      outstandingFindings,
      files,
    },
    null,
    2,
  )
}

function fileHeader(review: ReviewContext, range: ReviewRangeName, commits: ReviewRange, file: ReviewFile): string {
  const { id, status, changeKind, oldPath, path, oldMode, mode, binary, insertions, deletions } = file
  // The fields are picked by name, so one added to ReviewFile later does not show up here by
  // itself, whereas the manifest gives the files whole.
  const shown = { id, status, changeKind, oldPath, path, oldMode, mode, binary, insertions, deletions }
  return `File metadata:\n${JSON.stringify({ contextId: review.id, range, commits, file: shown }, null, 2)}`
}
