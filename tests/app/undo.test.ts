import { readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Locator } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Step, standInAgents } from '../support/agents/standIns.ts'
import { type App, startApp } from '../support/app.ts'
import { PATIENCE } from '../support/patience.ts'
import { makeFolder, makeRepo, type TestRepo } from '../support/repos.ts'

/**
 * Kept in a constant because the last test deletes the checkpoints below it.
 */
const home = makeFolder()
const agents = standInAgents(makeFolder())
/**
 * Goes into the working tree without a commit, so git alone can't bring it back and a passing undo
 * must have got it elsewhere.
 */
const LINES = 'never committed\n'.repeat(30)

let app: App
beforeAll(async () => {
  app = await startApp({ home, path: agents.path, env: agents.env })
})
afterAll(() => app.quit())

/** Opens the assistant of a folder. */
async function open(folder: string): Promise<void> {
  // The answer has to be waiting before `projects.create` asks for a folder.
  app.answerDialog(folder)
  await app.kivo(async (kivo) => {
    const { id, settings } = (await kivo.projects.create())!
    const chatAgent = { provider: 'codex', model: 'gpt-6.1-sol' } as const
    await kivo.projects.update(id, { settings: { ...settings, chatMode: 'agent', chatAgent } })
  })
  // The project was made through the API and not by a click, so the page is loaded afresh before
  // its name is looked for.
  await app.page.reload()
  await app.page.getByText(folder.split('/').at(-1)!).first().click()
  await app.page.getByRole('tab', { name: 'Chat' }).click()
}

/** The reply whose agent does this, once it is there. */
async function tell(steps: readonly Step[], answer: string, meanwhile?: () => void | Promise<void>): Promise<Locator> {
  const { page } = app
  await page.getByLabel('Message', { exact: true }).fill('Go on')
  const send = page.getByRole('button', { name: 'Send' })
  // A trial click waits until the button can be pressed but doesn't press it, so the new rules are
  // put in place just before the real click.
  await send.click({ trial: true })
  // The agent's last step waits for this file. The turn thus stays open until `meanwhile` is
  // through, and whatever that does to the folder falls within the turn.
  const sign = join(makeFolder(), 'sign')
  agents.play({ rules: [{ do: [...steps, { until: sign }], reply: { reply: answer, tasks: [] } }] })
  await send.click()
  if (meanwhile) await meanwhile()
  writeFileSync(sign, '')
  const reply = page.getByRole('article', { name: 'Assistant' }).filter({ hasText: answer })
  await reply.waitFor()
  return reply
}

/**
 * With `exact`, a longer name that merely contains the wanted one doesn't match.
 */
const button = (name: string, within: Locator | App['page'] = app.page): Locator =>
  within.getByRole('button', { name, exact: true })

const action = { kind: 'repo_commit', repo: '.', message: 'Tidy the page', files: ['page.md'] }
const request = { title: 'Commit the page', reason: 'It is tidy.', action, continueAfter: false }
const tidy: readonly Step[] = [
  { run: 'echo tidy > page.md && rm draft.md' },
  { mcp: { server: 'kivo_agent', tool: 'request_approval', arguments: request } },
]

async function tidied(): Promise<{ readonly repo: TestRepo; readonly reply: Locator }> {
  const repo = makeRepo({ 'page.md': 'old\n' })
  // Both files differ from the commit before the turn starts: `page.md` is modified and `draft.md`
  // is untracked.
  repo.write({ 'page.md': LINES, 'draft.md': LINES })
  await open(repo.path)
  const reply = await tell(tidy, 'Tidied.')
  await button('Approve', reply).click()
  await reply.getByText('Executed by kIVO.').waitFor()
  return { repo, reply }
}

test('what was never committed comes back after the commit that the assistant has asked for', async () => {
  const { repo, reply } = await tidied()
  await button('Undo', reply).click()
  await button('Restore files').click()
  await reply.getByText(/^Undone /).waitFor()
  // The agent overwrote one file and removed the other, yet both return with their uncommitted
  // text. The commit itself stays, as the next line shows.
  expect([repo.read('page.md'), repo.read('draft.md')]).toEqual([LINES, LINES])
  expect(repo.git('log', '-1', '--format=%s')).toBe('Tidy the page')
})

