/*
 * Checks the prompt builders by exact text or by fragments that must be present or absent. A base
 * task, plan and mode are reused with a few fields changed, so a case shows which field makes a
 * block appear. The cases cover empty and blank input, length limits, and how the results of
 * checks turn into instructions.
 */
import { expect, test } from 'vitest'
import type { OrchestratorPlan, VerifyResult } from '../types.ts'
import {
  attachmentsBlock,
  clipDescription,
  descriptionBlock,
  formatRoster,
  generatedImagesBlock,
  planBlock,
  type PromptTask,
  repoBlock,
  taskBlock,
} from './blocks.ts'
import { dispatchPrompt, overviewLine, repoTaskDescription } from './dispatcher.ts'
import { escalationFixPrompt, verificationFailurePrompt } from './fixes.ts'
import { orchestratorPrompt } from './orchestrator.ts'
import { planPrompt } from './planner.ts'
import { harnessVerification, reviewerPrompt } from './reviewer.ts'
import { URL_GUIDANCE } from './rules.ts'
import { humanFeedbackPrompt, steeringPrompt, workerPrompt } from './worker.ts'

const mode = { tools: false }
const task: PromptTask = { title: 'Dark mode', description: 'Do it', skipReview: false, attachments: [] }
/**
 * The single space in instructions makes the tests cover blank text, not just an empty string.
 */
const plan: OrchestratorPlan = {
  tier: 'light',
  workerIndex: 0,
  review: true,
  executor: 'worker',
  summary: '',
  instructions: ' ',
  acceptanceCriteria: ['It works'],
  verificationCommands: [],
  targetFiles: [],
  referenceFiles: [],
  images: [],
  question: '',
}
/**
 * 1600 ms shows as 2s after rounding. The exit code is 0 unless given, even for a failed check;
 * null prints as unavailable.
 */
const check = (status: VerifyResult['status'], exitCode: number | null = 0): VerifyResult => ({
  command: 'npm test',
  status,
  exitCode,
  durationMs: 1600,
  summary: 'Summary',
  output: 'Output',
})

test('files are listed by what they are, each once', () => {
  expect(attachmentsBlock({ images: [], documents: [] })).toBe('')
  // /a.pdf is handed in twice, as an image and as a document. It has to come out once, under
  // documents, because its extension decides and not the list it arrived in.
  expect(attachmentsBlock({ images: ['/a.pdf', '/a.svg'], documents: ['/a.pdf', '/b.md'] })).toBe(
    '\n\n<attachments>\nAttached images (inspect before starting):\n- /a.svg\nAttached documents (Markdown/text/PDF — read with file tools):\n- /a.pdf\n- /b.md\n</attachments>',
  )
})

test('a task explains its mentions and links only when it has some', () => {
  expect(taskBlock({ ...task, description: '' })).toBe('<task>\nTitle: Dark mode\n\n(no description)\n</task>')
  expect(taskBlock({ ...task, description: 'Like @src/app.ts, over https' })).toContain('(@path is relative')
  // The bare word https, without ://, must not count as a link.
  expect(taskBlock({ ...task, description: 'Like @src/app.ts, over https' })).not.toContain(URL_GUIDANCE)
  // The follow-up text is searched as well as the description, and upper case makes no difference.
  expect(taskBlock(task, 'See HTTPS://example.org')).toContain(URL_GUIDANCE)
})

