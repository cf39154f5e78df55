import { chmodSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { getDb, initDb } from '../../src/main/db/open.ts'
import { writeSetting } from '../../src/main/db/settings.ts'
import { standInAgents } from '../support/agents/standIns.ts'
import { startApp } from '../support/app.ts'
import { openSettings } from '../support/openSettings.ts'
import { PATIENCE } from '../support/patience.ts'
import { makeFolder, makeRepo } from '../support/repos.ts'

/** Asks for a code, as the tool does, and goes on when the test lets it. */
const LOGIN = `#!/bin/sh
[ "$1 $2" = "auth login" ] || exec "$AGENTS/claude" "$@"
wait_for() { while [ ! -e "$(dirname "$0")/$1" ]; do sleep 0.05; done; }
printf 'Visit the page and come back.\\r\\nCode > '
read code
[ "$code" = wrong ] && exit 3
echo Checking
wait_for closed; echo 'While nobody looked'
wait_for reopened; exec "$AGENTS/claude" "$@"
`

test('an account logs in while the settings are closed, and is who the next agent works as', async () => {
  const agents = standInAgents(makeFolder())
  const tool = makeFolder({ claude: LOGIN })
  chmodSync(join(tool, 'claude'), 0o755)
  const app = await startApp({ path: [tool, ...agents.path], env: { ...agents.env, AGENTS: agents.path[0]! } })
  const { page } = app
  // Without a graphics card terminals draw plain text, which can be read.
  await page.addInitScript(() => {
    HTMLCanvasElement.prototype.getContext = () => null
  })
  // An init script runs only on pages loaded after it was added, so the page already open has to
  // load again.
  await page.reload()
  const dialog = await openSettings(app, 'Subscriptions')
  const claude = dialog.getByRole('region', { name: 'Claude (Claude Code)', exact: true })
  // Index 1 is the account added below. The same position is read from the subscriptions list at
  // the end, so the two must agree.
  const account = claude.getByRole('article').nth(1)
  const login = dialog.getByRole('region', { name: /^Log in · / })
  // Rows are padded and break at the terminal's width, so runs of white space are folded into one
  // space before comparing.
  const screen = async (): Promise<string> =>
    (await login.locator('.xterm-rows').innerText()).replace(/\s+/g, ' ').trim()
  const asked = (): Promise<void> => expect.poll(screen).toBe('Visit the page and come back. Code >')

  await claude.getByRole('button', { name: 'Add account' }).click()
  await asked()
  await page.keyboard.type('wrong\n')
  await login.getByText('Exited with code 3.').waitFor()
  // The terminal of a login that has ended keeps no key from the dialog.
  await page.keyboard.press('Escape')
  await dialog.waitFor({ state: 'detached' })

  await openSettings(app, 'Subscriptions')
  await account.getByRole('button', { name: 'Log in' }).click()
  await asked()
  // While the login runs, Escape goes to the terminal and the dialog stays open. The key may leave
  // a trace before the typed code, which the pattern further down allows for with `.*right`.
  await page.keyboard.press('Escape')
  await page.keyboard.type('right\n')
  await login.getByText('Checking').waitFor()
  await dialog.getByRole('button', { name: 'Close settings' }).click()
  await dialog.waitFor({ state: 'detached' })
  // The script looks for its markers in its own folder. Writing this one after the dialog is gone
  // makes the next line of output appear with no terminal on show.
  writeFileSync(join(tool, 'closed'), '')

  await openSettings(app, 'Subscriptions')
  // This has to rejoin the login still running. A fresh one would stop at the prompt for a code,
  // and the awaited line would not come.
  await account.getByRole('button', { name: 'Log in' }).click()
  await login.getByText('While nobody looked').waitFor()
  writeFileSync(join(tool, 'reopened'), '')
  await login.getByText('Finished.').waitFor()
  await expect
    .poll(screen)
    .toMatch(/^Visit the page and come back. Code > .*right Checking While nobody looked Logged in/)
  await account.getByText('Logged in').waitFor()
  await account.getByRole('radio').check()
  await account.getByText('Active').waitFor()

  app.answerDialog(makeRepo().path)
  const folder = await app.kivo(async (kivo) => {
    const { id: projectId } = (await kivo.projects.create())!
    const { id } = await kivo.tasks.create({ projectId, title: 'Change it', description: 'As told.' })
    await kivo.tasks.start(id)
    return (await kivo.subscriptions.list()).claude[1]!.configDir
  })
  const run = await vi.waitUntil(() => agents.runs().find((played) => played.tool === 'claude'), PATIENCE)
  expect(run.env['CLAUDE_CONFIG_DIR']).toBe(folder)
  expect(await app.quit()).toBe(0)
})

test('without any agent tool the settings say what to install, and tiers are arranged by keyboard', async () => {
  const home = makeFolder()
  mkdirSync(join(home, 'data'))
  initDb(join(home, 'data'))
  // As older settings are taken over.
  writeSetting('openrouter.migratedWorkers', [
    { provider: 'openrouter', model: 'mixture', label: 'Mixture', tier: 'standard' },
  ])
  // The test's own connection is closed before the app opens the same database.
  getDb().close()
  const app = await startApp({ home })
  const { page } = app
  const dialog = await openSettings(app, 'Subscriptions')
  for (const command of ['claude', 'codex', 'agy', 'cursor-agent']) {
    const account = dialog.getByRole('article').filter({ hasText: `the ${command} CLI` })
    await account.getByText('Logged out').waitFor()
    await account.getByRole('button', { name: 'Log in' }).click()
    await dialog.getByRole('alert').getByText(`(\`${command}\`) was not found on PATH. Install it`).waitFor()
  }

  await dialog.getByRole('tab', { name: 'Models & tiers' }).click()
  const tier = dialog.getByRole('region', { name: 'standard tier' })
  const badge = tier.getByText('after subscriptions')
  await badge.waitFor()
  await tier.getByRole('button', { name: 'Add model' }).press('Enter')
  const order = (): Promise<readonly string[]> =>
    app.kivo(async (kivo) =>
      (await kivo.workers.get()).filter((one) => one.tier === 'standard').map((one) => one.model),
    )
  await expect.poll(order).toEqual(['claude-sonnet-5-5', 'gpt-6.1-terra', 'mixture'])
  // The last button belongs to `mixture`, in third place. Focus is set just this once, so each
  // later Enter relies on it following the moved row: the first press takes the model from third
  // to second, the next from second to first.
  await tier.getByRole('button', { name: 'Move up' }).last().focus()
  await page.keyboard.press('Enter')
  await badge.waitFor({ state: 'detached' })
  await page.keyboard.press('Enter')
  await expect.poll(order).toEqual(['mixture', 'claude-sonnet-5-5', 'gpt-6.1-terra'])
  // It can't go higher: the focus is on its way down.
  await page.keyboard.press('Enter')
  await expect.poll(order).toEqual(['claude-sonnet-5-5', 'mixture', 'gpt-6.1-terra'])
  expect(await app.quit()).toBe(0)
})
