/*
 * Runs the capture, checking and delivery of a review against real git repositories in temporary
 * checkouts. The tests commit work in a task's worktree, capture it, and then look at the
 * manifest, the patches and the form in which the change reaches a reviewer. Git settings that
 * alter diff output are switched on throughout, so the expectations also prove that they have no
 * effect. Broken git listings and the rules for choosing reviewers are tested on plain values.
 */
import { chmodSync, existsSync, readFileSync, statSync } from 'node:fs'
import { expect, test } from 'vitest'
import { makeRepo, makeWorktree, type TestRepo } from '../../../tests/support/repos.ts'
import type { AgentConfig } from '../../shared/types.ts'
import {
  canDeliverReview,
  canReuseReviewer,
  captureReviewContext,
  parseManifest,
  reviewInlinePatch,
  reviewPatch,
  validateReviewContext,
} from './reviewContext.ts'
import { deliverReview, nativeReviewPacket } from './reviewDelivery.ts'
import type { ReviewContext } from './types.ts'

const lines = Array.from({ length: 20 }, (_, index) => `line ${index}\n`).join('')

/** What users set for their own reading. */
const SPOILING = [
  ['color.ui', 'always'],
  ['diff.noprefix', 'true'],
  ['diff.submodule', 'log'],
  ['diff.ignoreSubmodules', 'all'],
] as const

/**
 * The settings go into the main repository's config, which git shares with its worktrees, so they
 * apply to the task's diffs too.
 */
function makeTask(): { readonly repo: TestRepo; readonly task: TestRepo } {
  const repo = makeRepo({ 'old name.txt': lines, 'run.sh': 'echo\n', 'gone.txt': 'goodbye\n' })
  for (const [name, value] of SPOILING) repo.git('config', name, value)
  return { repo, task: makeWorktree(repo) }
}

test('the manifest holds every change by its literal path, and each has its own patch', async () => {
  const { repo, task } = makeTask()
  // A leading dash could be read as an option, the star as a pattern, and git quotes tabs,
  // newlines and non-ASCII letters unless told to end records with NUL.
  const odd = '-a\tb\nü*.txt'
  task.git('mv', 'old name.txt', 'new name.txt')
  task.write({ [odd]: 'x\n', 'ux.txt': 'y\n', 'image.bin': '\0\u0001\0', empty: '', 'gone.txt': null })
  // Changes the mode and no content, which must still give a manifest entry.
  chmodSync(`${task.path}/run.sh`, 0o755)
  task.commit('Work')

  const context = await captureReviewContext(repo.path, task.path, undefined, ['Earlier finding'])
  expect(context).toMatchObject({
    cumulative: { baseCommit: repo.git('rev-parse', 'HEAD'), headCommit: task.git('rev-parse', 'HEAD') },
    outstandingFindings: ['Earlier finding'],
  })
  // Without a previous review there is nothing that a fix range could start from.
  expect(context).not.toHaveProperty('fix')
  expect(context.files.map(({ id }) => id)).toEqual(context.files.map((_, index) => `f${index}`))
  // The `!` hides a missing path from the compiler only: the lookup then gives undefined and the
  // expectation on it fails.
  const file = (path: string): ReviewContext['files'][number] => context.files.find((entry) => entry.path === path)!
  expect(file('new name.txt')).toMatchObject({
    status: 'R100',
    changeKind: 'renamed',
    oldPath: 'old name.txt',
    insertions: 0,
  })
  expect(file('image.bin')).toMatchObject({ binary: true, changeKind: 'added' })
  // Git prints dashes instead of line counts for binary files, so the counts are absent, not 0.
  expect(file('image.bin')).not.toHaveProperty('insertions')
  expect(file('run.sh')).toMatchObject({ oldMode: '100644', mode: '100755', changeKind: 'modified' })
  expect(file('gone.txt')).toMatchObject({ changeKind: 'deleted', deletions: 1 })
  // One renamed, one deleted and one with a new mode, plus four added: the odd name, ux.txt,
  // image.bin and empty.
  expect(context.files).toHaveLength(7)

  const patch = await reviewPatch(context, 'cumulative', file(odd).id)
  expect(patch).toContain('\n+x')
  expect(patch).not.toContain('ux.txt')
  // No escape character, although `color.ui` is set to always.
  expect(patch).not.toContain('\u001b')
  // The `a/` prefix is there in spite of `diff.noprefix`.
  expect(await reviewPatch(context, 'cumulative', file('gone.txt').id)).toContain('--- a/gone.txt\n')
  // This needs both paths in the git call: limited to the new one, git would show a plain added
  // file.
  expect(await reviewPatch(context, 'cumulative', file('new name.txt').id)).toContain('rename from old name.txt')
  await expect(reviewPatch(context, 'cumulative', 'f99')).rejects.toThrow('Unknown captured file ID')
  await expect(reviewPatch(context, 'fix')).rejects.toThrow('No compatible fix range')
})