test('places, plans and descriptions stay out when there is nothing to say', () => {
  expect(repoBlock({ repo: '.', branch: 'b', others: [] })).toBe('')
  // A missing branch prints as unknown, and the repository itself is dropped from the other
  // targets, which leaves none.
  expect(repoBlock({ repo: 'web', branch: null, others: ['web'] })).toContain(
    'branch `unknown`. Stay in this worktree and never create .git. Other targets (none)',
  )
  expect(repoBlock({ repo: '@workspace', branch: null, others: [] })).toContain('(including hidden): (none).')
  // The same plan gives nothing with the second argument and is printed without it, blank
  // instructions included.
  expect(planBlock(plan, true)).toBe('')
  expect(planBlock(plan)).toBe(
    '\n<plan from="orchestrator">\n \n</plan>\n<acceptance_criteria>\n1. It works\n</acceptance_criteria>\n',
  )
  expect(descriptionBlock({ repo: 'web', text: 'x' }, { tools: true })).toBe('')
  // 4001 characters between two spaces: trimming comes first, then the cut at 4000, and the
  // ellipsis goes on top of the limit.
  expect(clipDescription(` ${'x'.repeat(4001)} `)).toBe(`${'x'.repeat(4000)}…`)
  const requests = [
    { path: 'a.png', prompt: '' },
    { path: 'b.png', prompt: '' },
  ]
  // b.png exists and must not be regenerated; a.png was requested but is not in the second list,
  // so it is reported missing.
  expect(generatedImagesBlock(requests, ['b.png'])).toMatch(
    /regenerate them:\n- b\.png\nMissing [^\n]*:\n- a\.png\n<\/generated_images>$/,
  )
  // A worker without a tier shows as standard.
  expect(
    formatRoster([
      { provider: 'claude', model: 'm', label: 'm' },
      { provider: 'openrouter', model: 'z', tier: 'light' },
    ]),
  ).toMatch(/^ {2}0: claude\/m \[standard\]\n {2}1: openrouter\/z \[light\] \(OpenRouter: paid fallback/)
})

test('an orchestrator hears of earlier work only with a follow-up', () => {
  // Earlier work is passed in each case here; the follow-up alone decides whether it is mentioned.
  const input = {
    workers: [],
    earlierWork: { place: 'in place', landedNote: '', discarded: false } as const,
    mode,
    checks: ['npm test'],
  }
  expect(orchestratorPrompt({ ...task, skipReview: true }, { ...input, followUp: {} })).toMatch(
    /true otherwise\.\nAI review is disabled by the user; review is ignored\.\n/,
  )
  expect(orchestratorPrompt(task, { ...input, followUp: {} })).not.toContain('Follow-up on an existing task')
  // One image without any text is follow-up enough.
  expect(orchestratorPrompt(task, { ...input, followUp: { images: ['/a.png'] } })).toContain('committed on this branch')
})

test('a worker is told its place, its checks and its plan', () => {
  // Overrides come last in the spread, so a case names just what differs from a worker with one
  // check and a blank plan.
  const prompt = (change: object): string =>
    workerPrompt(task, { followUp: {}, mode, checks: ['npm test'], checkout: '/home/me/shop', plan, ...change })
  expect(prompt({})).toMatch(/^Role: coding agent in a dedicated git worktree\. Implement, and verify with targeted/)
  // The instructions are blank, so the plan block is absent although the plan has a criterion.
  expect(prompt({})).not.toContain('<plan')
  // Nobody runs tests that no check is known to run.
  const planned = { ...plan, verificationCommands: ['npm run lint'] }
  expect(prompt({ plan: planned })).toContain(': `npm test`, `npm run lint`. Only if none of these runs the tests')
  expect(prompt({ checks: [] })).toContain('worktree. Implement and verify: kIVO runs no checks here, so')
  expect(prompt({})).toContain('start your own on a free port')
  // The workspace target switches the role: the worker has to list its changed files itself, and
  // the advice on checks and ports drops out.
  const workspace = prompt({ repoCtx: { repo: '@workspace', branch: null, others: ['web'] } })
  expect(workspace).toMatch(/^Role: workspace coding agent\./)
  expect(workspace).toContain('<changed_files>["path"]</changed_files>')
  expect(workspace).not.toContain('targeted checks')
  // There the user's own servers show what it changes.
  expect(workspace).not.toContain('free port')
})

test('a worker that remembers the task hears only what is new', () => {
  // The link serves as a marker: URL_GUIDANCE comes with the task text, so its absence shows that
  // the task was not repeated.
  const linked = { ...task, description: 'https://example.org' }
  const input = { applied: false, resumed: true, images: ['/old.png'], documents: ['/a.md'], mode }
  const prompt = humanFeedbackPrompt(linked, 'Go on', {
    ...input,
    mode: { tools: false, continuation: true, images: [] },
  })
  // The continuation's own empty image list replaces /old.png, while /a.md from the input is still
  // attached.
  expect(prompt).toMatch(/^User follow-up:\n\nGo on\n\n<attachments>\nFollow-up attached documents/)
  expect(prompt).not.toContain(URL_GUIDANCE)
  expect(humanFeedbackPrompt(linked, 'Go on', input)).toMatch(
    /^User follow-up on the task below:\n\n<task>[^]*- \/old\.png/,
  )
  // Blank text gets a placeholder. /a.md arrives among the images but is listed after /b.png, in
  // line with the sorting by extension.
  expect(
    steeringPrompt([{ text: ' ', images: ['/a.md'], documents: [], attachments: [] }], { images: ['/b.png'] }),
  ).toMatch(/1\. \(see attached file\(s\)\)\n<\/user_steering>\n\n<attachments>[^]*- \/b\.png\n[^]*- \/a\.md/)
})

test('long histories are cut for the worker that takes over', () => {
  // 53 files against a list of 50: f0 to f49 are shown and 3 are counted. Insertions are missing
  // and print as +0.
  const changedFiles = Array.from({ length: 53 }, (_, index) => ({ path: `f${index}`, deletions: index }))
  const packet = {
    fromLabel: 'Terra',
    fromTier: 'light',
    toTier: 'standard',
    fixRounds: 1,
    resolved: [],
    changedFiles,
  } as const
  const prompt = escalationFixPrompt(
    { verdict: 'changes', summary: 'No', comments: ['One'] },
    { ...packet, verification: 'x'.repeat(5000), ledger: [{ text: 'One', status: 'repeated', firstSeenRound: 2 }] },
  )
  expect(prompt).toContain('\n- f49 +0 -49\n…and 3 more\n')
  expect(prompt).toContain(`\n${'x'.repeat(4000)}\n…[truncated]\n`)
  expect(prompt).toContain('Findings ledger:\n1. [repeated since round 2] One\n')
})

test('results of checks say how each ended, and what follows from it', () => {
  // Four outcomes in mixed order; the two with status failed have to come out side by side,
  // although failed_before stands between them here.
  const told = verificationFailurePrompt([
    check('timeout'),
    check('failed', null),
    check('failed_before'),
    check('failed'),
  ])
  expect(told).toContain('Command: npm test (exit unavailable)\nSummary\nOutput\n\nCommand: npm test (exit 0)\n')
  // The first two matches are the failed commands. Exactly one may follow, for failed_before, so
  // the timeout yields no match.
  expect(told.match(/npm test.*/g)?.slice(2)).toEqual(['npm test fails without this task, too (Summary).'])
  expect(harnessVerification([])).toBe('')
  expect(harnessVerification([check('passed')])).toMatch(/ → exit 0 \(passed, 2s\)\nHarness results are ground truth/)
  // One skipped check is enough to replace the sentence that the results are ground truth.
  expect(harnessVerification([check('passed'), check('skipped', null)])).toMatch(
    /\(skipped, 2s\) · Summary\nSkipped checks were not verified\.$/,
  )
  expect(harnessVerification([check('skipped'), check('failed')])).toContain('verdict must be "changes" unless')
  // Neither outcome shows that this change broke something, so the text must not demand a verdict.
  const unverified = harnessVerification([check('timeout'), check('failed_before')])
  expect(unverified).toContain('- npm test → not verified: ran out of time after 2s\n')
  expect(unverified).not.toContain('must be "changes"')
})

test('a reviewer is asked about criteria and plans only when there are any', () => {
  const input = {
    ...plan,
    diff: 'DIFF',
    workerReport: ' ',
    followUp: {},
    applied: false,
    mode,
    checks: [],
    changedFiles: [],
  }
  // No criteria and blank instructions: the four fragments that depend on them must be gone.
  const bare = reviewerPrompt(task, { ...input, acceptanceCriteria: [], planInstructions: ' ' })
  for (const absent of ['ACn:', '<acceptance_criteria>', '<plan', 'architectural']) {
    expect(bare).not.toContain(absent)
  }
  // An empty list of checks outside the workspace yields the text for unchecked work, not an empty
  // block.
  expect(bare).toMatch(/<diff>\nDIFF\n<\/diff>\n<verification_results>\nNothing was checked:/)
  expect(bare).toContain('\n<worker_report trust="unverified">\n(none)\n</worker_report>')

  // The plan is 500 characters over the limit, and tools select the marker that says where to get
  // the rest. mode.review stands in for the patch.
  const long = { ...input, planInstructions: 'p'.repeat(4500), mode: { tools: true, review: 'Ask the tools' } }
  const full = reviewerPrompt(task, long)
  expect(full).toContain(`\n${'p'.repeat(4000)}\n[truncated; full plan via task_details(sections:["plan"])]\n</plan>`)
  expect(full).toContain('AC1. It works')
  expect(full).toContain('<diff>\nAsk the tools\n</diff>')
})

test('a dispatcher sees each repository, without the password in its address', () => {
  // The origin has an @ in the password and another in the path. The cut has to come at the last @
  // before the host, so x@y survives.
  const repo = {
    path: 'web',
    branch: null,
    origin: 'https://me:s@cret@host/x@y',
    hasCommits: false,
    manifests: ['go.mod'],
    description: 'A site',
  }
  // The second line of the stored description is indented, which keeps it under its repository.
  expect(overviewLine(repo, { web: 'One\ntwo' })).toBe(
    '- web — branch unknown, origin https://host/x@y, no commits yet, manifests: go.mod — "A site"\n    Description: One\n    two',
  )
  const input = { repos: [repo], workers: [], followUp: {}, repoDescriptions: {} }
  expect(dispatchPrompt(task, { ...input, mode: { tools: true } })).toContain(
    '<repositories>\n- web (no commits yet)\n</repositories>',
  )
  const child = { ...plan, repo: '@workspace', newRepo: false, title: '', instructions: ' Do it ' }
  // Instructions are trimmed, and with a blank description the title stands as the original
  // request.
  expect(repoTaskDescription({ ...task, description: ' ' }, child, ['web'])).toBe(
    'Do it\n\nAcceptance criteria:\n- It works\n\n---\nPart of "Dark mode" (workspace files, no git). Other targets (web) are changed in separate tasks.\n\nOriginal request:\nDark mode',
  )
})

test('a planner revises its document and repeats no task', () => {
  // A first run: no document and nothing created yet, so the request for tasks is sought in the
  // description.
  const input = {
    repos: [],
    repoDescriptions: {},
    followUp: {},
    documentPath: null,
    revising: false,
    createdTasks: [],
    mode,
  }
  expect(planPrompt(task, input)).toContain('ONLY if the task description explicitly asks')
  const revised = planPrompt(task, {
    ...input,
    revising: true,
    existingPlan: '# Old',
    documentPath: 'docs/a.md',
    createdTasks: ['One'],
  })
  for (const part of [
    '<current_document>\n# Old\n</current_document>\nRevise',
    'the current user_followup explicitly',
    '"Plan: docs/a.md"',
    'only add tasks that are new):\n- One',
  ]) {
    expect(revised).toContain(part)
  }
})
