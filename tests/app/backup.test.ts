/*
 * Takes backups of a running application and restores them, in the same home folder and in another
 * one, through the settings dialog and the restart that follows. Data made before and after the
 * archive tells whether the restored state is the one that was saved. Two further tests cover a
 * restore that can't go ahead at the start and a quit while the archive is being written; these
 * judge by the files that are left.
 */
import { randomBytes } from 'node:crypto'
import { cpSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { KivoApi } from '../../src/shared/api.ts'
import type { Task } from '../../src/shared/types.ts'
import { standInAgents } from '../support/agents/standIns.ts'
import { type App, restartBy, startApp } from '../support/app.ts'
import { openSettings } from '../support/openSettings.ts'
import { PATIENCE } from '../support/patience.ts'
import { makeEmptyRepo, makeFolder, makeRepo, openRepo } from '../support/repos.ts'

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
  // "Saved" gets into the archive and "Too late" doesn't, so the restored list must hold the first
  // alone.
  const kept = await create('Saved')
  const dialog = await openSettings(app, 'Backup & restore')
  app.answerDialog(archive)
  await dialog.getByRole('button', { name: 'Create backup…' }).click()
  await app.page.getByText(`${archive} (`).waitFor()
  await create('Too late')

  // Matches the staging folder as well as a pre-restore- entry, so an empty list means that
  // neither is there.
  const staged = (): readonly string[] => readdirSync(join(home, 'data')).filter((name) => /restore/.test(name))
  const confirm = dialog.getByRole('alertdialog', { name: 'Confirm restore' })
  const pick = async (): Promise<void> => {
    app.answerDialog(archive)
    await dialog.getByRole('button', { name: 'Restore from backup…' }).click()
    // The counts describe the archive: the application itself has two tasks by now.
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

test('cards go on and land where another user has restored the backup and copied the project', async () => {
  // The rules with "times: 1" are used up by the first runs of "Asks" and "Works"; later worker
  // runs fall to the last rule. That one names its file after the branch: from a branch such as
  // x/asks-1 the first cut takes asks-1 and the second asks, so asks.txt is made.
  const agents = standInAgents(makeFolder(), {
    rules: [
      { when: { role: 'worker', text: 'Asks' }, times: 1, reply: '<needs_input>Red or blue?</needs_input>' },
      { when: { role: 'worker', text: 'Works' }, times: 1, do: [{ run: 'echo half > half.txt' }, { hang: true }] },
      {
        when: { role: 'worker' },
        do: [{ run: 'touch "$(git branch --show-current | cut -d/ -f2 | cut -d- -f1).txt"' }],
      },
    ],
  })
  const [old, home] = [makeFolder(), makeFolder()]
  const start = (folder: string): Promise<App> => startApp({ home: folder, path: agents.path, env: agents.env })
  const archive = join(old, 'all.tar.gz')
  // The repository lies in the folder that is copied later on, so the project moves along with it.
  const repo = makeEmptyRepo(join(old, 'home/shop'))
  repo.commit('Initial commit', { 'README.md': 'A shop\n' })
  let app = await start(old)
  app.answerDialog(repo.path)
  const { id: projectId } = (await app.kivo((kivo) => kivo.projects.create()))!
  const tasks = (): Promise<readonly Task[]> => app.kivo((kivo, id) => kivo.tasks.list(id), projectId)
  const states = async (): Promise<string> =>
    (await tasks())
      .map(({ title, runState }) => `${title} ${runState}`)
      .sort()
      .join()
  for (const title of ['Asks', 'Waits', 'Works']) {
    const { id } = await app.kivo((kivo, task) => kivo.tasks.create(task), { projectId, title, description: 'Do it.' })
    await app.kivo((kivo, task) => kivo.tasks.start(task), id)
  }
  await expect.poll(states).toBe('Asks needs_input,Waits waiting,Works running')
  // The hang comes after the echo in the script, so half.txt is there when the backup is made.
  await vi.waitUntil(() => agents.journal().some(({ event }) => event === 'hang'), PATIENCE)
  app.answerDialog(archive)
  await app.kivo((kivo) => kivo.backup.create())
  await app.quit()
  const left = repo.git('worktree', 'list')

  // Links keep their text as it is; otherwise relative ones would be resolved to paths in the old
  // folder.
  cpSync(join(old, 'home'), join(home, 'home'), { recursive: true, verbatimSymlinks: true })
  app = await start(home)
  const dialog = await openSettings(app, 'Backup & restore')
  app.answerDialog(archive)
  await dialog.getByRole('button', { name: 'Restore from backup…' }).click()
  await restartBy(dialog.getByRole('button', { name: 'Restore and restart' }), home, app.process)
  await app.quit()
  app = await start(home)
  const [asks, waits, works] = (await tasks())
    .toSorted((a, b) => a.title.localeCompare(b.title))
    .map(({ id }) => id) as [string, string, string]
  // The answer and the new start bring on second runs, which end up at the last rule. "Waits" had
  // done its work before the backup.
  await app.kivo((kivo, id) => kivo.tasks.requestChanges(id, 'Blue'), asks)
  await app.kivo((kivo, id) => kivo.tasks.start(id), works)
  await expect.poll(states).toBe('Asks waiting,Waits waiting,Works waiting')
  for (const id of [asks, waits, works]) {
    expect(await app.kivo((kivo, task) => kivo.tasks.apply(task), id)).toMatchObject({ ok: true })
  }
  const landed = openRepo(join(home, 'home/shop')).git('ls-files').split('\n')
  // half.txt comes from the run that was cut off, and its script didn't commit it. It has to land
  // all the same.
  expect(landed).toEqual(['README.md', 'asks.txt', 'half.txt', 'waits.txt', 'works.txt'])
  expect(repo.git('worktree', 'list')).toBe(left)
  await app.quit()
})

test('a start that could not restore the backup says so', async () => {
  // The marker names a staging folder that doesn't exist, so there is nothing to restore from.
  const home = makeFolder({
    'data/restore-pending.json': JSON.stringify({ stagingDir: '.restore-staging-0123456789abcdef', requestedAt: 1 }),
  })
  const app = await startApp({ home })
  // Reading throws until the file exists, which waitFor takes as a reason to try again.
  const told = (): string => readFileSync(join(home, 'desktop/dialogs'), 'utf8')
  await vi.waitFor(() => expect(told()).toContain('The backup was not restored.'), PATIENCE)
  await app.quit()
})

test('quit in the middle of a backup leaves nothing of it', async () => {
  const home = makeFolder()
  const app = await startApp({ home })
  const attachments = join(home, 'data/attachments/task')
  mkdirSync(attachments, { recursive: true })
  // Random bytes hardly compress, so 200 MB keep the backup busy long enough for the quit to fall
  // into the middle of it.
  writeFileSync(join(attachments, 'large'), randomBytes(200_000_000))
  const target = makeFolder()
  app.answerDialog(join(target, 'all.tar.gz'))
  const backup = app.kivo((kivo) => kivo.backup.create())
  // The rejection is expected from the outset, because it arrives while the application is
  // quitting. The quit waits for the first sign of the archive in the target folder.
  await Promise.all([
    expect(backup).rejects.toThrow(),
    vi.waitUntil(() => readdirSync(target).length > 0, PATIENCE).then(() => app.quit()),
  ])
  expect(readdirSync(target)).toEqual([])
  expect(readdirSync(join(home, 'data')).filter((name) => name.startsWith('.backup'))).toEqual([])
})
