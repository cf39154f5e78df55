/*
 * Checks what the keyboard does in the real window: where the focus is, which keys reach the
 * terminal, and that no step needs a mouse. Keys go to whatever has the focus, and the outcome is
 * read back from document.activeElement, the number of dialogs or the value of a field. One
 * application serves the tests in turn, so projects and cards stay, and a test has to leave no
 * dialog open. Some tests replace functions of kivo in the page; such a replacement lasts until it
 * is put back or the page is reloaded.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { standInAgents } from '../support/agents/standIns.ts'
import { startApp, type App } from '../support/app.ts'
import { makeFolder, makeRepo } from '../support/repos.ts'

const agents = standInAgents(makeFolder())
let app: App
beforeAll(async () => {
  app = await startApp({ path: agents.path, env: agents.env })
  app.answerDialog(makeFolder({ 'notes.txt': 'x' }))
  await app.page.getByRole('button', { name: 'Add project folder' }).first().click()
})
afterAll(() => app.quit())

/**
 * A count rather than a yes or no, so a second dialog on top of the first would show as 2.
 */
const dialogs = () => app.page.getByRole('dialog').count()
/**
 * Reads again until the matcher agrees or the time is up. Plain expect is kept for what must hold
 * already at that moment.
 */
const eventually = <Value>(read: () => Promise<Value>) => expect.poll(read)

test('a terminal that took the focus by itself leaves the window its keys until somebody writes there', async () => {
  const { page } = app
  const inTerminal = () => page.evaluate<boolean>('document.activeElement.closest(".xterm") !== null')
  // Starts from a focused terminal, and so also proves that closing the dialog of the previous
  // call gave the focus back.
  const press = async (key: string, opened: number) => {
    await eventually(inTerminal).toBe(true)
    await page.keyboard.press(key)
    await eventually(dialogs).toBe(opened)
    // Without an open dialog this Escape would go to the terminal as one more key, so it is
    // pressed just when one is expected.
    if (opened > 0) await page.keyboard.press('Escape')
    await eventually(dialogs).toBe(0)
  }
  await press('Escape', 0)
  await eventually(inTerminal).toBe(true)
  // Nothing has been typed yet, so Shift+Tab still belongs to the window and leaves the terminal.
  // Tab then leads back in.
  await page.keyboard.press('Shift+Tab')
  expect(await inTerminal()).toBe(false)
  await page.keyboard.press('Tab')
  await press('Control+n', 1)
  // The first text written in the terminal. From here on Control+n goes to the shell and opens
  // nothing, while Control+Shift+N still opens the dialog.
  await press('x', 0)
  await press('Control+n', 0)
  await press('Control+Shift+N', 1)
  await press('Tab', 0)
  // Tab, too, now belongs to the terminal and no longer moves the focus out.
  expect(await inTerminal()).toBe(true)
})

test('a double click opens, and a press beside the panel gives the keyboard back', async () => {
  const { page } = app
  for (const name of ['New task', 'Project settings']) {
    const opener = page.getByRole('button', { name }).first()
    // The second click may come when the dialog is already there, and must not count as a press
    // beside the panel that closes it again.
    await opener.dblclick()
    await eventually(() => page.evaluate('document.activeElement.closest("[role=dialog]") !== null')).toBe(true)
    // A point near the upper edge of the window, outside the panel.
    await page.mouse.click(300, 5)
    await eventually(dialogs).toBe(0)
    await eventually(() => opener.evaluate((element) => element === document.activeElement)).toBe(true)
  }
})

