import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import type { Locator } from 'playwright-core'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { Project, Task, TaskColumn } from '../../src/shared/types.ts'
import { standInAgents, type PlayedRun } from '../support/agents/standIns.ts'
import { startApp, type App } from '../support/app.ts'
import { PATIENCE } from '../support/patience.ts'
import { isAlive } from '../support/processes.ts'
import { makeFolder, makeRepo } from '../support/repos.ts'

const home = makeFolder()
const agents = standInAgents(makeFolder())
const start = (): Promise<App> => startApp({ home, path: agents.path, env: agents.env })

/**
 * Not a constant, since a test may quit and start anew. The helpers read it at each call, and
 * afterAll quits whichever application is the last.
 */
let app: App
beforeAll(async () => {
  app = await start()
})
afterAll(() => app.quit())

/** By then the page has done all that follows from a key, however long that took. */
const TWO_PICTURES = 'new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(() => setTimeout(done))))'

/**
 * A worker that hangs keeps its card running until something stops it, so a test can take its
 * time.
 */
const WORKING = { rules: [{ when: { role: 'worker' as const }, do: [{ hang: true as const }] }] }

/** A project of its own on the board, so that no test sees the cards of another. */
async function openProject(files: Record<string, string> = { 'README.md': 'Hello\n' }): Promise<Project> {
  // The answer has to be laid down before the click that opens the folder dialog.
  app.answerDialog(makeRepo(files).path)
  const { length } = await app.kivo((kivo) => kivo.projects.list())
  await app.page.getByRole('button', { name: 'Add project folder' }).first().click()
  const project = await vi.waitFor(async () => {
    const projects = await app.kivo((kivo) => kivo.projects.list())
    expect(projects).toHaveLength(length + 1)
    return projects.at(-1)!
  }, PATIENCE)
  // The list of projects can be ahead of the page. This text shows that the empty board of the new
  // project is the one on view.
  await column('Backlog').getByText('Add a task to get started').waitFor()
  return project
}

function add(project: Project, title: string, column: TaskColumn = 'backlog'): Promise<Task> {
  return app.kivo(
    async (kivo, { projectId, title, column }) => {
      const task = await kivo.tasks.create({ projectId, title, description: '' })
      if (column === 'backlog') return task
      // A move takes the whole order of the target column, so the cards already there are listed
      // behind the new one. Adding "Third", "Second" and "First" in turn therefore gives First,
      // Second, Third from the top.
      const others = (await kivo.tasks.list(projectId)).filter((other) => other.column === column)
      return kivo.tasks.move(task.id, column, [task.id, ...others.map(({ id }) => id)])
    },
    { projectId: project.id, title, column },
  )
}

/**
 * Exact names matter here: without them "Card 1" would also match "Card 10".
 */
const column = (name: string): Locator => app.page.getByRole('region', { name, exact: true })
const card = (title: string): Locator => app.page.getByRole('article', { name: title, exact: true })
const titles = (name: string): Promise<string[]> => column(name).getByRole('heading', { level: 3 }).allTextContents()
const dialog = (): Locator => app.page.getByRole('dialog')

/** With the mouse, from the title of a card to the middle of whatever it is dropped on. */
async function drag(title: string, onto: Locator): Promise<void> {
  const { mouse } = app.page
  await ready(title)
  // Waits until the card has come to rest, and nothing lies over it any more.
  await card(title).hover({ position: { x: 40, y: 15 } })
  const from = (await card(title).boundingBox())!
  // Both places are measured before the button goes down, as cards may shift once the drag is on.
  const to = (await onto.boundingBox())!
  await mouse.down()
  // The press was at 40, 15 within the card, so this first stretch goes 10 pixels each way. That
  // is enough to begin a drag, unlike the 3 and 2 pixels of the wobble in the first test.
  await mouse.move(from.x + 50, from.y + 25, { steps: 3 })
  await mouse.move(to.x + to.width / 2, to.y + to.height / 2, { steps: 10 })
  await mouse.up()
  // For 50 ms every click counts as the end of the drag. Nobody is as quick as that.
  await app.page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 60)))
}

