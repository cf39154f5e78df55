import { randomBytes } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { chromium } from 'playwright-core'
import { expect, test, vi } from 'vitest'
import type { KivoApi } from '../../src/shared/api.ts'
import { startApp } from '../support/app.ts'
import { makeFolder, makeRepo } from '../support/repos.ts'

test('a restored backup is what the application starts anew with', async () => {
  const home = makeFolder()
  const archive = join(home, 'all.tar.gz')
  const app = await startApp({ home })
  app.answerDialog(makeRepo().path)
  const { id: projectId } = (await app.kivo((kivo) => kivo.projects.create()))!
  const create = (title: string): Promise<{ id: string; attachments: readonly { id: string }[] }> =>
    app.kivo(
      (kivo, input) => {
        const note = { name: 'note.txt', mimeType: 'text/plain', data: new Uint8Array([107, 101, 112, 116]) }
        return kivo.tasks.create({ ...input, description: '', images: [note] })
      },
      { projectId, title },
    )
  const kept = await create('Saved')
  app.answerDialog(archive)
  expect(await app.kivo((kivo) => kivo.backup.create())).toMatchObject({ path: archive })
  await create('Too late')

  app.answerDialog(archive)
  const preview = (await app.kivo((kivo) => kivo.backup.pickRestore()))!
  expect(preview).toMatchObject({ sameMachine: true, counts: { projects: 1, tasks: 1 }, warnings: [] })
  const portFile = join(home, 'data/browser/DevToolsActivePort')
  rmSync(portFile)
  // The page may be gone before the answer has reached it.
  await Promise.allSettled([app.kivo((kivo, id) => kivo.backup.applyRestore(id), preview.stagingId)])

  const port = await vi.waitUntil(() => existsSync(portFile) && readFileSync(portFile, 'utf8').split('\n')[0], 30_000)
  const successor = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
  const page = successor.contexts()[0]!.pages()[0]!
  await page.waitForFunction('globalThis.kivo !== undefined')
  const found = await page.evaluate(
    async ([project, task, attachment]) => {
      const { tasks } = (globalThis as unknown as { kivo: KivoApi }).kivo
      return [(await tasks.list(project)).map(({ title }) => title), await tasks.attachmentData(task, attachment)]
    },
    [projectId, kept.id, kept.attachments[0]!.id] as const,
  )
  expect(found).toEqual([['Saved'], 'data:text/plain;base64,a2VwdA=='])
  expect(readdirSync(join(home, 'data')).filter((name) => /restore/.test(name))).toEqual([
    expect.stringMatching(/^pre-restore-/),
  ])
  expect(await app.quit()).toBe(0)
})

test('quit in the middle of a backup leaves nothing of it', async () => {
  const home = makeFolder()
  const app = await startApp({ home })
  const attachments = join(home, 'data/attachments/task')
  mkdirSync(attachments, { recursive: true })
  writeFileSync(join(attachments, 'large'), randomBytes(200_000_000))
  const target = makeFolder()
  app.answerDialog(join(target, 'all.tar.gz'))
  const backup = app.kivo((kivo) => kivo.backup.create())
  await Promise.all([
    expect(backup).rejects.toThrow(),
    vi.waitUntil(() => readdirSync(target).length > 0, 20_000).then(() => app.quit()),
  ])
  expect(readdirSync(target)).toEqual([])
  expect(readdirSync(join(home, 'data')).filter((name) => name.startsWith('.backup'))).toEqual([])
})