test('a file that is picked before the files were found is the one that was typed', async () => {
  const { page } = app
  // An empty query is answered at once with first.ts. Any other waits in asked until its answer()
  // is called, and "late" then finds late.ts. The original is kept in globalThis.search, and the
  // closing undefined leaves evaluate no function to return.
  await page.evaluate(`
    globalThis.search = kivo.projects.searchFiles
    globalThis.asked = []
    kivo.projects.searchFiles = (_id, query) =>
      query === '' ? Promise.resolve(['first.ts']) : new Promise((find) => asked.push({ query, answer: () => find([query + '.ts']) }))
    undefined
  `)
  await page.keyboard.press('Control+Shift+N')
  const field = page.getByRole('dialog').getByRole('combobox')
  const files = page.getByRole('listbox', { name: 'Files' })
  await field.pressSequentially('See @')
  await files.getByText('first.ts').waitFor()
  await field.pressSequentially('late')
  // Enter comes while the search for "late" is still open. It must neither take first.ts from the
  // older list nor be lost: the field stays as typed until the answer comes, and then gets the
  // file and a blank.
  await page.keyboard.press('Enter')
  // The last one: a slow machine asks for the first letters too.
  const asked = () => page.evaluate('asked.at(-1)?.query')
  await eventually(asked).toBe('late')
  expect(await field.inputValue()).toBe('See @late')
  await page.evaluate('asked.at(-1).answer()')
  await eventually(() => field.inputValue()).toBe('See @late.ts ')

  await eventually(() => files.count()).toBe(0)
  // Nobody knows yet that there is none.
  await field.pressSequentially('and @other')
  await eventually(asked).toBe('other')
  // The list for "late" must not come back for "other", whose search has not been answered.
  expect(await files.count()).toBe(0)
  // The following tests use the same page, so the real search has to return. The void keeps
  // evaluate from handing back the function.
  await page.evaluate('void (kivo.projects.searchFiles = globalThis.search)')
  // With text left in it, the dialog could ask about discarding before it closes.
  await field.fill('')
  await page.keyboard.press('Escape')
  await eventually(dialogs).toBe(0)
})

test('a card keeps the focus when its task moves to another column', async () => {
  const { page } = app
  const task = await app.kivo(async (kivo) => {
    const projectId = (await kivo.projects.list())[0]!.id
    return kivo.tasks.create({ projectId, title: 'Wanderer', description: '' })
  })
  await page.getByRole('article', { name: 'Wanderer' }).focus()
  await app.kivo((kivo, id) => kivo.tasks.move(id, 'done', [id]), task.id)
  // Looked up inside the column "Done", so it is the card in its new place that must have the
  // focus.
  const card = page.getByRole('region', { name: 'Done', exact: true }).getByRole('article', { name: 'Wanderer' })
  await eventually(() => card.evaluate((element) => element === document.activeElement)).toBe(true)
})

test('the keyboard goes on with the next card when one is deleted', async () => {
  const { page } = app
  const ids = await app.kivo(async (kivo) => {
    const projectId = (await kivo.projects.list())[0]!.id
    const create = async (title: string) => (await kivo.tasks.create({ projectId, title, description: '' })).id
    // Created one after the other so that their order is certain. A newer card stands before an
    // older one, so after "Goes" comes "Last", the first of these ids.
    return [await create('Last'), await create('Goes'), await create('First')]
  })
  const card = page.locator(`#task-${ids[1]}`)
  await card.focus()
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Delete task' }).press('Enter')
  await page.getByRole('dialog').getByRole('button', { name: 'Delete', exact: true }).press('Enter')
  await card.waitFor({ state: 'detached' })
  await eventually(() => page.evaluate('document.activeElement.id')).toBe(`task-${ids[0]}`)
})

test('what is written while a message is on its way is the next message', async () => {
  const { page } = app
  await app.kivo(async (kivo) => {
    const projectId = (await kivo.projects.list())[0]!.id
    const { id } = await kivo.tasks.create({ projectId, title: 'Slow', description: '' })
    // In review the drawer offers the field for a message to the agent.
    await kivo.tasks.move(id, 'review', [id])
  })
  // The request stays on its way until release() is called. This replacement lasts until a later
  // test reloads the page.
  await page.evaluate('kivo.tasks.requestChanges = () => new Promise((resolve) => (globalThis.release = resolve))')
  await page.getByRole('article', { name: 'Slow' }).click()
  const field = page.getByPlaceholder('Tell the agent what to change…')
  await field.fill('First')
  await page.keyboard.press('Control+Enter')
  // Waits until the message has really been sent; typeof does not throw while release is still
  // undefined.
  await eventually(() => page.evaluate('typeof release')).toBe('function')
  await page.keyboard.type(' Second')
  await page.evaluate('release()')
  // The part that was sent is taken out, along with the blank after it, and what was typed
  // meanwhile stays.
  await eventually(() => field.inputValue()).toBe('Second')
})