/** Until the dragging library describes the card, it can't be carried. */
async function ready(title: string): Promise<void> {
  await vi.waitFor(() => expect(card(title).getAttribute('aria-describedby')).resolves.not.toBeNull(), PATIENCE)
}

/** "Card 0" and so on in the backlog, the newest first. */
async function openProjectWithCards(count: number): Promise<Project> {
  const project = await openProject()
  await app.kivo(
    async (kivo, { projectId, count }) => {
      // Created one after the other, so the last number stands on top: with a count of 60, "Card
      // 59" is first and "Card 0" at the very end.
      for (let at = 0; at < count; at++) await kivo.tasks.create({ projectId, title: `Card ${at}`, description: '' })
    },
    { projectId: project.id, count },
  )
  return project
}

/** Starts a task from its card and gives the process of its worker. */
async function startWorking({ id, title }: Task): Promise<number> {
  await card(title).hover()
  await card(title).getByRole('button', { name: 'Run' }).click()
  return vi.waitFor(() => {
    // A process counts only once the journal has its hang. From then on the worker is known to be
    // in its endless step and not still starting.
    const worker = workersOf(id).find(({ pid }) =>
      agents.journal().some((entry) => entry.event === 'hang' && entry.pid === pid),
    )
    // The error is what makes waitFor ask again.
    if (!worker) throw new Error('No worker yet')
    return worker.pid
  }, PATIENCE)
}

function workersOf(taskId: string): readonly PlayedRun[] {
  // Workers are told apart by their working folder, whose path contains the id of the task.
  return agents.runs().filter(({ role, cwd }) => role === 'worker' && cwd.includes(taskId))
}

test('a press that wobbles opens a card, a drag carries it to the top of Done, and there it stays', async () => {
  const project = await openProject()
  for (const title of ['Third', 'Second', 'First']) await add(project, title, 'done')
  await add(project, 'Ready', 'review')
  await ready('Ready')
  await card('Ready').hover({ position: { x: 40, y: 15 } })
  const { x, y } = (await card('Ready').boundingBox())!
  await app.page.mouse.down()
  // From 40, 15 to 43, 17 is too little for a drag, so the release has to count as a click and
  // open the details.
  await app.page.mouse.move(x + 43, y + 17)
  await app.page.mouse.up()
  await app.page.getByRole('button', { name: 'Close' }).waitFor()
  await app.page.keyboard.press('Escape')
  await app.page.getByRole('button', { name: 'Close' }).waitFor({ state: 'detached' })

  await drag('Ready', card('Second'))
  // The card is dropped on "Second", in the middle of the column, and still has to come out on
  // top.
  const order = ['Ready', 'First', 'Second', 'Third']
  await vi.waitFor(async () => expect(await titles('Done')).toEqual(order), PATIENCE)
  const stored = async (): Promise<string[]> => {
    const tasks = await app.kivo((kivo, id) => kivo.tasks.list(id), project.id)
    // The page may show the new order before it is stored. The restart below would lose it, so the
    // stored order is awaited first.
    return tasks.toSorted((a, b) => a.order - b.order).map(({ title }) => title)
  }
  await vi.waitFor(async () => expect(await stored()).toEqual(order), PATIENCE)
  // Only a fresh start shows that the order comes from the stored data and not from the memory of
  // the page.
  await app.quit()
  app = await start()
  await card('Ready').waitFor()
  expect(await titles('Done')).toEqual(order)
})

test('moving a running card asks first, and only "Stop and move" ends its agents', async () => {
  agents.play(WORKING)
  const pid = await startWorking(await add(await openProject(), 'Long work'))
  await drag('Long work', column('Backlog'))
  await dialog().getByRole('button', { name: 'Keep running' }).click()
  await dialog().waitFor({ state: 'detached' })
  // The same process must have outlived the question, and the card must be back in its column.
  expect(isAlive(pid)).toBe(true)
  expect(await titles('In Progress')).toEqual(['Long work'])

  await drag('Long work', column('Backlog'))
  await dialog().getByRole('button', { name: 'Stop and move' }).click()
  await column('Backlog').getByRole('article').waitFor()
  // The card may arrive before the process is gone, so its end is awaited and not just looked up.
  await vi.waitFor(() => expect(isAlive(pid)).toBe(false), PATIENCE)
  await card('Long work').click()
  await app.page.getByText('Stopped', { exact: true }).waitFor()
  await app.page.keyboard.press('Escape')
})

