import { existsSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import type { ChatMessage } from '../../src/shared/types.ts'
import { standInAgents } from '../support/agents/standIns.ts'
import { type App, startApp } from '../support/app.ts'
import { isAlive } from '../support/processes.ts'
import { makeFolder, makeRepo } from '../support/repos.ts'

const home = makeFolder()
const agents = standInAgents(home)
const repo = makeRepo({ 'a.txt': 'a\n' })

const lastMessage = (app: App, projectId: string): Promise<ChatMessage> =>
  app.kivo(async (kivo, id) => (await kivo.chat.history(id)).messages.at(-1)!, projectId)

test('the chat reads and puts tasks on the board, and quit ends an agent that will not go', async () => {
  const app = await startApp({ home, path: agents.path, env: agents.env })
  app.answerDialog(repo.path)
  const project = (await app.kivo((kivo) => kivo.projects.create()))!
  await app.page.reload()

  const tasks = ['Paint the door', 'Oil the hinge'].map((title) => ({ title, description: '' }))
  agents.play({ rules: [{ when: { role: 'chat' }, reply: { reply: 'Added both.', tasks } }] })
  const snapshot = await app.kivo((kivo, id) => {
    const file = (name: string) => ({ name, mimeType: 'text/plain', data: new Uint8Array([65]) })
    return kivo.chat.send(id, 'Create two tasks', [file('1.txt'), file('2.txt'), file('3.txt')])
  }, project.id)
  expect(snapshot.messages.map(({ status }) => status)).toEqual(['completed', 'running'])
  for (const { title } of tasks) await app.page.getByText(title).first().waitFor()
  const cards = await app.kivo((kivo, id) => kivo.tasks.list(id), project.id)
  const files = cards.flatMap(({ attachments }) => attachments.map(({ path }) => path))
  expect(new Set(files.filter(existsSync)).size).toBe(6)

  agents.play({ rules: [{ do: [{ ignoreTerm: true }, { hang: true }] }] })
  await app.kivo((kivo, id) => kivo.chat.send(id, 'Think', []), project.id)
  const hanging = await vi.waitUntil(() => agents.journal().find(({ event }) => event === 'hang'), 20_000)
  await app.quit()
  expect(isAlive(hanging.pid)).toBe(false)

  const next = await startApp({ home, path: agents.path, env: agents.env })
  expect(await lastMessage(next, project.id)).toMatchObject({ status: 'cancelled', error: 'Stopped by you.' })
  await next.quit()
})
