/*
 * Tests how answers of agents are read: paths, lists, plans, reviews, dispatches and requests for
 * new tasks, and finally the schemas that describe such answers. Most cases mix usable entries
 * with broken ones and check which survive. Plans and reviews are read both from a structured
 * value and from plain text. The dispatcher's test needs real folders, because the parser looks on
 * disk before it allows a new repository.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeFolder } from '../../../tests/support/repos.ts'
import {
  assignedPlan,
  extractTaskRequests,
  normalizeRelPath,
  parseDispatch,
  parseFileAnchors,
  parseImageRequests,
  parsePlan,
  parseReferenceFiles,
  parseReview,
  parseVerificationCommands,
} from './replies.ts'
import { dispatchSchema, ORCHESTRATOR_SCHEMA } from './replySchemas.ts'

/**
 * With null as the structured value the parsers fall back to the text, so answer(null, text) tests
 * that second way.
 */
const answer = (structured: unknown, finalText = ''): { structured: unknown; finalText: string } => ({
  structured,
  finalText,
})

// A repository's name is stripped only as a whole segment, and only if something remains after it:
// "apis/x.py" and a bare "api" stay as they are. "a/../b" is refused although it would resolve
// inside the folder.
test.each([
  ['./src//a.py', undefined, 'src/a.py'],
  ['api/src/x.py', 'api', 'src/x.py'],
  ['api\\src\\x.py', 'api', 'src/x.py'],
  ['apis/x.py', 'api', 'apis/x.py'],
  ['api', 'api', 'api'],
  ['api/x.py', '@workspace', 'api/x.py'],
  ['a/../b', undefined, null],
  ['src/.GIT/config', undefined, null],
  ['C:\\x', undefined, null],
  ['/etc/passwd', undefined, null],
  ['a\tb', undefined, null],
  ['./', undefined, null],
])('the path %j in %s becomes %j', (raw, repo, path) => {
  expect(normalizeRelPath(raw, repo)).toBe(path)
})

test('lists of an answer are bounded and cleaned', () => {
  // Nine, one more than the parser keeps.
  const bitmaps = Array.from({ length: 9 }, (_, index) => ({ path: `img/${index}.webp`, prompt: 'A sun' }))
  // The SVG and the blank prompt come first to show that refused entries take up none of the eight
  // places.
  const images = [{ path: 'logo.svg', prompt: 'x' }, { path: 'a.png', prompt: ' ' }, ...bitmaps, bitmaps[0], null, 'x']
  expect(parseImageRequests(images)).toEqual(bitmaps.slice(0, 8))
  // "npm run lint" is lost because line breaks are looked for before trimming. The 301 characters
  // are one too many, and "d" would be the fifth command.
  const commands = ['npm test', 'npm test', 'npm run lint\n', 'x'.repeat(301), ' a ', 'b', 'c', 'd']
  expect(parseVerificationCommands(commands)).toEqual(['npm test', 'a', 'b', 'c'])
  // Both paths become "a.ts" in "web", and the first one wins. Its text is trimmed before it is
  // cut, so the leading space costs none of the 500 characters.
  const targets = parseFileAnchors(
    [{ path: 'web/a.ts', change: ` ${'x'.repeat(600)}` }, { path: 'a.ts', change: 'again' }, {}],
    'web',
  )
  expect(targets).toEqual([{ path: 'a.ts', change: 'x'.repeat(500) }])
  // "web/a.ts" is already a target, and the two spellings of "b.ts" merge into one.
  expect(parseReferenceFiles(['web/a.ts', 'web/b.ts', 'b.ts', 3], 'web', targets)).toEqual(['b.ts'])
  expect(parseReferenceFiles('a.ts')).toEqual([])
})

test('an orchestrator answers with a plan, a question or prose', () => {
  // The unknown tier and executor fall back to defaults, and the blank question must not hide the
  // plan.
  const plan = { instructions: ' Do it ', tier: 'huge', workerIndex: 2, review: false, executor: 'me', question: ' ' }
  const read = {
    tier: 'standard',
    workerIndex: 2,
    review: false,
    executor: 'worker',
    instructions: ' Do it ',
    question: '',
  }
  expect(parsePlan(answer(plan))).toMatchObject(read)
  expect(parsePlan(answer(null, `Here: ${JSON.stringify(plan)} Good luck!`))).toMatchObject(read)
  // A real question discards the rest of the plan, even its instructions.
  expect(parsePlan(answer({ ...plan, question: ' Which one? ' }))).toMatchObject({
    question: 'Which one?',
    instructions: '',
  })
  // Braces alone don't make a plan: the whole text becomes the instructions.
  expect(parsePlan(answer(null, 'Just {do} it'))).toMatchObject({
    summary: 'Orchestrator returned no structured plan',
    instructions: 'Just {do} it',
    workerIndex: -1,
    review: true,
  })
})

