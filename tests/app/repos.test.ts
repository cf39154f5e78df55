/*
 * Exercises the repositories tab with real git repositories: staging, committing, pushing, hiding,
 * merging and deploying. One app serves all the tests, and each test adds a project with a folder
 * of its own, so projects and notices of earlier tests can still be around. Changes are made on
 * disk behind the window's back, after which a rescan, a refresh or a reload makes them show. The
 * results are checked both in the window and with git itself.
 */
import { chmodSync } from 'node:fs'
import { join } from 'node:path'
import type { Locator } from 'playwright-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { startApp, type App } from '../support/app.ts'
import { PATIENCE } from '../support/patience.ts'
import { makeEmptyRepo, makeFolder, openRepo, type TestRepo } from '../support/repos.ts'

let app: App
beforeAll(async () => {
  // Deployments run through the user's shell.
  const shell = join(makeFolder({ shell: '#!/bin/sh\nexec /bin/sh -c "$2"\n' }), 'shell')
  // The script hands its second argument to /bin/sh, so it has to be called with one flag before
  // the command. It must be executable before the app starts with it as SHELL.
  chmodSync(shell, 0o755)
  app = await startApp({ env: { SHELL: shell } })
})
afterAll(() => app.quit())

/**
 * These are functions, not finished locators, because app is set only when beforeAll has run.
 */
const card = (name: string): Locator => app.page.getByRole('article', { name, exact: true })
const detail = (name: string): Locator => app.page.getByRole('region', { name, exact: true })
const dialog = (): Locator => app.page.getByRole('dialog')
const toast = (text: string): Locator => app.page.getByRole('region', { name: /^Notifications/ }).getByText(text)

/** A project of its own with these repositories, shown in the repositories tab. */
async function openRepositories(...names: readonly string[]): Promise<readonly TestRepo[]> {
  // A new folder for every call keeps the projects apart, even where two tests both call a
  // repository 'api'. The full path in the navigation tells that the new project has arrived;
  // after that only the first repository's card is awaited, so callers must wait for the others
  // themselves.
  const folder = makeFolder()
  const repos = names.map((name) => makeEmptyRepo(join(folder, name)))
  for (const repo of repos) repo.commit('Initial commit', { 'notes.txt': 'one\ntwo\nthree\nfour\nfive\nsix\nseven\n' })
  app.answerDialog(folder)
  await app.page.getByRole('button', { name: 'Add project folder' }).first().click()
  await app.page.getByRole('navigation', { name: 'Projects' }).getByText(folder, { exact: true }).waitFor()
  await app.page.getByRole('tab', { name: /^Repos/ }).click()
  await card(names[0]!).waitFor()
  return repos
}

