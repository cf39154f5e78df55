/*
 * Types a fixed number of letters into a field and collects from the page's event timing how long
 * each key took to show.
 */
import { setTimeout as delay } from 'node:timers/promises'
import type { Locator, Page } from 'playwright-core'

const KEYS = 200

export function near95(times: readonly number[]): number {
  // Expects rising order: of 200 times it takes index 190, and 0 for an empty list.
  return times[Math.floor(times.length * 0.95)] ?? 0
}

/** How long each key took until it was painted, in rising order. The browser tells it in steps of 8 ms. */
export async function typeAndMeasure(page: Page, field: Locator): Promise<readonly number[]> {
  await field.click()
  await page.evaluate(`
    globalThis.keys = []
    globalThis.observer?.disconnect()
    globalThis.observer = new PerformanceObserver((list) => {
      for (const { name, duration } of list.getEntries()) if (name === 'keydown') keys.push(duration)
    })
    observer.observe({ type: 'event', durationThreshold: 16 })
  `)
  for (let key = 0; key < KEYS; key += 1) {
    await page.keyboard.press('abcdefghij'[key % 10]!)
    await delay(40)
  }
  const slow = await page.evaluate<readonly number[]>('keys')
  // The observer leaves out keys under 16 ms. They are entered as 16, so that fast keys still
  // weigh in the percentile.
  const quick = Array.from({ length: Math.max(0, KEYS - slow.length) }, () => 16)
  return [...quick, ...slow].toSorted((a, b) => a - b)
}