test('a card moved by keys leaves them to the question, and has them again after the answer', async () => {
  agents.play(WORKING)
  await startWorking(await add(await openProject(), 'By key'))
  // Compares with document.activeElement inside the page and tries again, as focus can move a
  // moment after a dialog opens or closes.
  const focused = (place: Locator): Promise<void> =>
    vi.waitFor(
      async () => expect(await place.evaluate((element) => element === document.activeElement)).toBe(true),
      PATIENCE,
    )
  await card('By key').press('Space')
  await app.page.getByText('Picked up “By key”. In Progress, 1 of 1.').waitFor({ state: 'attached' })
  // A key that comes before the drag has taken hold of the keyboard is lost.
  await vi.waitFor(async () => {
    await app.page.keyboard.press('ArrowLeft')
    expect(await column('Backlog').getByRole('article').count()).toBe(1)
  }, PATIENCE)
  await app.page.keyboard.press('Space')
  // Space has dropped the card, and the harmless answer holds the focus. Enter therefore keeps the
  // agent running.
  await focused(dialog().getByRole('button', { name: 'Keep running' }))
  await app.page.keyboard.press('Enter')
  await dialog().waitFor({ state: 'detached' })
  // The card is looked up within "In Progress", so this checks its place as well as the focus.
  await focused(column('In Progress').getByRole('article', { name: 'By key' }))
})

test('a card carried by keys out of a long column tells where it is and lands there', async () => {
  const project = await openProject()
  for (let count = 0; count < 16; count++) await add(project, `Task ${count}`)
  // The newest card is on top, so it is picked up as the first of 16.
  const [first] = await titles('Backlog')
  await card(first!).press('Space')
  const told = (text: string): Promise<void> => app.page.getByText(text).waitFor({ state: 'attached' })
  await told(`Picked up “${first}”. Backlog, 1 of 16.`)
  // A key that comes before the drag has taken hold of the keyboard is lost.
  await vi.waitFor(async () => {
    await app.page.keyboard.press('ArrowRight')
    // Pressed again too soon, it would carry the card one column too far.
    await app.page.evaluate(TWO_PICTURES)
    // 15 cards left in the backlog mean that the key was taken. As long as there are 16, the key
    // is pressed again.
    expect(await column('Backlog').getByRole('article').count()).toBe(15)
  }, PATIENCE)
  await told('In Progress, 1 of 1.')
  await app.page.keyboard.press('ArrowRight')
  await told('Review, 1 of 1.')
  await app.page.keyboard.press('Space')
  await vi.waitFor(async () => expect(await titles('Review')).toEqual([first]), PATIENCE)
  // The card passed through "In Progress" on its way. Being carried across must not start an
  // agent; only a drop there could.
  expect(agents.runs().filter(({ cwd }) => cwd.includes(project.path))).toEqual([])
})

test('cards that have been scrolled away take no part in a drag until they are back', async () => {
  await openProjectWithCards(150)
  await card('Card 0').waitFor()
  // The dragging library describes the cards that it knows.
  const known = (): Promise<number> => column('Backlog').locator('article[aria-describedby]').count()
  await card('Card 149').hover()
  // Goes down in steps of five, so that the stretches between are shown too. The loop ends at
  // "Card 4", which is why "Card 0" gets a line of its own.
  for (let at = 149; at >= 0; at -= 5) await card(`Card ${at}`).scrollIntoViewIfNeeded()
  await card('Card 0').scrollIntoViewIfNeeded()
  // Of 150 cards fewer than 60 may still be known to the library while the end of the column is in
  // view.
  await vi.waitFor(async () => expect(await known()).toBeLessThan(60), PATIENCE)

  // Back in view the card has to be described anew; drag waits for that before it presses.
  await card('Card 149').scrollIntoViewIfNeeded()
  await drag('Card 149', column('Review'))
  await vi.waitFor(async () => expect(await titles('Review')).toEqual(['Card 149']), PATIENCE)
})