test('changes go from a file to the remote, and git says what it thinks of each step', async () => {
  const [api, web, infra] = (await openRepositories('api', 'web', 'infra')) as [TestRepo, TestRepo, TestRepo]
  const remote = makeFolder()
  api.git('init', '--quiet', '--bare', '--initial-branch=main', remote)
  api.git('remote', 'add', 'origin', remote)
  api.write({ 'notes.txt': 'ONE\ntwo\nthree\nfour\nfive\nsix\nseven\n' })
  api.git('add', 'notes.txt')
  // The first line was changed and staged before, the last one is changed only now. So notes.txt
  // stands in both groups with a different difference in each: 'one' to 'ONE' is staged, 'seven'
  // to 'SEVEN' is not.
  api.write({ 'notes.txt': 'ONE\ntwo\nthree\nfour\nfive\nsix\nSEVEN\n', 'new file.txt': 'fresh\n' })
  // The hook refuses the commit until notes.txt contains 'later'. It first prints thirty lines and
  // then its reason in red, so the notice has to scroll to the end and drop the colour codes for
  // the reason to be readable.
  api.write({
    '.git/hooks/pre-commit':
      '#!/bin/sh\ngrep -q later notes.txt || { seq 30; printf "\\033[31mSay\\033[0m later first\\n" >&2; exit 1; }\n',
  })
  chmodSync(join(api.path, '.git/hooks/pre-commit'), 0o755)
  infra.git('checkout', '--quiet', '--detach')
  const rescan = app.page.getByRole('button', { name: 'Rescan', exact: true })
  await rescan.press('Enter')

  await card('api').getByText('2 uncommitted').waitFor()
  // Reading the repositories again must not take the focus from the button that was pressed.
  expect(await rescan.evaluate((button) => button === document.activeElement)).toBe(true)
  // The count is of files, not of changes: notes.txt is both staged and changed but counts once,
  // and new file.txt is the second.
  expect(await card('api').innerText()).toMatch(/main\s+2 uncommitted\s+no upstream$/)
  expect(await card('web').innerText()).toMatch(/main\s+no remote\s+clean$/)
  await expect.poll(() => card('infra').innerText()).toMatch(/\(detached HEAD\)\s+detached\s+clean$/)
  // Only what has somewhere to go asks for attention.
  await expect.poll(() => app.page.getByRole('tab', { name: /^Repos/ }).innerText()).toMatch(/1$/)

  await card('api').press('Enter')
  const view = detail('api')
  const staged = view.getByRole('region', { name: 'Staged' })
  const changes = view.getByRole('region', { name: 'Changes' })
  // Returns the text of the shown lines that fit the pattern. With /^[+-]/ the unchanged lines
  // around a change drop out.
  const lines = (pattern: RegExp): Promise<readonly string[]> =>
    view.locator('code > span > span', { hasText: pattern }).allTextContents()
  await staged.getByRole('button', { name: 'notes.txt' }).click()
  // Repeated until it fits, because the lines of the file chosen before may still be shown when
  // the next is clicked.
  await vi.waitFor(async () => expect(await lines(/^[+-]/)).toEqual(['-one', '+ONE']), PATIENCE)
  await changes.getByRole('button', { name: 'notes.txt' }).click()
  await vi.waitFor(async () => expect(await lines(/^[+-]/)).toEqual(['-seven', '+SEVEN']), PATIENCE)
  await changes.getByRole('button', { name: 'new file.txt' }).click()
  await vi.waitFor(async () => expect(await lines(/^[+-]/)).toEqual(['+fresh']), PATIENCE)

  await view.getByLabel('Commit message').fill('Shout')
  await view.getByRole('button', { name: 'Commit 1 file' }).click()
  await toast('Say later first').waitFor()
  // The distance in pixels between what is visible and the end of the text. Scroll positions can
  // be fractional, so less than 2 counts as the end.
  const unseen = () =>
    toast('Say later first').evaluate((text) => text.scrollHeight - text.clientHeight - text.scrollTop)
  await expect.poll(unseen).toBeLessThan(2)
  // The refused commit must leave the message in place, so that the user can try again without
  // typing it anew.
  expect(await view.getByLabel('Commit message').inputValue()).toBe('Shout')

  // The new text satisfies the hook. Staging everything then adds new file.txt to notes.txt, hence
  // 'Commit 2 files' where it was one before.
  api.write({ 'notes.txt': 'ONE\nlater\n' })
  await changes.getByRole('button', { name: 'Stage all' }).click()
  await view.getByRole('button', { name: 'Commit 2 files' }).waitFor()
  await view.getByLabel('Commit message').press('Control+Enter')
  await view.getByText('Working tree clean.').waitFor()
  expect(await view.getByLabel('Commit message').inputValue()).toBe('')
  expect(api.git('log', '-1', '--format=%s')).toBe('Shout')

  await view.getByRole('button', { name: 'Push (new branch)' }).click()
  await card('api').getByText('origin/main').waitFor()
  expect(openRepo(remote).git('rev-parse', 'main')).toBe(api.git('rev-parse', 'HEAD'))
  expect(await view.getByRole('button', { name: 'Push', exact: true }).isDisabled()).toBe(true)
  // The button just used is now disabled and can no longer hold the focus, which must stay within
  // the view for keyboard users.
  expect(await view.evaluate((place) => place.contains(document.activeElement))).toBe(true)

  const { git } = openRepo(remote)
  // Puts a commit on the remote's main without a work tree, which a bare repository lacks: it has
  // the same files as main and main as its parent. Together with 'Mine' the two histories diverge,
  // so git rejects the push as not a fast-forward.
  git('update-ref', 'refs/heads/main', git('commit-tree', '-p', 'main', '-m', 'Theirs', 'main^{tree}'))
  api.commit('Mine')
  await app.page.getByRole('button', { name: 'Refresh', exact: true }).click()
  await view.getByRole('button', { name: 'Push (1)' }).click()
  // Git's long advice follows.
  await toast('[rejected]').waitFor()
  // Here the reason comes first, so the notice must stay at the top, unlike that of the hook
  // above, whose reason came last.
  expect(await toast('[rejected]').evaluate((text) => text.scrollTop)).toBe(0)

  await card('web').hover()
  await card('web').getByRole('button', { name: 'Hide this repository' }).click()
  await card('web').waitFor({ state: 'detached' })
  await app.page.getByRole('button', { name: 'Undo' }).click()
  await card('web').waitFor()
  // Hiding and bringing back concerns the window only; the repository on disk has no changes from
  // it.
  expect(web.git('status', '--short')).toBe('')
})

