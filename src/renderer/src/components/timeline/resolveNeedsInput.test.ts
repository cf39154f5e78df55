/*
 * Checks how question, context and kind are found from a task's status text and the events of a
 * single run. Each case has a name, a patch for the task, the events and the fields expected;
 * toMatchObject leaves unnamed fields unchecked.
 */
import { expect, test } from 'vitest'
import type { Run, StoredEvent, Task } from '../../../../shared/types.ts'
import { resolveNeedsInputQuestion } from './resolveNeedsInput.ts'

/**
 * The question has a marker inside it and is over 1,000 characters long. Just the event tells
 * where it ends, so the later marker must be the one that gives the context.
 */
const long = `Which of these?\n\nFollow-up request: ${'x'.repeat(1000)}`

const cases: readonly [string, Partial<Task>, readonly StoredEvent[], object][] = [
  [
    'a question with the request that led to it',
    { statusText: 'Which port?\n\nFollow-up request: use TLS' },
    [],
    { question: 'Which port?', contextLabel: 'Follow-up request', contextText: 'use TLS', kind: 'question' },
  ],
  [
    'a question that holds a marker itself',
    { statusText: `${long}\n\nPlan revision request: shorter` },
    [{ type: 'system', text: `Question for you: ${long}` }],
    { question: long, contextLabel: 'Plan revision request', contextText: 'shorter' },
  ],
  [
    'a question that the status text has only in part',
    { statusText: 'Which of' },
    [{ type: 'system', text: 'Question for you:\r\nWhich of\r\nthese?' }],
    { question: 'Which of\nthese?', contextLabel: null },
  ],
  [
    'a question that only the agent told',
    { statusText: null },
    [
      { type: 'text', text: 'Hm. <needs_input kind="permission">Run ' },
      { type: 'text', text: 'it?</needs_input>' },
    ],
    { question: 'Run it?', kind: 'permission' },
  ],
  ['a short request for leave', { statusText: 'Can I delete the cache?' }, [], { kind: 'permission' }],
  ['a choice', { statusText: 'Can I delete the cache or the logs?' }, [], { kind: 'question' }],
  [
    'a kind that is known',
    { statusText: 'Can I delete the cache?', needsInputKind: 'question' },
    [],
    { kind: 'question' },
  ],
]

test.each(cases)('%s', (_name, patch, events, expected) => {
  // The patch comes last, so a case can replace the unknown kind with a known one. With any other
  // runState the kind would be question without a look at the text.
  const task = { runState: 'needs_input', needsInputKind: null, ...patch } as Task
  const run = { id: 'run', role: 'worker', provider: 'gemini' } as Run
  const records = events.map((event, id) => ({ id, runId: run.id, ts: 0, event }))
  const resolved = resolveNeedsInputQuestion(task, { runs: [run], events: { run: records } })
  expect(resolved).toMatchObject({ askerRole: 'worker', ...expected })
})