test('what is read in a long column stays where it is, also when a card is dropped there', async () => {
  const project = await openProjectWithCards(60)
  const { mouse } = app.page
  const read = card('Card 40')
  const top = async (): Promise<number> => (await read.boundingBox())!.y
  await read.scrollIntoViewIfNeeded()
  const unmoved = await top()
  // The new card goes in above the one being read. Without a correction of the scroll position,
  // "Card 40" would be pushed down by its height.
  await add(project, 'Newcomer')
  await card('Newcomer').waitFor({ state: 'attached' })
  expect(await top()).toBe(unmoved)
  await app.page.getByRole('tab', { name: 'Documents' }).click()
  // The column leaves the page altogether here, so its position has to be brought back when the
  // tab is opened again.
  await read.waitFor({ state: 'detached' })
  await app.page.getByRole('tab', { name: 'Tasks' }).click()
  await vi.waitFor(async () => expect(Math.abs((await top()) - unmoved)).toBeLessThan(2), PATIENCE)

  // With "Newcomer" on top, "Card 58" is at index 2. The check after the drop asks for an index
  // above 5, which it can reach only by really moving.
  await card('Card 58').hover({ position: { x: 40, y: 15 } })
  await mouse.down()
  // This is the upper edge of "Card 56" in the window, measured once the button is down.
  const { y: height } = (await card('Card 56').boundingBox())!
  await mouse.move(400, height, { steps: 5 })
  // Far enough that the place from which the card was taken is out of sight.
  await read.scrollIntoViewIfNeeded()
  await mouse.move(400, height + 5, { steps: 5 })
  // The last child of the region is the element that scrolls, not the region itself.
  const scrolled = (): Promise<number> => column('Backlog').evaluate((list) => list.lastElementChild!.scrollTop)
  // Taken right before the release, so that only the drop itself can make a difference.
  const before = await scrolled()
  await mouse.up()
  await vi.waitFor(async () => expect((await titles('Backlog')).indexOf('Card 58')).toBeGreaterThan(5), PATIENCE)
  expect(await scrolled()).toBe(before)
})

test('a card at the end of a long column opens at once, and is in sight when the tasks are opened again', async () => {
  await openProjectWithCards(60)
  // The press comes right behind the scrolling, before the card is ready to be carried.
  await card('Card 0').click()
  await app.page.getByRole('complementary', { name: 'Task details' }).waitFor()
  await app.page.getByRole('tab', { name: 'Documents' }).click()
  await card('Card 0').waitFor({ state: 'detached' })
  await app.page.getByRole('tab', { name: 'Tasks' }).click()
  await vi.waitFor(async () => {
    // The lower edge of the card must not lie below that of the column, or the card would be cut
    // off or out of sight.
    const [list, shown] = await Promise.all([column('Backlog').boundingBox(), card('Card 0').boundingBox()])
    expect(shown!.y + shown!.height).toBeLessThanOrEqual(list!.y + list!.height)
  }, PATIENCE)
  await app.page.keyboard.press('Escape')
})

test('a press opens the card on which it began, also when another one arrives above it meanwhile', async () => {
  const project = await openProject()
  await add(project, 'Pressed')
  await card('Pressed').hover()
  await app.page.mouse.down()
  // "Newcomer" takes the top and pushes "Pressed" down, so the button comes up over a different
  // card than the one it went down on.
  await add(project, 'Newcomer')
  await card('Newcomer').waitFor()
  await app.page.mouse.up()
  expect(await app.page.getByLabel('Title', { exact: true }).inputValue()).toBe('Pressed')
  await app.page.keyboard.press('Escape')
})