test('a verdict holds only for the commits that were reviewed', async () => {
  const { repo, task } = makeTask()
  task.commit('Work', { 'a.txt': 'a\n' })
  const first = await captureReviewContext(repo.path, task.path, undefined, [])
  await validateReviewContext(first)
  // An untracked file is enough to make the review stale, with HEAD still where it was.
  task.write({ 'left.txt': '' })
  await expect(validateReviewContext(first)).rejects.toThrow('Stale review context')

  // Now the worktree is clean again, but HEAD has moved on from the captured commit.
  task.commit('Fix')
  await expect(validateReviewContext(first)).rejects.toThrow('Stale review context')
  // The base is the same and the first head is an ancestor of the new one, so the fix range runs
  // from head to head and holds left.txt alone, not a.txt.
  const second = await captureReviewContext(repo.path, task.path, first, ['Do more'])
  expect(second).toMatchObject({
    previousReviewedHead: first.cumulative.headCommit,
    fix: { baseCommit: first.cumulative.headCommit, headCommit: task.git('rev-parse', 'HEAD') },
    fixFiles: [{ path: 'left.txt' }],
  })

  repo.commit('Main moves on', { 'main.txt': '' })
  // The rebase rewrites the task's commits. The head reviewed last is no longer an ancestor of the
  // new one, so no fix range can be given.
  task.git('rebase', '--quiet', 'main')
  expect(await captureReviewContext(repo.path, task.path, second, [])).not.toHaveProperty('fix')
})

test('a change reaches the reviewer in its prompt, through tools, in a packet or not at all', async () => {
  const { repo, task } = makeTask()
  // 13,000 characters exceed the 12,000 that may stand in a prompt. The later fix is a single
  // short line, so the two ranges of this context fall on different sides of the limit.
  task.commit('Work', { 'big.txt': 'x'.repeat(13_000) })
  const first = await captureReviewContext(repo.path, task.path, undefined, [])
  task.commit('Fix', { 'small.txt': 'small change\n' })
  const context = await captureReviewContext(repo.path, task.path, first, ['Add a file'])
  const inline = await reviewInlinePatch(context, 'cumulative')
  const fixInline = await reviewInlinePatch(context, 'fix')
  expect(inline).toEqual({ inline: false, totalChars: (await reviewPatch(context)).length })
  expect(fixInline).toMatchObject({ inline: true, patch: expect.stringContaining('small change') })

  const base = {
    role: 'reviewer',
    provider: 'gemini',
    useTools: false,
    compatible: false,
    requestedRange: undefined,
    inline,
    fixInline,
  } as const
  // The flag decides, not the text: even an empty inline patch needs neither note nor packet.
  expect(await deliverReview(context, { ...base, inline: { inline: true, patch: '' } })).toEqual({})
  const { note } = await deliverReview(context, { ...base, useTools: true })
  expect(note).toMatch(new RegExp(`^Captured review ${context.id}: 2 files in cumulative range`))
  // With the tools off, claude has no way left to get a patch that is too long for the prompt.
  await expect(deliverReview(context, { ...base, provider: 'claude' })).rejects.toThrow(
    'Complete native review references are not runtime-verified for claude.',
  )

  const whole = await deliverReview(context, base)
  expect(whole.note).toContain(whole.packet!.file)
  const text = readFileSync(whole.packet!.file, 'utf8')
  expect(text).toMatch(
    /^# Complete Captured Review Packet\n# Context ID: .*\n# Cumulative range: .*\n# Fix range: .*\n\n## Captured/,
  )
  expect(text).toContain('"outstandingFindings": [\n    "Add a file"\n  ]')
  // Nothing may follow the patch or be cut from it, so the end of the file is compared with git's
  // full output.
  expect(text.endsWith(`\n## Complete Textual Patch (cumulative)\n${await reviewPatch(context)}`)).toBe(true)
  expect(statSync(whole.packet!.file).mode & 0o777).toBe(0o600)
  whole.packet!.cleanup()
  // A second cleanup must not throw, though the directory is already gone.
  whole.packet!.cleanup()
  expect(existsSync(whole.packet!.dir)).toBe(false)

  // The short fix stands in the note itself, followed by a pointer to the packet with the
  // cumulative patch.
  const onlyFix = await deliverReview(context, { ...base, compatible: true, requestedRange: 'fix' })
  expect(onlyFix.note).toMatch(/small change[^]*\n\nThe cumulative patch exceeds/)
  onlyFix.packet!.cleanup()
  const fixPacket = await nativeReviewPacket(context, 'fix')
  expect(readFileSync(fixPacket.file, 'utf8')).toContain('small change\n\n## Complete Cumulative Patch\ndiff --git')
  fixPacket.cleanup()
})

