import type { Locator } from 'playwright-core'
import type { App } from './app.ts'

/** Opens the settings for all projects as a user does, and gives their dialog. */
export async function openSettings({ page }: App, tab: string): Promise<Locator> {
  await page.getByRole('button', { name: 'Menu' }).click()
  await page.getByRole('menu').getByText('Settings', { exact: true }).click()
  const dialog = page.getByRole('dialog', { name: 'Settings' })
  await dialog.getByRole('tab', { name: tab }).click()
  return dialog
}
