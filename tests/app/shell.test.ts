/*
 * Checks the window itself: what it remembers, its terminal, its keys and menus, and how it copes
 * with a crash and with pictures. Each test gets a newly started app, but on the same home, so
 * projects and the state of the window carry over from one test to the next. The first test adds
 * the projects and leaves the first of them open, and later ones rely on that, so the order
 * counts. Terminal tests call readTerminal first, which reloads the page so that the screen can be
 * read as text.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Locator } from 'playwright-core'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { startApp, type App } from '../support/app.ts'
import { makeFolder } from '../support/repos.ts'

const home = makeFolder()

// A login shell that can be typed into; for anything else it leaves the test's own PATH alone.
const shell = join(home, 'shell')
// Given at least two arguments, such as flags and a command, it runs the second. With fewer it
// becomes an interactive sh whose prompt, "> ", is what the terminal tests wait for.
writeFileSync(shell, '#!/bin/sh\n[ $# -gt 1 ] && exec /bin/sh -c "$2"\nPS1="> " exec /bin/sh -i\n', { mode: 0o755 })

let app: App
const start = async (): Promise<void> => {
  app = await startApp({ home, env: { SHELL: shell } })
}
beforeEach(start)
afterEach(() => app.quit())

async function addProject(folder: string): Promise<void> {
  app.answerDialog(folder)
  await app.page.getByRole('button', { name: 'Add project folder' }).first().click()
  await app.page.getByRole('navigation', { name: 'Projects' }).getByText(folder, { exact: true }).waitFor()
}

/** A busy machine takes its time. */
const eventually = <Value>(read: () => Value | Promise<Value>, message = '') => expect.poll(read, { message })

const terminal = () => app.page.getByRole('region', { name: 'Terminal' })

/** Reads as the file does, or as nothing while there is none. */
function typedInto(file: string): string {
  try {
    // In latin1 each byte is one character, so escape bytes can be matched one by one.
    return readFileSync(file, 'latin1')
  } catch {
    return ''
  }
}

test('a restart finds the window as it was left', async () => {
  const { page } = app
  await page.getByRole('heading', { name: 'Your agent team' }).waitFor()
  const first = makeFolder({ 'notes.txt': 'x' })
  await addProject(first)
  await addProject(makeFolder({ 'notes.txt': 'y' }))
  // Going back to the first project shows that the choice is remembered, not just the project
  // added last.
  await page.getByRole('navigation', { name: 'Projects' }).getByText(first, { exact: true }).click()
  await page.getByRole('tab', { name: 'Documents' }).click()

  const edge = page.getByTitle('Drag to resize')
  const { x, y } = (await edge.boundingBox())!
  // Grips the edge 4 pixels below its top and pulls it from y + 4 to y − 76, which is 80 pixels
  // up.
  await page.mouse.move(x + 200, y + 4)
  await page.mouse.down()
  await page.mouse.move(x + 200, y - 76)
  await page.mouse.up()
  const height = (await terminal().boundingBox())!.height
  // The fixed number shows that the drag took effect. Otherwise the comparison after the restart
  // could pass with a height nobody had changed.
  expect(height).toBe(340)

  await app.quit()
  await start()
  await eventually(() => app.page.getByRole('tab', { selected: true }).textContent()).toBe('Documents')
  expect(await app.page.locator('nav [aria-current]').textContent()).toContain(first)
  expect((await terminal().boundingBox())!.height).toBe(height)
})

/** Gives what the terminal shows. Without a graphics card it draws plain text, which can be read. */
async function readTerminal(): Promise<() => Promise<string>> {
  // An init script runs before the page's own scripts and on each later load too, so the screen
  // stays readable after the reloads in the tests. The page already open needs the reload below.
  await app.page.addInitScript(() => {
    HTMLCanvasElement.prototype.getContext = () => null
  })
  await app.page.reload()
  const screen = terminal().locator('.xterm-rows')
  // The rows hold non-breaking spaces and are joined without line breaks, so words from two rows
  // can stand directly side by side. Only rows on the screen are read, not those scrolled away.
  return async () => (await screen.textContent())!.replaceAll('\u00a0', ' ')
}

