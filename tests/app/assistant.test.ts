import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { updateChatSchedule } from '../../src/main/db/chatSchedules.ts'
import { getDb, initDb } from '../../src/main/db/open.ts'
import type { ChatMode, ChatSchedule, Project } from '../../src/shared/types.ts'
import { standInAgents, type Step } from '../support/agents/standIns.ts'
import { type App, startApp } from '../support/app.ts'
import { PATIENCE } from '../support/patience.ts'
import { makeFolder, makeRepo } from '../support/repos.ts'

const home = makeFolder()
const agents = standInAgents(home)
const signs = makeFolder()

/** The agent goes on when the test has written the file. */
const waitFor = (file: string): Step => ({ run: `while [ ! -e ${join(signs, file)} ]; do sleep 0.1; done` })
const call = (tool: string, input: object): Step => ({ mcp: { server: 'kivo_agent', tool, arguments: input } })

const start = (): Promise<App> => startApp({ home, path: agents.path, env: agents.env })

/**
 * The callback runs inside the page, where variables of the test are out of reach, so id and patch
 * travel as an argument.
 */
function setMode(app: App, { id, settings }: Project, chatMode: ChatMode): Promise<Project> {
  // Claude Code's guard leaves links to the user.
  const chatAgent = { provider: 'codex', model: 'gpt-6.1-sol' } as const
  const patch = { settings: { ...settings, chatMode, chatAgent } }
  return app.kivo((kivo, input) => kivo.projects.update(input.id, input.patch), { id, patch })
}

const schedules = (app: App, { id }: Project): Promise<readonly ChatSchedule[]> =>
  app.kivo((kivo, project) => kivo.chat.schedules(project), id)

test('an agent loses its rights at once, and the chat tells of what it has done', async () => {
  let app = await start()
  app.answerDialog(makeRepo().path)
  const project = (await app.kivo((kivo) => kivo.projects.create()))!
  await setMode(app, project, 'agent')
  const followUp = call('schedule_follow_up', { inMinutes: 30, prompt: 'Look again' })
  const card = call('create_task', { title: 'Late', description: '' })
  agents.play({ rules: [{ do: [followUp, waitFor('consult'), card] }] })
  await app.kivo((kivo, id) => kivo.chat.send(id, 'Go on', []), project.id)
  // The schedule proves that the first tool call went through while the right was still there.
  // With an earlier change of mode both calls could be refused.
  await vi.waitUntil(async () => (await schedules(app, project)).length === 1, PATIENCE)
  await setMode(app, project, 'consult')
  // The first run is still held in its loop; these rules are for the scheduled run after the
  // restart.
  agents.play({ rules: [{ do: [waitFor('scheduled')], reply: { reply: 'All is well.', tasks: [] } }] })
  writeFileSync(join(signs, 'consult'), '')
  const [reply] = await vi.waitUntil(async () => {
    const { messages } = await app.kivo((kivo, id) => kivo.chat.history(id), project.id)
    return messages[1]?.status !== 'running' && messages.slice(1)
  }, PATIENCE)
  // The array has to match in full, so the refused create_task must be missing from the actions.
  // It shows up in the activity instead.
  expect(reply).toMatchObject({ status: 'completed', actions: [{ tool: 'schedule_follow_up', ok: true }] })
  expect(reply!.activity.map(({ text }) => text)).toContain('Tool reported an error')
  expect(await schedules(app, project)).toMatchObject([{ status: 'paused' }])
  expect(await app.kivo((kivo, id) => kivo.tasks.list(id), project.id)).toEqual([])

  const { id: scheduled } = await app.kivo((kivo, projectId) => {
    const spec = { kind: 'once', at: Date.now() + 3_600_000 } as const
    return kivo.chat.createSchedule({ projectId, title: 'Look', prompt: 'Is all well?', spec, mode: 'consult' })
  }, project.id)
  await app.quit()
  // Its time comes while nobody runs the application.
  initDb(join(home, 'data'))
  // Written after quit and closed before the next start, so that the test and the application
  // don't hold the database at the same time.
  updateChatSchedule(scheduled, { nextRunAt: Date.now() })
  getDb().close()
  app = await start()
  await app.kivo(async (kivo) => {
    const seen: unknown[] = []
    const desktop = {
      seen,
      Notification: class {
        onclick = (): void => undefined
        constructor(title: string, { body }: { readonly body: string }) {
          seen.push([title, body])
          // A caller can set onclick only once it has the object, so the click waits for a later
          // turn.
          setTimeout(() => this.onclick())
        }
      },
    }
    Object.assign(globalThis, desktop)
    kivo.on.openChat((chat) => seen.push(chat))
  })
  // The scheduled run may end only now that notifications and opened chats are recorded.
  writeFileSync(join(signs, 'scheduled'), '')
  const seen = await vi.waitUntil(async () => {
    const found = await app.page.evaluate(() => (globalThis as unknown as { seen: unknown[] }).seen)
    return found.length > 1 && found
  }, PATIENCE)
  expect(seen).toEqual([
    [`kIVO — ${project.name}`, 'All is well.'],
    { projectId: project.id, conversationId: reply!.conversationId },
  ])
  await app.quit()
})