test('the wheel turns the column under a carried card, which Escape puts back without opening it', async () => {
  await openProjectWithCards(40)
  const { mouse, keyboard } = app.page
  await ready('Card 38')
  await card('Card 38').hover({ position: { x: 40, y: 15 } })
  const { x, y } = (await card('Card 38').boundingBox())!
  await mouse.down()
  await mouse.move(x + 40, y + 100, { steps: 5 })
  // A turn of the wheel may come before the drag has begun, so it is repeated until the column has
  // moved by more than 300 pixels.
  await vi.waitFor(async () => {
    await mouse.wheel(0, 300)
    expect(await column('Backlog').evaluate((list) => list.lastElementChild!.scrollTop)).toBeGreaterThan(300)
  }, PATIENCE)
  // The mouse button is still down. The drag ends by the key, and the release further below comes
  // as a separate event.
  await keyboard.press('Escape')
  await app.page.getByText('“Card 38” stays where it was.').waitFor({ state: 'attached' })
  // For 50 ms every click counts as the end of the drag.
  await app.page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 60)))
  await mouse.up()
  // Details opened by mistake would need a moment to appear. Without the wait, a count of 0 would
  // prove nothing.
  await app.page.evaluate(TWO_PICTURES)
  expect(await app.page.getByRole('complementary', { name: 'Task details' }).count()).toBe(0)
})

test('a log that was pasted into a task does not hold up the board', async () => {
  const { id } = await openProject()
  await app.kivo(async (kivo, projectId) => {
    // 57 characters times 15,000 lines make 855,000 characters, with angle brackets that could be
    // taken for markup.
    const description = '12:00:01 [info] GET /rooms 200 took 5 ms from <10.0.0.1>\n'.repeat(15_000)
    await kivo.tasks.create({ projectId, title: 'Log', description })
  }, id)
  await card('Log').waitFor()
  const took = await card('Log').evaluate((element) => {
    const begun = performance.now()
    // The new width makes the old layout invalid, and getBoundingClientRect forces the next one at
    // once. So the time covers a full layout of the card, long text included.
    element.style.width = '200px'
    element.getBoundingClientRect()
    element.style.width = ''
    return performance.now() - begun
  })
  expect(took).toBeLessThan(500)
})

test('a key in a dialog leaves the board behind it as it is', async () => {
  await openProjectWithCards(40)
  await card('Card 0').waitFor()
  await app.page.keyboard.press('Control+n')
  await dialog().waitFor()
  const tracing = await app.page.context().browser()!.newBrowserCDPSession()
  const styled: number[] = []
  // The events arrive in batches. Those named UpdateLayoutTree tell in elementCount how many
  // elements had their style worked out again.
  tracing.on('Tracing.dataCollected', ({ value }) => {
    for (const { name, args } of value as unknown as { name: string; args: { elementCount?: number } }[])
      if (name === 'UpdateLayoutTree') styled.push(args.elementCount ?? 0)
  })
  await tracing.send('Tracing.start', { traceConfig: { includedCategories: ['devtools.timeline'] } })
  await app.page.keyboard.type('Paint', { delay: 50 })
  // Listens before the end is requested, as the event could otherwise pass unheard. By the time it
  // comes, the batches have been delivered.
  const ended = new Promise((resolve) => tracing.once('Tracing.tracingComplete', resolve))
  await tracing.send('Tracing.end')
  await ended
  await tracing.detach()
  await app.page.keyboard.press('Escape')
  await app.page.getByRole('button', { name: 'Discard changes' }).click()
  // Needed for the next line to mean anything: Math.max of an empty list is -Infinity and would
  // pass.
  expect(styled.length).toBeGreaterThan(0)
  expect(Math.max(...styled)).toBeLessThan(150)
})

