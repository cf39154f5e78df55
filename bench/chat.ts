import { join } from 'node:path'
import { completeChatTurn, recordChatTurn } from '../src/main/db/chatTurns.ts'
import { createChatConversation } from '../src/main/db/chatConversations.ts'
import { getDb, initDb } from '../src/main/db/open.ts'
import { createProject } from '../src/main/db/projects.ts'
import { standInAgents } from '../tests/support/agents/standIns.ts'
import { startApp } from '../tests/support/app.ts'
import { makeFolder, makeRepo } from '../tests/support/repos.ts'
import type { BenchRow } from './run.ts'
import { near95, typeAndMeasure } from './support/typing.ts'

/**
 * Two messages make a turn: fillChat stores 249 turns, which is 498 messages, and the question
 * sent in rows and its reply make 500.
 */
const MESSAGES = 500
/**
 * A pause of 50 ms after each of the 1,200 pieces makes about a minute of news, which has to
 * outlast the typing.
 */
const NEWS_A_SECOND = 20

/** What the user sees of it changes each time. */
const tool = (at: number): string =>
  `${JSON.stringify({ type: 'assistant', message: { content: [{ type: 'tool_use', id: `t${at}`, name: 'Read', input: {} }] } })}\n`

const REPLY = `The import reads \`sailings.csv\` and **skips** what it knows.

1. It matches line, day and departure.
2. It writes the rest.

\`\`\`ts
const known = new Set(sailings.map(({ line, day, departure }) => [line, day, departure].join()))
\`\`\`

| harbour | sailings |
| --- | --- |
| Kiel | 12 |
| Oslo | 7 |
`

/** Writing below a long conversation, while a reply comes in. */
export async function rows(): Promise<readonly BenchRow[]> {
  const home = makeFolder()
  // Has to be done before the application starts, which then finds the database filled and closed.
  fillChat(join(home, 'data'))
  const news = Array.from({ length: 1200 }, (_, at) => [
    at % 2 ? { say: `Step ${at}` } : { raw: tool(at) },
    { sleep: 1000 / NEWS_A_SECOND },
  ]).flat()
  const agents = standInAgents(makeFolder(), { rules: [{ do: [...news, { hang: true }] }] })
  const app = await startApp({ home, path: agents.path, env: agents.env })
  try {
    const { page } = app
    await page.setViewportSize({ width: 1480, height: 940 })
    // Without a graphics card each frame of a spinner is drawn by the processor, and keys wait for it.
    await page.addStyleTag({ content: '* { animation: none !important }' })
    await page.getByRole('tab', { name: 'Chat' }).click()
    const field = page.getByRole('combobox', { name: 'Message' })
    // Anchored at the start only, so the button may carry more text after the title.
    const conversation = (title: string) => page.getByRole('button', { name: new RegExp(`^${title}`) })
    const articles = page.getByRole('log').getByRole('article')

    // Measured before the long conversation has been opened, so nothing of it can weigh on the
    // quiet figure.
    await conversation('Empty').click()
    await page.getByRole('heading', { name: 'Think it through with AI' }).waitFor()
    const quiet = await typeAndMeasure(page, field)

    const opening = performance.now()
    await conversation('Long').click()
    // The clock stops when the last message can be seen.
    await articles.last().waitFor()
    const opened = performance.now() - opening

    // Index 497 is the last stored message. This wait lies outside the measured opening and makes
    // sure that all of them are there before the typing.
    await articles.nth(MESSAGES - 3).waitFor()
    await field.fill('Go on')
    await field.press('Enter')
    // The button shows that the reply is under way, so the keys are measured during it.
    await page.getByRole('button', { name: 'Stop' }).waitFor()
    const keys = await typeAndMeasure(page, field)
    return [
      { name: `opening a conversation of ${MESSAGES - 2} messages`, value: opened, unit: 'ms' },
      {
        name: `key to paint below ${await articles.count()} messages, one coming in, 95 % of keys`,
        value: near95(keys),
        unit: 'ms',
        limit: 50,
        beside: `${near95(quiet)} ms in an empty conversation`,
      },
    ]
  } finally {
    await app.quit()
  }
}

function fillChat(userData: string): void {
  initDb(userData)
  const project = createProject('Ferry', makeRepo().path)
  const agent = { provider: 'claude', model: 'claude-opus-5-5' } as const
  const long = createChatConversation(project.id, 'Long')
  for (let at = 0; at < MESSAGES / 2 - 1; at++) {
    // Of the two messages of a turn, the second is the reply, which is completed by its id.
    const [, reply] = recordChatTurn(project.id, `Question ${at}`, agent, { conversationId: long.id })
    completeChatTurn(reply.id, REPLY, [])
  }
  createChatConversation(project.id, 'Empty')
  getDb().close()
}