test('the focus stays where the user is after a key that draws its place anew', async () => {
  const { page } = app
  app.answerDialog(makeFolder({ 'notes.txt': 'x' }))
  await page.getByRole('button', { name: 'Add project folder' }).first().click()
  // The click returns before the project exists, and the next step reads it as the second of the
  // list.
  await eventually(() => app.kivo(async (kivo) => (await kivo.projects.list()).length)).toBe(2)
  await app.kivo(async (kivo) => {
    const projectId = (await kivo.projects.list())[1]!.id
    await kivo.tasks.create({ projectId, title: 'Told', description: 'At length' })
  })
  // JSON.stringify turns the selector into a string literal for the source that the page
  // evaluates.
  const focused = (selector: string) => page.evaluate(`document.activeElement.matches(${JSON.stringify(selector)})`)
  const card = page.getByRole('article', { name: 'Told' })
  await card.focus()
  await page.keyboard.press('Enter')
  await page.getByTitle('Click to edit').press('Enter')
  await page.keyboard.type(' more')
  await page.keyboard.press('Escape')
  // Checks two things at once: Escape has kept the edited text, and the focus is on the text drawn
  // anew in place of the editor.
  await eventually(() => page.evaluate('document.activeElement.textContent')).toBe('At length more')

  await card.focus()
  await page.keyboard.press('Control+Shift+E')
  await eventually(() => focused('#task-details *')).toBe(true)
  await page.keyboard.press('Control+Shift+E')
  await page.keyboard.press('Escape')

  await page.getByRole('button', { name: /^Toggle terminal/ }).click()
  // Both places vanish when Control+1 shows the first project. The focus must then land on a tab
  // of the main area, from where Control+2 leads back to the card.
  for (const place of [card, page.getByRole('tab', { name: 'Tasks' })]) {
    await place.focus()
    await page.keyboard.press('Control+1')
    await card.waitFor({ state: 'detached' })
    await eventually(() => focused('main [role=tab]')).toBe(true)
    await page.keyboard.press('Control+2')
    await card.waitFor()
  }
  // The second press of the toggle leaves the terminal as it was before the loop.
  await page.getByRole('button', { name: /^Toggle terminal/ }).click()
})

test('after a file was chosen the keys write again, and one undo takes back what they wrote', async () => {
  const { page } = app
  await page.getByRole('button', { name: 'New task' }).first().click()
  // The wait starts before the click and is awaited after it, or the event could pass unnoticed.
  const chooser = page.waitForEvent('filechooser')
  await page
    .getByRole('dialog')
    .getByTitle(/^Attach images/)
    .click()
  await (await chooser).setFiles({ name: 'notes.txt', mimeType: 'text/plain', buffer: Buffer.from('x') })
  await page.getByRole('dialog').getByText('notes.txt').waitFor()
  // Typed without focusing the field first, so the text arrives there only if the chooser gave the
  // focus back.
  await page.keyboard.type('Look at this please')
  const field = page.getByLabel('What should be done?')
  expect(await field.inputValue()).toBe('Look at this please')
  await page.keyboard.press('Control+z')
  expect(await field.inputValue()).toBe('')
  // The text is gone but notes.txt is still attached, so closing asks before it discards.
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Discard changes' }).click()
  await eventually(dialogs).toBe(0)
})