test('a card that arrives in the column during a drag keeps its place there', async () => {
  const project = await openProject()
  await add(project, 'Old', 'review')
  await add(project, 'Gone', 'review')
  await add(project, 'Mine')
  const { mouse } = app.page
  await ready('Mine')
  await card('Old').hover()
  await card('Mine').hover({ position: { x: 40, y: 15 } })
  // Measured before the drag, so the pointer goes to where "Old" was, even if the column shifts
  // later.
  const to = (await card('Old').boundingBox())!
  await mouse.down()
  await mouse.move(to.x + 40, to.y + 15, { steps: 10 })
  // One card comes and another goes while "Mine" is in the air, so the order known when the drag
  // began no longer fits the column at the drop.
  await add(project, 'Newcomer', 'review')
  await app.kivo(async (kivo, id) => {
    const gone = (await kivo.tasks.list(id)).find(({ title }) => title === 'Gone')!
    await kivo.tasks.remove(gone.id)
  }, project.id)
  await mouse.up()
  // On which side of "Old" it lands depends on how far the column had moved under the pointer.
  await vi.waitFor(async () => {
    const [first, ...others] = await titles('Review')
    // Only the first place is fixed; the other two are sorted by name, so either order of "Mine"
    // and "Old" passes.
    expect([first, ...others.toSorted()]).toEqual(['Newcomer', 'Mine', 'Old'])
  }, PATIENCE)
  expect(await app.page.getByText('Could not move task').count()).toBe(0)
})

test('a column that changed before the answer shows its own order and says why', async () => {
  agents.play(WORKING)
  const project = await openProject()
  await startWorking(await add(project, 'Busy'))
  await drag('Busy', column('Backlog'))
  await dialog().waitFor()
  // The backlog changes while the question is open, so the order that goes with the answer lacks
  // this card and the move is refused.
  await add(project, 'Newcomer')
  await dialog().getByRole('button', { name: 'Stop and move' }).click()
  await app.page.getByText('Could not move task').waitFor()
  await vi.waitFor(async () => {
    // Both columns are compared in one go: the refused card is back where it came from, and the
    // new one has kept its place.
    expect([await titles('Backlog'), await titles('In Progress')]).toEqual([['Newcomer'], ['Busy']])
  }, PATIENCE)
})

test('a picture pasted into a follow-up reaches the agent as it is, in the session that is at work', async () => {
  agents.play(WORKING)
  const task = await add(await openProject(), 'Draw')
  await startWorking(task)
  await card('Draw').click()
  const field = app.page.getByPlaceholder(/^Steer the agent/)
  await field.fill('Like this')
  // The picture is drawn and pasted inside the page, since a File and a clipboard event can't be
  // handed over from the test. Its bytes come back as a plain array of numbers for the comparison
  // below.
  const bytes = await field.evaluate(async (element) => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 40, height: 30 })
    canvas.getContext('2d')!.fillRect(5, 5, 20, 10)
    const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve))
    const clipboardData = new DataTransfer()
    clipboardData.items.add(new File([blob!], 'sketch.png', { type: 'image/png' }))
    element.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
    return [...new Uint8Array(await blob!.arrayBuffer())]
  })
  await app.page.getByRole('img', { name: 'sketch.png' }).waitFor()
  await field.press('Control+Enter')

  const workers = await vi.waitFor(() => {
    const runs = agents.runs().filter(({ role, cwd }) => role === 'worker' && cwd.includes(task.id))
    // Sending starts a second run for the same task; the first is the one that was hanging.
    expect(runs).toHaveLength(2)
    return runs
  }, PATIENCE)
  expect(workers[1]?.session).toBe(workers[0]?.session)
  expect(workers[1]?.prompt).toContain('Like this')
  // The prompt mentions the picture by its path. The pattern takes the run of characters without
  // blanks that ends in the file name.
  const file = /\S*followup-\w+\.png/.exec(workers[1]!.prompt)?.[0]
  const hash = (data: Uint8Array): string => createHash('sha256').update(data).digest('hex')
  // Equal hashes mean that the file is the same byte for byte, neither scaled nor encoded anew.
  expect(hash(readFileSync(file!))).toBe(hash(Uint8Array.from(bytes)))
  await expect.poll(() => field.inputValue()).toBe('')
})

