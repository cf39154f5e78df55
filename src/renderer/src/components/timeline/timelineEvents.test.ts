/*
 * Checks the pure helpers that shape an agent's messages for the timeline: joining streamed
 * pieces, reading the question out of a note, dropping a question from its answer and cutting
 * Markdown into blocks. Each test passes literal input and compares the whole result, so nothing
 * is shared between tests but the small record builder.
 */
import { expect, test } from 'vitest'
import type { RunEvent, StoredEvent } from '../../../../shared/types.ts'
import { markdownBlocks } from './markdownBlocks.ts'
import { groupTimelineEvents, parseQuestionSystemEvent, withoutAnsweredQuestion } from './timelineEvents.ts'

/**
 * Ids count from 1 in the order given, so a joined row can be traced to its first piece: pieces 1
 * and 2 become row 1, pieces 3 and 4 row 3.
 */
const records = (...events: readonly StoredEvent[]): readonly RunEvent[] =>
  events.map((event, at) => ({ id: at + 1, runId: 'run', ts: 0, event }))

test('what a tool tells in pieces is one row, and only for tools that do so', () => {
  const told = records(
    { type: 'text', text: 'All te' },
    { type: 'text', text: 'sts pass.' },
    { type: 'thinking', text: 'Now ' },
    { type: 'thinking', text: 'the docs.' },
    { type: 'text', text: 'Done.' },
  )
  const rows = groupTimelineEvents(told, 'gemini')
  expect(rows.map(({ id, event }) => [id, event])).toEqual([
    [1, { type: 'text', text: 'All tests pass.' }],
    [3, { type: 'thinking', text: 'Now the docs.' }],
    [5, { type: 'text', text: 'Done.' }],
  ])
  expect(groupTimelineEvents(told, 'claude')).toEqual(told)
})

// Nothing after the colon counts as no question, and the phrase must open the note.
test.each([
  [' Question for you:\r\n\r\nWhich port?\n', 'Which port?'],
  ['Question for you:  ', null],
  ['A question for you: which port?', null],
])('the note %j asks %j', (note, question) => {
  expect(parseQuestionSystemEvent(note)).toBe(question)
})

test('an answer is told without its question, which may quote earlier ones', () => {
  const first = 'You asked:\nWhich port?\n\nThe user answered:\n80'
  // The match runs to the last answer heading, so the quoted answer 80 goes with the question.
  expect(withoutAnsweredQuestion(`You: You asked:\nWhich host? ${first}\n\nThe user answered:\nMine.\nOr hers.`)).toBe(
    'You: Mine.\nOr hers.',
  )
  expect(withoutAnsweredQuestion('You: You asked for it')).toBe('You: You asked for it')
})

test.each([
  [['First.', 'Second.\nStill second.', 'Third.']],
  [['Steps:\n\n1. one\n\n2. two', 'After the list.']],
  [['Code:\n\n```\nfirst\n\nsecond\n```', 'After it.']],
  [['See [docs].\n\nMore.\n\n[docs]: https://example.org']],
])('a growing text is cut where paragraphs begin: %j', (blocks) => {
  expect(markdownBlocks(blocks.join('\n\n')).map((block) => block.trimEnd())).toEqual(blocks)
})

test('lines without end are cut between two of them, but not within code or a table', () => {
  const lines = (line: string): string => `${line}\n`.repeat(1000)
  // The indented lines would turn into code if a block began with one, hence the check for a first
  // character that isn't a space.
  const log = `[info]: begun\n${lines('12:00:01 GET /rooms 200')}${lines('    at open (file.js:1)')}`
  const blocks = markdownBlocks(log)
  expect(blocks.length).toBeGreaterThan(2)
  expect(blocks.join('\n')).toBe(log)
  expect(blocks.every((block) => /^\S/.test(block))).toBe(true)

  for (const whole of [
    `\`\`\`\n${lines('12:00:01 GET /rooms 200')}\`\`\``,
    `| a |\n|---|\n${lines('| 12:00:01 GET |')}`,
  ])
    expect(markdownBlocks(whole)).toEqual([whole])
})