test('after a merge the dialog tells where the former files are', async () => {
  const { repo, reply } = await tidied()
  // `HEAD~1` is the commit before the approved one, so both branches have a commit of their own
  // and the merge can't be a fast-forward.
  repo.git('checkout', '--quiet', '-b', 'theirs', 'HEAD~1')
  repo.commit('Theirs', { news: 'theirs' })
  repo.git('checkout', '--quiet', 'main')
  repo.git('merge', '--quiet', '--no-edit', 'theirs')
  await button('Undo', reply).click()
  const dialog = app.page.getByRole('dialog', { name: 'This turn can’t be undone now' })
  const told = await dialog.getByText('is kept in').innerText()
  // Takes the path out of a sentence that ends in "kept in some/path." and leaves off the full
  // stop. Without a match `kept` is empty and the read below looks in the wrong place.
  const [, kept = ''] = /kept in (\S+)\.$/.exec(told) ?? []
  expect(repo.read(`${kept}/draft.md`)).toBe(LINES)
  await button('Close', dialog).last().click()
})

test('a reply is shown whatever it has done to the files, and undone as soon as these can be compared', async () => {
  const repo = makeRepo({ 'src/deep/file': 'mine', 'notes.md': 'mine' })
  await open(repo.path)
  const replaced = await tell([{ run: 'rm -r src; echo file > src' }], 'Replaced.', async () => {
    // What comes later is not its own.
    await app.page.getByText('Tool finished').waitFor()
    // A link whose target doesn't exist, made while the turn is open but not by the agent.
    // Following it would fail.
    symlinkSync('ann@laptop.4711:1', join(repo.path, '.#notes.md'))
  })
  await button('Undo', replaced).click()
  await button('Restore files').click()
  await replaced.getByText(/^Undone /).waitFor()
  // One line of status proves two things: `src` is a folder with its committed file again, and the
  // link that came from elsewhere was left alone.
  expect(repo.git('status', '--short')).toBe('?? .#notes.md')

  const index = join(repo.path, '.git/index')
  const reply = await tell([{ run: 'echo theirs > notes.md' }], 'Written.', async () => {
    // The agent's write must have happened before the index is spoilt, or the turn would meet the
    // broken index earlier than intended.
    await expect.poll(() => repo.read('notes.md'), PATIENCE).toBe('theirs\n')
    renameSync(index, `${index}.away`)
    writeFileSync(index, 'no index')
  })
  await reply.getByText('Could not determine turn changes').first().waitFor()
  await button('Undo', reply).click()
  await app.page.getByRole('dialog', { name: 'This turn can’t be undone now' }).waitFor()
  await app.page.keyboard.press('Escape')
  // With the real index back, the same Undo button that was refused a moment ago leads to the
  // restore dialog, so the refusal isn't final.
  renameSync(`${index}.away`, index)
  await button('Undo', reply).click()
  await app.page.getByRole('dialog').getByText('notes.md').waitFor()
  await button('Restore files').click()
  await reply.getByText(/^Undone /).waitFor()
  expect(repo.read('notes.md')).toBe('mine')
})

test('a folder without git whose checkpoints are gone says so', async () => {
  const folder = makeFolder({ 'notes.md': 'mine' })
  await open(folder)
  const reply = await tell([{ run: 'echo theirs > notes.md' }], 'Written.', () =>
    expect.poll(() => readFileSync(join(folder, 'notes.md'), 'utf8'), PATIENCE).toBe('theirs\n'),
  )
  // All tests share this home, so the earlier replies lose their checkpoints too. This works
  // because the test comes last.
  rmSync(join(home, 'data/checkpoints'), { recursive: true })
  await button('Undo', reply).click()
  await app.page.getByText('Checkpoint has expired').waitFor()
  await app.page.keyboard.press('Escape')
})