test('a package that is added without its repository is told to belong there', async () => {
  const repo = makeEmptyRepo(makeFolder())
  repo.commit('Initial commit', { 'packages/ui/index.ts': '' })
  // The folder lies inside the repository and is not its root, so the notice has to name the path
  // of the repository instead.
  const folder = join(repo.path, 'packages/ui')
  app.answerDialog(folder)
  await app.page.getByRole('button', { name: 'Add project folder' }).first().click()
  const told = `This folder belongs to the repository ${repo.path}.`
  await toast(told).waitFor()
  await app.page.getByRole('tab', { name: /^Repos/ }).click()
  await detail('Repositories').getByText(told).waitFor()
})

test('the arrow keys lead through the files, and staging one leads to the next', async () => {
  const [api] = (await openRepositories('api')) as [TestRepo]
  api.write({ 'a.txt': 'a', 'b.txt': 'b', 'c.txt': 'c' })
  await app.page.getByRole('button', { name: 'Refresh', exact: true }).click()
  const group = (name: string): Locator => detail('api').getByRole('region', { name }).getByRole('listitem')
  // Gives the text of the list entry that has the focus, and undefined when the focus is outside a
  // list, which the wait below treats as not there yet.
  const focused = (): Promise<unknown> => app.page.evaluate('document.activeElement.closest("li")?.textContent')
  await group('Changes').getByRole('button', { name: 'a.txt' }).focus()
  // ArrowDown goes from a.txt to b.txt, ArrowRight moves within that row, and Enter stages the
  // file. Its row then leaves the group, so the focus has to pass on to c.txt.
  for (const key of ['ArrowDown', 'ArrowRight', 'Enter']) await app.page.keyboard.press(key)
  await group('Staged').filter({ hasText: 'b.txt' }).waitFor()
  await vi.waitFor(async () => expect(await focused()).toContain('c.txt'), PATIENCE)
  // One Tab leads out of the list to the commit message, although more files and buttons remain in
  // it.
  await app.page.keyboard.press('Tab')
  expect(
    await detail('api')
      .getByLabel('Commit message')
      .evaluate((it) => it === document.activeElement),
  ).toBe(true)
})

