import type { Locator } from 'playwright-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { AgentConfig, Project } from '../../src/shared/types.ts'
import { standInAgents } from '../support/agents/standIns.ts'
import { startApp, type App } from '../support/app.ts'
import { startKeychain } from '../support/keychain.ts'
import { leadApplicationTo } from '../support/openrouter/application.ts'
import { KEY } from '../support/openrouter/hosted.ts'
import { startService, type Service, type Step } from '../support/openrouter/service.ts'
import { makeFolder, makeRepo } from '../support/repos.ts'

const WORKER: AgentConfig = { provider: 'openrouter', model: 'anthropic/stand-in', label: 'Hosted', tier: 'standard' }
const REVIEWER: AgentConfig = { provider: 'openrouter', model: 'openai/stand-in', label: 'Other family' }

let service: Service
let app: App
beforeAll(async () => {
  service = await startService()
  const agents = standInAgents(makeFolder())
  const env = {
    ...agents.env,
    ...(await leadApplicationTo(service.port)),
    DBUS_SESSION_BUS_ADDRESS: await startKeychain(),
  }
  app = await startApp({ path: agents.path, env })
  await app.kivo(
    async (kivo, { key, worker, reviewer }) => {
      await kivo.openrouter.saveKey({ key })
      await kivo.openrouter.refreshModels()
      await kivo.openrouter.setEnabledModels({ models: [worker.model, reviewer.model] })
      await kivo.workers.set([worker])
    },
    { key: KEY, worker: WORKER, reviewer: REVIEWER },
  )
})
afterAll(async () => {
  await app.quit()
  await service.close()
})

const drawer = (): Locator => app.page.getByRole('complementary', { name: 'Task details' })
const dialog = (): Locator => app.page.getByRole('dialog')
const button = (name: string | RegExp): Locator => drawer().getByRole('button', { name })

test('a hosted model does a card, another one reviews it, and it lands', async () => {
  const repo = makeRepo({ 'a.txt': 'one\n' })
  app.answerDialog(repo.path)
  const project = (await app.kivo((kivo) => kivo.projects.create()))!
  await app.page.reload()
  await app.kivo(
    async (kivo, { id, settings, reviewer }: Project & { reviewer: AgentConfig }) => {
      const agents = { ...settings.agents, reviewer }
      await kivo.projects.update(id, { settings: { ...settings, agents } })
      await kivo.tasks.create({ projectId: id, title: 'Count on', description: 'After one comes two.' })
    },
    { ...project, reviewer: REVIEWER },
  )
  const work: readonly Step[] = [
    { calls: [{ name: 'Grep', args: { pattern: 'one' } }] },
    { calls: [{ name: 'Edit', args: { file_path: 'a.txt', old_string: 'one\n', new_string: 'one\ntwo\n' } }] },
    { calls: [{ name: 'Bash', args: { command: 'git diff --stat' } }] },
    { text: 'Counted on.' },
  ]
  let done = 0
  const verdict = { verdict: 'approve', summary: 'Well counted', comments: [] }
  service.play(({ model }) => (model === WORKER.model ? work[done++]! : { text: JSON.stringify(verdict) }))

  await app.page.getByRole('article', { name: 'Count on' }).click()
  await button('Run with a specific worker').click()
  await app.page.getByRole('menuitem', { name: /^Hosted/ }).click()
  await drawer().getByText('Reviewer approved: Well counted').first().waitFor({ timeout: 30_000 })
  await button(/^Apply to main/).click()
  await dialog().getByRole('button', { name: 'Apply to main' }).click()
  await vi.waitFor(() => expect(repo.read('a.txt')).toBe('one\ntwo\n'), { timeout: 10_000 })
})