test('a new task takes ten files and is created once, however often it is sent', async () => {
  // The blank in the folder name is there on purpose: it decides whether the mention below gets
  // quotes.
  const project = await openProject({ 'My Notes/a.md': '# A\n' })
  await app.page.getByRole('button', { name: 'New task' }).first().click()
  const field = dialog().getByLabel('What should be done?')
  // Two more than are accepted. The ten that fit must stay, and the two left over must lead to a
  // single notice.
  const files = Array.from({ length: 12 }, (_, index) => ({
    name: `${index}.png`,
    mimeType: 'image/png',
    buffer: Buffer.from([index]),
  }))
  await dialog().locator('input[type=file]').setInputFiles(files)
  await app.page.getByText('At most 10 attachments at a time.').waitFor()
  await expect.poll(() => dialog().getByRole('img').count()).toBe(10)
  expect(await app.page.getByText('At most 10 attachments at a time.').count()).toBe(1)

  await field.pressSequentially('Read @notes')
  const list = app.page.getByRole('listbox', { name: 'Files' })
  await list.getByRole('option').first().waitFor()
  await field.press('Escape')
  await list.waitFor({ state: 'detached' })
  await field.pressSequentially(' and @a.m')
  await list.getByRole('option').first().waitFor()
  await field.press('Enter')
  expect(await field.inputValue()).toBe('Read @notes and @"My Notes/a.md" ')

  await field.evaluate((element) => {
    const enter = { key: 'Enter', ctrlKey: true, bubbles: true, cancelable: true }
    // Both presses come in one turn of the page, before it can close the dialog or lock the field
    // in between.
    for (let press = 0; press < 2; press++) element.dispatchEvent(new KeyboardEvent('keydown', enter))
  })
  await dialog().waitFor({ state: 'detached' })
  const tasks = await app.kivo((kivo, id) => kivo.tasks.list(id), project.id)
  // A list with one number checks two things: a single task was created, and it has the ten files.
  expect(tasks.map(({ attachments }) => attachments.length)).toEqual([10])

  // A key that comes before the task is there.
  const next = app.page.getByRole('button', { name: 'New task' }).first()
  await next.click()
  // Holds back the answer of create by 300 ms, so that the next key falls into the time of saving.
  // The closing undefined keeps the script from ending in a function, which can't be handed back.
  await app.page.evaluate(`
    const { create } = kivo.tasks
    kivo.tasks.create = (input) => new Promise((resolve) => setTimeout(() => resolve(create(input)), 300))
    undefined
  `)
  await field.fill('Quick hands')
  await field.press('Control+Enter')
  await field.press('x')
  await dialog().waitFor({ state: 'detached' })
  await next.click()
  // Neither the sent text nor the late "x" may be waiting in the next dialog.
  expect(await field.inputValue()).toBe('')
  await app.page.keyboard.press('Escape')
})

test('a new task is thrown away only when the user says so', async () => {
  await openProject()
  const { page } = app
  const open = () => page.getByRole('button', { name: 'New task' }).first().click()
  const question = page.getByRole('dialog', { name: 'Close without saving?' })
  const field = dialog().getByLabel('What should be done?')
  const picture = { name: 'a.png', mimeType: 'image/png', buffer: Buffer.from([1]) }
  // The question is a dialog too, so a count of 1 means that it has gone and the form is still
  // open.
  const left = (count: number) => expect.poll(() => dialog().count(), PATIENCE).toBe(count)

  await open()
  await page.keyboard.press('Escape')
  await left(0)

  await open()
  // A file without a word of text is already enough to bring up the question.
  await dialog().locator('input[type=file]').setInputFiles(picture)
  await page.keyboard.press('Escape')
  await question.getByRole('button', { name: 'Keep editing' }).click()
  await left(1)
  // With the picture gone, the rounds below depend on the text alone.
  await dialog().getByRole('button', { name: 'Remove attachment' }).click()
  await field.fill('The import fails')
  for (const close of [
    () => page.keyboard.press('Escape'),
    () => page.mouse.click(300, 5),
    () => dialog().getByRole('button', { name: 'Close' }).click(),
  ]) {
    await close()
    await question.waitFor()
    // This Escape answers the question and must not reach the form behind it, whose text is
    // checked right after.
    await page.keyboard.press('Escape')
    await left(1)
    expect(await field.inputValue()).toBe('The import fails')
  }
  await page.keyboard.press('Escape')
  await question.getByRole('button', { name: 'Discard changes' }).click()
  await left(0)
})
