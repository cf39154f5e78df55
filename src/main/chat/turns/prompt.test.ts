import { expect, test } from 'vitest'
import type { ChatApproval, ChatMessage, Project, Task } from '../../../shared/types.ts'
import { buildChatPrompt, chatHistoryForPrompt } from './prompt.ts'

const project = { id: 'p', name: 'Demo', path: '/demo' } as Project

/** A conversation: users ask, "=" answers, "!" is an answer that failed. */
function conversation(...texts: readonly string[]): readonly ChatMessage[] {
  return texts.map((text, sequence) => {
    const mark = /^[=!]/.exec(text)?.[0]
    return {
      id: `m${sequence}`,
      projectId: 'p',
      conversationId: 'c',
      sequence,
      role: mark ? 'assistant' : 'user',
      status: mark === '!' ? 'failed' : 'completed',
      content: mark ? text.slice(1) : text,
      attachments: [],
      createdTaskIds: [],
    } as unknown as ChatMessage
  })
}

test.each<[string, readonly string[], string]>([
  ['leaves out answers that failed', ['a', '!b', 'c', '=d', 'e', '='], 'a c d e'],
  ['never skips an exchange for an older one', ['a', '=b', 'c', `=${'x'.repeat(1500)}`, 'y'.repeat(11_000)], 'y11000'],
  ['gives the latest question whole', ['a', 'y'.repeat(31_000)], 'y31000'],
  ['shortens long answers', ['a', `=${'x'.repeat(2001)}`, 'b'], 'a x2012 b'],
])('the history %s', (_what, texts, expected) => {
  const told = chatHistoryForPrompt(conversation(...texts))
  const brief = ({ content }: ChatMessage): string => (content.length > 9 ? content[0]! + content.length : content)
  expect(told.map(brief).join(' ')).toBe(expected)
})

const contextOf = (prompt: string): Record<string, readonly Record<string, unknown>[]> =>
  JSON.parse(prompt.split('\n').at(-1)!) as never

test('the board fits its budget, with what the turn has touched first', () => {
  const tasks = Array.from({ length: 60 }, (_, index) => ({
    id: `t${index}`,
    projectId: 'p',
    title: 'x',
    column: 'done',
  }))
  const actions = [{ ts: 0, tool: 'start_task', ok: true, summary: '', taskId: 't59' }]
  const board = (titles: string, mode: 'agent' | 'consult') => {
    const all = tasks.map((task) => ({ ...task, title: titles })) as unknown as readonly Task[]
    return contextOf(buildChatPrompt(project, all, conversation('a'), [], { mode, actions }))['tasks']!
  }
  expect(board('x', 'consult')).toHaveLength(50)
  expect(board('x', 'agent')[0]).toEqual({ id: 't59', title: 'x', column: 'done' })
  expect(JSON.stringify(board('x'.repeat(200), 'consult')).length).toBeLessThan(4100)
})

test('many decisions with long results still leave room for the conversation', () => {
  const result = `${'x'.repeat(65_000)}the end`
  const recentDecisions = Array.from(
    { length: 20 },
    (_, id) => ({ id, projectId: 'p', result }) as unknown as ChatApproval,
  )
  const prompt = buildChatPrompt(project, [], conversation('a'), [], { mode: 'agent', recentDecisions })
  expect(prompt.length).toBeLessThan(100_000)
  expect(contextOf(prompt)['recentDecisions']!.at(-1)!['result']).toMatch(/the end$/)
})

test('files are listed by what the agent does with them', () => {
  const currentAttachments = ['/a.pdf', '/b.odd', '/c.png']
  const prompt = buildChatPrompt(project, [], conversation('a'), [], { currentAttachments })
  expect(prompt.split('\n').slice(-7)).toEqual([
    '<attachments>',
    'Images attached to the latest user message (inspect them):',
    '- /b.odd',
    '- /c.png',
    'Documents attached to the latest user message (Markdown/text/PDF — read with file tools):',
    '- /a.pdf',
    '</attachments>',
  ])
})

test('an agent learns which replies the user has undone', () => {
  const messages = conversation('a', '=b', 'c').map((message, at) => ({ ...message, undoneAt: at === 1 ? 1 : null }))
  const told = contextOf(buildChatPrompt(project, [], messages, []))['conversation']!
  expect(told.map(({ undone }) => undone !== undefined)).toEqual([false, true, false])
})
