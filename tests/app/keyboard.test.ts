import { afterAll, beforeAll, expect, test } from 'vitest'
import { startApp, type App } from '../support/app.ts'
import { makeFolder } from '../support/repos.ts'

let app: App
beforeAll(async () => {
  app = await startApp()
  app.answerDialog(makeFolder({ 'notes.txt': 'x' }))
  await app.page.getByRole('button', { name: 'Add project folder' }).first().click()
})
afterAll(() => app.quit())

const dialogs = () => app.page.getByRole('dialog').count()
const eventually = <Value>(read: () => Promise<Value>) => expect.poll(read, { timeout: 20_000 })

test('a terminal that took the focus by itself leaves the window its keys until somebody writes there', async () => {
  const { page } = app
  const inTerminal = () => page.evaluate<boolean>('document.activeElement.closest(".xterm") !== null')
  const press = async (key: string, opened: number) => {
    await eventually(inTerminal).toBe(true)
    await page.keyboard.press(key)
    await eventually(dialogs).toBe(opened)
    if (opened > 0) await page.keyboard.press('Escape')
    await eventually(dialogs).toBe(0)
  }
  await press('Escape', 0)
  await press('Control+n', 1)
  await press('x', 0)
  await press('Control+n', 0)
  await press('Control+Shift+N', 1)
})

test('a card keeps the focus when its task moves to another column', async () => {
  const { page } = app
  const task = await app.kivo(async (kivo) => {
    const projectId = (await kivo.projects.list())[0]!.id
    return kivo.tasks.create({ projectId, title: 'Wanderer', description: '' })
  })
  await page.getByRole('article', { name: 'Wanderer' }).focus()
  await app.kivo((kivo, id) => kivo.tasks.move(id, 'done', [id]), task.id)
  const card = page.getByRole('region', { name: 'Done', exact: true }).getByRole('article', { name: 'Wanderer' })
  await eventually(() => card.evaluate((element) => element === document.activeElement)).toBe(true)
})

test('what is written while a message is on its way is the next message', async () => {
  const { page } = app
  await app.kivo(async (kivo) => {
    const projectId = (await kivo.projects.list())[0]!.id
    const { id } = await kivo.tasks.create({ projectId, title: 'Slow', description: '' })
    await kivo.tasks.move(id, 'review', [id])
  })
  await page.evaluate('kivo.tasks.requestChanges = () => new Promise((resolve) => (globalThis.release = resolve))')
  await page.getByRole('article', { name: 'Slow' }).click()
  const field = page.getByPlaceholder('Tell the agent what to change…')
  await field.fill('First')
  await page.keyboard.press('Control+Enter')
  await page.waitForFunction('globalThis.release')
  await page.keyboard.type(' Second')
  await page.evaluate('release()')
  await eventually(() => field.inputValue()).toBe('Second')
})