/**
 * One modified file as git lists it with `-z`: metadata, NUL, path, NUL. Each row below damages
 * this listing or its line counts in one way.
 */
const raw = ':100644 100644 aaaa bbbb M\0a.txt\0'
// `\x00` stands before the 1 in the last row because `\0` followed by a digit is a syntax error in
// a module. That row counts two files where the raw listing has one.
test.each([
  [raw.slice(0, -1), '1\t0\ta.txt\0', 'Truncated Git raw manifest output'],
  [raw, '1\t0\ta.txt', 'Truncated Git numstat output'],
  [raw, '\0', 'Unexpected empty Git numstat record'],
  [raw, 'x\0', 'Incomplete Git numstat output'],
  [raw, '1\t0\t\0old\0', 'Incomplete Git rename statistics'],
  [raw, 'x\t0\ta.txt\0', 'Invalid Git numstat counts'],
  ['x\0', '1\t0\ta.txt\0', 'Incomplete Git manifest metadata'],
  [raw, '1\t0\tb.txt\0', 'Incomplete Git manifest path or statistics'],
  [raw, '1\t0\ta.txt\x001\t0\tb.txt\0', 'Incomplete Git change discovery: raw and numstat mismatch'],
])('an incomplete listing is refused', (rawOutput, numstat, message) => {
  expect(() => parseManifest(rawOutput, numstat)).toThrow(message)
})

test('submodules are told apart whatever happens to them', async () => {
  const { repo, task } = makeTask()
  const link = repo.git('rev-parse', 'HEAD')
  // Enters a link to a commit straight into the index, so no real submodule has to be cloned. Any
  // commit ID will do.
  task.git('update-index', '--add', '--cacheinfo', `160000,${link},lib`)
  task.git('commit', '--quiet', '--allow-empty', '-m', 'Link')
  const context = await captureReviewContext(repo.path, task.path, undefined, [])
  expect(context.files).toMatchObject([{ path: 'lib', changeKind: 'submodule' }])
  // The plain form of the patch, in spite of `diff.submodule` being set to log.
  expect(await reviewPatch(context)).toContain(`\n+Subproject commit ${link}`)
  // The submodule mode on one side suffices, and it outweighs the status A, which would otherwise
  // give 'added'.
  expect(parseManifest(':000000 160000 0000 bbbb A\0lib\0', '1\t0\tlib\0')[0]).toMatchObject({
    changeKind: 'submodule',
  })
})

test('who can review, and who goes on in the same session', () => {
  // With a patch too long for the prompt, claude passes through its project tools and gemini
  // through native reading; cursor has neither and needs a patch that fits.
  const large = { wantProjectTools: true, inlineFits: false }
  expect((['claude', 'cursor', 'gemini'] as const).map((provider) => canDeliverReview(provider, large))).toEqual([
    true,
    false,
    true,
  ])
  expect(canDeliverReview('cursor', { ...large, inlineFits: true })).toBe(true)

  const agent: AgentConfig = { provider: 'claude', model: 'opus' }
  const reuse = {
    enabled: true,
    reused: 0,
    previous: agent,
    current: { ...agent },
    sessionId: 's',
    workerSessionId: 'w',
    compatible: true,
    validFixRange: true,
  }
  expect(canReuseReviewer(reuse)).toBe(true)
  // Each entry breaks a single condition of a state that is otherwise accepted, so none of them
  // can be covered up by another.
  for (const change of [
    { enabled: false },
    { reused: 1 },
    { sessionId: null },
    { workerSessionId: 's' },
    { validFixRange: false },
    { current: { ...agent, model: 'x' } },
  ]) {
    expect(canReuseReviewer({ ...reuse, ...change })).toBe(false)
  }
})