// One blank comment spoils a request for changes, since every comment must be actionable; an
// approval needs none.
test.each([
  [{ verdict: 'approve', summary: '', comments: [] }, true],
  [{ verdict: 'changes', summary: 'No', comments: ['AC1: wrong'] }, true],
  [{ verdict: 'changes', summary: 'No', comments: [] }, false],
  [{ verdict: 'changes', summary: 'No', comments: ['wrong', ' '] }, false],
  [{ verdict: 'maybe', summary: 'No', comments: [] }, false],
  [{ verdict: 'approve', comments: [] }, false],
  [[], false],
])('the verdict %j counts: %s', (verdict, valid) => {
  for (const reply of [answer(verdict), answer(null, JSON.stringify(verdict))]) {
    if (valid) expect(parseReview(reply)).toEqual(verdict)
    else expect(() => parseReview(reply)).toThrow('Invalid review: expected verdict')
  }
  // Unlike a plan, a review isn't searched for in prose, so even a valid verdict fails here.
  expect(() => parseReview(answer(null, `Verdict: ${JSON.stringify(verdict)}`))).toThrow('Invalid review')
})

test('a dispatcher chooses existing repositories, new folders and loose files', () => {
  const projectPath = makeFolder({ 'taken/file': '', 'tools/.git/HEAD': '' })
  mkdirSync(join(projectPath, 'empty'))
  const visible = ['web', 'api']
  // The spread comes last, so that a case can replace the default instructions.
  const chosen = (assignments: readonly object[], folder = projectPath): readonly (readonly [string, boolean])[] =>
    parseDispatch(answer({ assignments: assignments.map((one) => ({ instructions: 'Do it', ...one })) }), visible, {
      projectPath: folder,
      hidden: ['secret'],
    }).assignments.map(({ repo, newRepo }) => [repo, newRepo])

  // The second "web" is a duplicate once "./web/" is cleaned. "api" exists already, so its wish to
  // be new is ignored.
  expect(
    chosen([
      { repo: './web/', title: 'first' },
      { repo: 'web' },
      { repo: 'api', newRepo: true },
      { repo: 'unknown' },
      { repo: 'gone', instructions: ' ' },
      { repo: '@workspace' },
    ]),
  ).toEqual([
    ['web', false],
    ['api', false],
    ['@workspace', false],
  ])
  // "taken" has files but no repository, "tools/x" lies inside a checkout, and "web/inner" and
  // "secret" collide with known repositories. The last five don't fit the pattern for new paths.
  const wanted = [
    'new-app',
    'empty',
    'taken',
    'tools/x',
    'web/inner',
    'secret',
    '../out',
    '.hidden',
    'a//b',
    '@workspace',
  ]
  expect(chosen(wanted.map((repo) => ({ repo, newRepo: true })))).toEqual([
    ['new-app', true],
    ['empty', true],
  ])
  // "tools" is a checkout itself, so it has no loose files to work on.
  expect(chosen([{ repo: '@workspace' }], join(projectPath, 'tools'))).toEqual([])
})

test('a saved assignment without instructions is still a plan', () => {
  const { assignments } = parseDispatch(answer({ assignments: [{ repo: 'web', instructions: 'x', tier: 'hard' }] }), [
    'web',
  ])
  // Emptied only after parsing, because parseDispatch would have left such an assignment out.
  expect(assignedPlan({ ...assignments[0]!, instructions: '' })).toMatchObject({
    tier: 'hard',
    instructions: '',
    question: '',
  })
})

test('task requests are taken out of a reply, all or none', () => {
  const task = { title: ' One ', description: ' Do it ', repo: 'web', tier: 'light', review: false, other: 1 }
  const block = (body: unknown): string =>
    `Done.\n<create_tasks>${typeof body === 'string' ? body : JSON.stringify(body)}</create_tasks>`
  // Only the last block is read, so the broken first one does no harm, yet both are cut from the
  // text.
  expect(
    extractTaskRequests(`${block('broken')}\n${block(`\n\`\`\`json\n${JSON.stringify([task])}\n\`\`\`\n`)}`),
  ).toEqual({
    markdown: 'Done.\n\nDone.',
    tasks: [{ title: 'One', description: 'Do it', repo: 'web', tier: 'light', review: false }],
  })
  // Without a closed element the reply comes back untouched, leading space included, and without
  // an error.
  expect(extractTaskRequests(' <create_tasks>[] <CREATE_TASKS>')).toEqual({
    markdown: ' <create_tasks>[] <CREATE_TASKS>',
    tasks: null,
  })
  // 21 tasks and 201 characters are each one past the limit. The last two cases show that one bad
  // task refuses the good one beside it.
  const errors = [
    ['{', 'the task list is not valid JSON'],
    [[], 'the task list must be a non-empty array'],
    [{ tasks: [] }, 'the task list must be a non-empty array'],
    [Array(21).fill(task), 'at most 20 tasks can be created at once'],
    [[task, { ...task, title: 'x'.repeat(201) }], 'a task has an invalid title or description'],
    [[task, null], 'a task has an invalid title or description'],
  ] as const
  for (const [body, error] of errors)
    expect(extractTaskRequests(block(body))).toEqual({ markdown: 'Done.', tasks: null, error })
})

test('schemas name every property as required, in order', () => {
  expect(ORCHESTRATOR_SCHEMA['required']).toEqual(
    'tier workerIndex review executor summary instructions acceptanceCriteria verificationCommands targetFiles referenceFiles images question'.split(
      ' ',
    ),
  )
  // Arrays must match in length here, so an assignment has exactly 14 required properties: the
  // four named and ten more.
  expect(dispatchSchema()).toMatchObject({
    required: ['summary', 'assignments', 'question'],
    properties: {
      assignments: { items: { required: ['repo', 'newRepo', 'title', 'tier', ...Array(10).fill(expect.any(String))] } },
    },
  })
})
