import { randomBytes } from 'node:crypto'
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { KivoApi } from '../../src/shared/api.ts'
import { restartBy, startApp } from '../support/app.ts'
import { openSettings } from '../support/openSettings.ts'
import { PATIENCE } from '../support/patience.ts'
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
  const dialog = await openSettings(app, 'Backup & restore')
  app.answerDialog(archive)
  await dialog.getByRole('button', { name: 'Create backup…' }).click()
  await app.page.getByText(`${archive} (`).waitFor()
  await create('Too late')

  const staged = (): readonly string[] => readdirSync(join(home, 'data')).filter((name) => /restore/.test(name))
  const confirm = dialog.getByRole('alertdialog', { name: 'Confirm restore' })
  const pick = async (): Promise<void> => {
    app.answerDialog(archive)
    await dialog.getByRole('button', { name: 'Restore from backup…' }).click()
    await confirm.getByText('1 project, 1 task, 0 chat messages').waitFor()
  }
  await pick()
  expect(staged()).toHaveLength(1)
  await app.page.keyboard.press('Escape')
  await expect.poll(staged).toEqual([])

  await openSettings(app, 'Backup & restore')
  await pick()
  const page = await restartBy(confirm.getByRole('button', { name: 'Restore and restart' }), home, app.process)
  const found = await page.evaluate(
    async ([project, task, attachment]) => {
      const { tasks } = (globalThis as unknown as { kivo: KivoApi }).kivo
      return [(await tasks.list(project)).map(({ title }) => title), await tasks.attachmentData(task, attachment)]
    },
    [projectId, kept.id, kept.attachments[0]!.id] as const,
  )
  expect(found).toEqual([['Saved'], 'data:text/plain;base64,a2VwdA=='])
  expect(staged()).toEqual([expect.stringMatching(/^pre-restore-/)])
  expect(await app.quit()).toBe(0)
})

test('a start that could not restore the backup says so', async () => {
  const home = makeFolder({
    'data/restore-pending.json': JSON.stringify({ stagingDir: '.restore-staging-0123456789abcdef', requestedAt: 1 }),
  })
  const app = await startApp({ home })
  const told = (): string => readFileSync(join(home, 'desktop/dialogs'), 'utf8')
  await vi.waitFor(() => expect(told()).toContain('The backup was not restored.'), PATIENCE)
  await app.quit()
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
    vi.waitUntil(() => readdirSync(target).length > 0, PATIENCE).then(() => app.quit()),
  ])
  expect(readdirSync(target)).toEqual([])
  expect(readdirSync(join(home, 'data')).filter((name) => name.startsWith('.backup'))).toEqual([])
})