test('a merge that brings no difference can be concluded', async () => {
  const [api] = (await openRepositories('api')) as [TestRepo]
  api.git('checkout', '--quiet', '-b', 'side')
  api.commit('There', { 'notes.txt': 'other\n' })
  // The side branch has a commit and its reversal, so its files equal those of main. The merge
  // then has nothing to stage and yet waits to be committed, which an app that looks only at
  // changed files would miss.
  api.git('revert', '--no-edit', 'HEAD')
  api.git('checkout', '--quiet', 'main')
  api.git('merge', '--quiet', '--no-ff', '--no-commit', 'side')
  await app.page.getByRole('button', { name: 'Refresh', exact: true }).click()
  await card('api').press('Enter')
  await detail('api').getByText('Working tree clean.').waitFor()
  // The check below counts the parts of subject and parents: 'Join side' gives two words and a
  // merge has two parents, four in all. An ordinary commit with this message would give only
  // three.
  await detail('api').getByLabel('Commit message').fill('Join side')
  await detail('api')
    .getByRole('button', { name: /^Commit/ })
    .click()
  // The notice of an earlier test's commit can still be there.
  await vi.waitFor(() => expect(api.git('log', '-1', '--format=%s %P').split(' ')).toHaveLength(4), PATIENCE)
  await toast('Committed').last().waitFor()
})

test('a talkative deployment leaves the window usable and ends with the core’s own account', async () => {
  const [api] = (await openRepositories('api')) as [TestRepo]
  // The loop prints about 1.1 million characters, more than the window keeps. The progress line is
  // then rewritten through a carriage return and an erase code, so only its final state may
  // remain. After that the script waits for a file named go, which lets the test decide when it
  // ends, and it ends with code 3.
  api.commit('Deploy', {
    'deploy.sh': `i=0; while [ $i -lt 11000 ]; do echo "line $i of a hundred characters, more or less, that tells nobody anything they would need to know"; i=$((i+1)); done
printf '\\033[32mUploading\\033[0m  1%%\\r'; sleep 0.2; printf '\\033[KUploading 100%%\\n'
until [ -e go ]; do sleep 0.05; done; printf '\\033[1;31mlast words\\033[0m\\n'; exit 3`,
  })
  await app.kivo(async (kivo) => {
    // The project added last is this test's own. Its other settings are spread in again, because
    // the update is given a whole settings object.
    const { id, settings } = (await kivo.projects.list()).at(-1)!
    await kivo.projects.update(id, { settings: { ...settings, deployCommands: { api: 'sh deploy.sh' } } })
  })
  await app.page.reload()
  await card('api').getByRole('button', { name: 'Deploy' }).click()
  const output = dialog().getByLabel('Output')
  await output.getByText('Uploading 100%').waitFor()
  expect(await output.textContent()).toMatch(/line 10999 [^\n]*\nUploading 100%\n$/)
  const fromEnd = (): Promise<number> =>
    output.evaluate((pane) => pane.scrollHeight - pane.scrollTop - pane.clientHeight)
  // The pane has to follow the output, so its end is in view without any scrolling by the user.
  await vi.waitFor(async () => expect(await fromEnd()).toBeLessThan(2), PATIENCE)
  // Exactly 1,048,576 characters are kept, which is 1024 times 1024. As the last lines were found
  // above, it is the beginning that has been dropped.
  expect((await output.textContent())!.length).toBe(1_048_576)

  // Closing the dialog does not end the deployment. The card still shows it as running, even after
  // the tab has been left and opened again.
  await dialog().getByRole('button', { name: 'Close' }).last().click()
  await card('api').getByRole('button', { name: 'Deploying…' }).waitFor()
  await app.page.getByRole('tab', { name: 'Tasks' }).click()
  await app.page.getByRole('tab', { name: /^Repos/ }).click()
  await card('api').getByRole('button', { name: 'Deploying…' }).waitFor()
  // Only the existence of this file matters: it ends the loop in which the script is waiting.
  api.write({ go: '' })
  await toast('Deployment failed for api').waitFor()
  await app.page.getByRole('button', { name: 'Refresh', exact: true }).click()

  await card('api').getByRole('button', { name: 'Deploy', exact: true }).click()
  await dialog().getByText('Failed', { exact: true }).waitFor()
  // One more line follows the script's last words and carries the exit code 3. The script prints
  // no such line, so it comes from the app.
  expect(await output.textContent()).toMatch(/last words\n[^\n]*3[^\n]*$/)
})