test('a reloaded page joins its shell: old questions get no second answer, running output no second line', async () => {
  const { page } = app
  const text = await readTerminal()
  await eventually(text).toContain('>')

  // A program asks the terminal where its cursor is, then records whatever is typed.
  const typed = join(makeFolder(), 'typed')
  // The terminal's answer has no line end. Without raw mode it would be held back until Enter, and
  // cat would not get it.
  await page.keyboard.type(`stty raw -echo; printf '\\033[6n'; exec cat > ${typed}\n`)
  // The answer is an escape byte, "[", the row, ";", the column and "R", for instance "[2;1R"
  // after the escape byte.
  await eventually(() => typedInto(typed)).toMatch(/^.\[\d+;\d+R$/)
  const answer = typedInto(typed)
  await page.reload()
  // The old output, with the question in it, has been drawn again by now. A second answer would be
  // in the file before the "x".
  await eventually(text).toContain('stty raw')
  await terminal().locator('.xterm').click()
  await page.keyboard.type('x')
  await eventually(() => typedInto(typed)).toBe(`${answer}x`)

  const project = await app.kivo(async (kivo) => (await kivo.projects.list())[0]!.id)
  await app.kivo((kivo, id) => kivo.terminal.kill(`project:${id}`), project)
  await eventually(text).toContain('press any key to restart')
  await page.keyboard.press('Enter')
  // Apart from spaces the new shell's screen holds nothing but its prompt.
  await eventually(async () => (await text()).trim()).toBe('>')

  // The clear wipes the typed command off the screen, so the text begins with the numbers. With
  // 400 pauses of 5 ms the loop runs for at least two seconds, long enough to reload in the
  // middle.
  await page.keyboard.type(
    'clear; i=0; while [ $i -lt 400 ]; do i=$((i+1)); printf "$i "; sleep 0.005; done; echo end\n',
  )
  // The word boundary keeps 150 or 250 from counting as 50.
  await eventually(text).toMatch(/\b50 /)
  await page.reload()
  await eventually(text).toContain('400 end')
  const numbers = (await text()).match(/^[\d ]+/)![0]
  // Spaces are dropped on both sides of the comparison, which leaves "123…400". A number lost or
  // drawn twice in the reload would break that row of digits.
  expect(numbers.replaceAll(' ', '')).toBe(Array.from({ length: 400 }, (_, at) => at + 1).join(''))
})

test('a shell gets what is typed while a reloaded page still draws its old text', async () => {
  const { page } = app
  const text = await readTerminal()
  await eventually(text).toContain('>')
  // The quotes split the word in the echoed command, so "ready" can only come from the output. The
  // numbers give the reloaded page plenty to draw.
  await page.keyboard.type('seq 100000; echo rea""dy\n')
  await eventually(text).toContain('ready')
  await page.reload()
  // Waits for the focus only, not for the text, so that the typing falls into the drawing.
  await terminal().locator('textarea:focus').waitFor({ state: 'attached' })
  await page.keyboard.type('echo wh""ole\n')
  await eventually(text).toContain('whole')
})

test('an emoji is as wide as shells take it to be', async () => {
  await eventually(await readTerminal()).toContain('>')
  const typed = join(makeFolder(), 'typed')
  // The carriage return puts the cursor in column 1. An emoji two cells wide leaves it in column
  // 3, one cell would leave it in column 2.
  await app.page.keyboard.type(`stty raw -echo; printf '\\r🚀\\033[6n'; exec cat > ${typed}\n`)
  await eventually(() => typedInto(typed)).toMatch(/;3R$/)
})

test('a shell that has ended leaves its last words until a key is pressed', async () => {
  const { page } = app
  const text = await readTerminal()
  // The exec puts the new sh in the shell's place, so its exit code 3 is that of the terminal's
  // process.
  await eventually(text).toContain('>')
  // The terminal reports the focus from now on, as for many editors. With an echo, that could come between the words.
  await page.keyboard.type("stty -echo; clear; printf '\\033[?1004h'; exec sh -c 'echo last words; exit 3'\n")
  await eventually(text).toContain('last words[process exited with code 3 — press any key to restart]')
  // Counts the calls of ensure from here on, while still passing them through. The closing
  // undefined keeps evaluate from taking the assigned function for its result.
  await page.evaluate(`
    globalThis.starts = 0
    globalThis.ensure = kivo.terminal.ensure
    kivo.terminal.ensure = (...args) => (starts++, ensure(...args))
    undefined
  `)
  // Changing the tab and clicking move the focus, which the terminal reports as input. That is no
  // key press and must not start a shell.
  await page.getByRole('tab', { name: 'Tasks' }).click()
  await terminal().locator('.xterm').click()
  expect(await page.evaluate('starts')).toBe(0)
  await page.keyboard.press('x')
  // The "x" only woke the terminal: it does not show up after the new prompt.
  await eventually(async () => (await text()).trim()).toBe('>')
  expect(await page.evaluate('starts')).toBe(1)
})

test('a screen that crashes takes nothing else with it and can be tried again', async () => {
  const { page } = app
  await page.getByRole('tab', { name: 'Tasks' }).click()
  // A null in the list makes the screen fail. The real function is kept aside and put back before
  // the second try.
  await page.evaluate(`globalThis.listDocuments = kivo.documents.list; kivo.documents.list = async () => [null]`)
  await page.getByRole('tab', { name: 'Documents' }).click()
  await page.getByText('Documents crashed').waitFor()
  const toggle = page.getByRole('button', { name: 'Toggle terminal' })
  await toggle.click()
  await eventually(() => toggle.getAttribute('aria-expanded')).toBe('false')
  // The second click opens the terminal again. Its state is saved in the home, and the test of the
  // keys expects its first toggle to store "false".
  await toggle.click()
  await page.evaluate(`kivo.documents.list = globalThis.listDocuments`)
  await page.getByRole('button', { name: 'Try again' }).click()
  await eventually(() => page.getByText('Documents crashed').count()).toBe(0)
})

/** Creates a task under review with a picture and opens it. Gives the field for messages to its agents. */
async function openTask(title: string) {
  const { page } = app
  await page.getByRole('tab', { name: 'Tasks' }).click()
  await app.kivo(async (kivo, name) => {
    const dot = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='
    const data = Uint8Array.from(atob(dot), (character) => character.charCodeAt(0))
    const projectId = (await kivo.projects.list())[0]!.id
    const images = [{ name: 'dot.png', mimeType: 'image/png', data }]
    const { id } = await kivo.tasks.create({ projectId, title: name, description: 'Look', images })
    const reviewed = (await kivo.tasks.list(projectId)).filter(({ column }) => column === 'review')
    // Takes the whole order of the column: the new task first, then those that were already under
    // review.
    await kivo.tasks.move(id, 'review', [id, ...reviewed.map((task) => task.id)])
  }, title)
  await page.getByRole('heading', { name: title }).click()
  return page.getByRole('complementary', { name: 'Task details' }).getByRole('textbox').last()
}

test('keys do the same everywhere in the window, but leave text fields their own', async () => {
  const { page } = app
  const field = await openTask('Keys')
  // Gives the stored text, so the steps compare with 'true' and 'false' as strings.
  const saved = (key: string) => () => page.evaluate(`localStorage.getItem('kivo:${key}')`)
  const palette = () => page.getByPlaceholder('Type a command or search…').isVisible()
  const dialog = () => page.getByRole('dialog').isVisible()
  const tab = () => page.getByRole('tablist', { name: 'Project' }).getByRole('tab', { selected: true }).textContent()

  // The field has to come first: there Escape leaves the task open, while in the window it closes
  // the task and the field is gone.
  for (const place of ['field', 'window'] as const) {
    // Each row is a key, what to read after it and the value expected. The first ten rows come in
    // pairs whose second undoes the first, so both rounds start alike.
    const steps: readonly (readonly [string, () => Promise<unknown>, unknown])[] = [
      ['Control+k', palette, true],
      ['Control+k', palette, false],
      ['Control+Backquote', saved('terminalOpen'), 'false'],
      ['Meta+t', saved('terminalOpen'), 'true'],
      ['Control+Shift+E', saved('drawerExpanded'), 'true'],
      ['Control+Shift+E', saved('drawerExpanded'), 'false'],
      ['Control+n', dialog, true],
      ['Escape', dialog, false],
      ['Control+Comma', dialog, true],
      ['Escape', dialog, false],
      ['Escape', () => field.isVisible(), place === 'field'],
      ['Meta+ArrowLeft', tab, place === 'field' ? 'Tasks' : 'Documents'],
    ]
    for (const [key, read, expected] of steps) {
      // Set anew before each key, as the palette and the dialogs can take the focus.
      if (place === 'field') await field.focus()
      else await page.evaluate('document.activeElement.blur()')
      await page.keyboard.press(key)
      await eventually(read, `${key} in the ${place}`).toBe(expected)
    }
  }
})

test('the menu of the browser, which can reload the window, comes only where it copies or pastes', async () => {
  const { page } = app
  const field = await openTask('Menu')
  // Listens on the window, after handlers further in have had their turn. True means that nobody
  // has held the browser's menu back.
  await page.evaluate(`addEventListener('contextmenu', (event) => (globalThis.menu = !event.defaultPrevented))`)
  const description = page.getByRole('complementary', { name: 'Task details' }).getByText('Look', { exact: true })
  const opens = async (place: Locator): Promise<unknown> => {
    await place.click({ button: 'right', position: { x: 8, y: 8 } })
    return page.evaluate('menu')
  }
  expect(await opens(field)).toBe(true)
  expect(await opens(terminal().locator('.xterm'))).toBe(true)
  expect(await opens(description)).toBe(false)
  expect(await opens(page.getByRole('region', { name: 'Backlog' }))).toBe(false)
  // The same text refused the menu a moment ago; only the selection makes the difference.
  await description.evaluate((element) => getSelection()!.selectAllChildren(element))
  expect(await opens(description)).toBe(true)
})

test('Escape closes a picture and nothing below it', async () => {
  const { page } = app
  const field = await openTask('Picture')
  await field.fill('Not sent yet')
  await page.getByRole('button', { name: 'dot.png' }).click()
  await page.getByRole('dialog').waitFor()
  await page.keyboard.press('Escape')
  await eventually(() => page.getByRole('dialog').count()).toBe(0)
  // Shows two things: the task is still open, and its unsent text is untouched.
  expect(await field.inputValue()).toBe('Not sent yet')
})