test('a task is written, started, answered, read and landed without a mouse, on a board of 40 cards', async () => {
  const { page } = app
  // Also drops the requestChanges replaced further up, with which the answer "Blue" would never
  // reach the agent.
  await page.reload()
  const repo = makeRepo({ 'door.txt': 'grey\n' })
  app.answerDialog(repo.path)
  await page.getByRole('button', { name: 'Add project folder' }).first().click()
  await page.getByRole('navigation', { name: 'Projects' }).getByText(repo.path, { exact: true }).waitFor()
  await app.kivo(async (kivo) => {
    const { id: projectId } = (await kivo.projects.list()).at(-1)!
    for (let card = 0; card < 40; card += 1)
      await kivo.tasks.create({ projectId, title: `Card ${card}`, description: '' })
  })
  // The order of the rules matters, as both fit a worker that has read "Blue". The first run knows
  // no colour and asks; the run after the answer writes the file.
  agents.play({
    rules: [
      { when: { role: 'worker', text: 'Blue' }, do: [{ run: 'echo blue > door.txt' }] },
      { when: { role: 'worker' }, reply: '<needs_input>Which colour?</needs_input>' },
    ],
  })
  /** Presses a key until what has the focus bears this name. */
  const reach = async (name: RegExp, key = 'Tab'): Promise<void> => {
    const focused = (): Promise<string> =>
      page.evaluate<string>(`(({ ariaLabel, labels, title, placeholder, textContent }) =>
        [ariaLabel, labels?.[0]?.textContent, title, placeholder, textContent].filter(Boolean).join(' '))(document.activeElement)`)
    // The name is checked before each press, so an element that already has the focus needs none.
    // With at most 25 presses, a board where each of 40 cards were a stop could not be crossed.
    for (let press = 0; press < 25 && !name.test(await focused()); press += 1) await page.keyboard.press(key)
    expect(await focused()).toMatch(name)
  }
  await page.keyboard.press('Control+Shift+N')
  await page.getByRole('dialog').waitFor()
  await page.keyboard.type('Paint the door')
  await reach(/^Start right away/)
  await page.keyboard.press('Space')
  await page.keyboard.press('Control+Enter')
  await page.getByRole('dialog').waitFor({ state: 'detached' })

  // Found by its question, because the title is no longer what was typed.
  const card = page.getByRole('article').filter({ hasText: 'Which colour?' })
  await card.waitFor()
  await page.keyboard.press('Control+k')
  // The orchestrator has given it a title.
  await page.keyboard.type('make the change')
  await page.keyboard.press('Enter')
  const drawer = page.getByRole('complementary', { name: 'Task details' })
  await drawer.getByText('Which colour?').first().waitFor()
  await reach(/answer/i)
  await page.keyboard.type('Blue')
  await page.keyboard.press('Control+Enter')

  await drawer.getByRole('button', { name: /^Apply to main/ }).waitFor()
  await reach(/^Changes/)
  await page.keyboard.press('Enter')
  await drawer.getByText('+blue').waitFor()
  await reach(/Apply to main/, 'Shift+Tab')
  await page.keyboard.press('Enter')
  await page.getByRole('dialog').getByText('door.txt').waitFor()
  await reach(/^Apply to main/)
  await page.keyboard.press('Enter')
  await page.getByRole('dialog').getByText('Applied to main as').waitFor()
  await page.keyboard.press('Escape')
  // The agent changed its own copy; the user's file turns blue through the landing.
  expect(repo.read('door.txt')).toBe('blue\n')
})

test('the keys of a Mac write, move and command as they do in its other applications', async () => {
  const { page } = app
  // An init script takes effect from the next load on, hence the reload. It stays with the page,
  // so a test placed after this one would also run as on a Mac.
  await page.addInitScript(`Object.defineProperty(navigator, 'platform', { value: 'MacIntel' })`)
  await page.reload()
  const session = await page.context().newCDPSession(page)
  const withOption = async (key: string, code: string) => {
    const [place] = code.slice(-1)
    // Modifier 1 is Alt, which is Option on a Mac. The key code comes from the last letter of the
    // code: "KeyL" gives "L", which is 76.
    const event = { modifiers: 1, key, code, windowsVirtualKeyCode: place!.charCodeAt(0) }
    await session.send('Input.dispatchKeyEvent', { type: 'keyDown', text: key, ...event })
    await session.send('Input.dispatchKeyEvent', { type: 'keyUp', ...event })
  }
  const terminal = page.locator('.xterm')
  await terminal.click()
  // Collects what the terminal would send to the shell, so that the exact characters can be
  // compared.
  await page.evaluate(`{
    globalThis.written = ''
    kivo.terminal.write = (_id, text) => void (written += text)
  }`)
  await withOption('@', 'KeyL')
  await withOption('∫', 'KeyB')
  await page.keyboard.press('Control+k')
  // Option+L writes the character it stands for, Option+B becomes Escape and "b", and Control+K
  // becomes the control character 11, as K is the eleventh letter.
  await eventually(() => page.evaluate('written')).toBe('@\u001Bb\u000B')

  await page.keyboard.press('Meta+k')
  await eventually(dialogs).toBe(1)
  // Control+K does not act as the command key here: the dialog that Meta+K opened stays, and
  // Meta+K closes it.
  await page.keyboard.press('Control+k')
  expect(await dialogs()).toBe(1)
  await page.keyboard.press('Meta+k')
  await eventually(dialogs).toBe(0)
})
