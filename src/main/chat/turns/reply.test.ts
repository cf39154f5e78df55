import { expect, test } from 'vitest'
import { readReply } from './reply.ts'

test.each<[finalText: string, reply: string]>([
  ['I wrote a.txt: {"a": 1}.', 'I wrote a.txt: {"a": 1}.'],
  ['{"reply": "I wrote a.txt."}', 'I wrote a.txt.'],
])('an agent whose work is done need not do it again for the form of its report: %s', (finalText, reply) => {
  const ended = { exitCode: 0, sessionId: null, structured: null, isError: false, cancelled: false }
  expect(readReply({ ...ended, finalText }, 'agent')).toEqual({ reply, tasks: [] })
  expect(() => readReply({ ...ended, finalText }, 'consult')).toThrow('No tasks were created')
  expect(() => readReply({ ...ended, finalText: '' }, 'agent')).toThrow('Look at what it has done')
})
