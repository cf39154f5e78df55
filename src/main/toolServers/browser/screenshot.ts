/*
 * Opens one page in a headless browser, saves its picture and reports what the page did meanwhile.
 * Arguments and target path are checked before the package is loaded or a browser is sought, so a
 * wrong call fails early and installs nothing. `capture` then owns the browser from launch to
 * close.
 */
import { mkdirSync, rmSync } from 'node:fs'
import { dirname, isAbsolute, resolve } from 'node:path'
import { inside } from '../../base/paths.ts'
import type { Automation, Viewport } from './automation.ts'
import { type BrowserExecutable, ensureBrowser } from './executable.ts'
import { outputFolder } from './outputFolder.ts'
import { parseScreenshotArgs, type ScreenshotArgs } from './screenshotArgs.ts'

/** Printed as one line. */
export interface ScreenshotResult {
  readonly ok: true
  /** Where the page has led in the end. */
  readonly url: string
  readonly title: string
  readonly viewport: Viewport
  readonly screenshot: string
  /** Wider than the window: the page scrolls sideways. */
  readonly scrollWidth: number
  readonly innerWidth: number
  readonly consoleErrors: readonly string[]
  readonly pageErrors: readonly string[]
  readonly browserSource: BrowserExecutable['source']
}

const LOAD_LIMIT_MS = 30_000
const SELECTOR_LIMIT_MS = 15_000
/**
 * Holds for each of the two lists. The first ones are kept and later ones dropped.
 */
const MAX_ERRORS = 20

const MEASURE = `({
  scrollWidth: document.documentElement?.scrollWidth ?? window.innerWidth,
  innerWidth: window.innerWidth ?? 0,
})`

/** Takes one picture of a page. */
export async function takeScreenshot(
  args: readonly string[],
  load: () => Automation,
  scriptPath: string,
): Promise<ScreenshotResult> {
  const wanted = parseScreenshotArgs(args)
  const { folder, isOurs } = outputFolder('cli')
  // Stays undefined when `outputPath` refuses the name, which tells the cleanup below that the
  // folder holds no picture.
  let path: string | undefined
  try {
    path = outputPath(folder, wanted)
    mkdirSync(dirname(path), { recursive: true })
    const automation = load()
    const executable = await ensureBrowser(automation, scriptPath)
    return await capture(automation, executable, wanted, path)
  } finally {
    // A folder of ours stays when the picture's path lies in it, since the result points there.
    // With `--out /tmp/x.png` it has no use and goes.
    if (isOurs && (path === undefined || !inside(folder, path))) rmSync(folder, { recursive: true, force: true })
  }
}

async function capture(
  { chromium }: Automation,
  { executablePath, source }: BrowserExecutable,
  { url, viewport, fullPage, waitMs, waitFor }: ScreenshotArgs,
  path: string,
): Promise<ScreenshotResult> {
  const browser = await chromium.launch({ executablePath, headless: true })
  try {
    const page = await (await browser.newContext({ viewport })).newPage()
    const [consoleErrors, pageErrors]: [string[], string[]] = [[], []]
    // Both listeners must be there before the page is opened, or errors during loading would be
    // missed.
    page.on('console', (message) => {
      if (message.type() === 'error' && consoleErrors.length < MAX_ERRORS) consoleErrors.push(message.text())
    })
    page.on('pageerror', ({ message }) => {
      if (pageErrors.length < MAX_ERRORS) pageErrors.push(message)
    })
    await page.goto(url, { waitUntil: 'load', timeout: LOAD_LIMIT_MS })
    if (waitFor !== undefined) await page.waitForSelector(waitFor, { state: 'attached', timeout: SELECTOR_LIMIT_MS })
    // Comes after the selector, so the pause counts from the moment the element is there.
    if (waitMs > 0) await page.waitForTimeout(waitMs)
    await page.screenshot({ path, type: 'png', fullPage })
    const size = (await page.evaluate(MEASURE)) as Pick<ScreenshotResult, 'scrollWidth' | 'innerWidth'>
    const about = { url: page.url(), title: await page.title(), viewport, screenshot: path }
    return { ok: true, ...about, ...size, consoleErrors, pageErrors, browserSource: source }
  } finally {
    // A failure to close must hide neither the result nor the error that led here.
    await browser.close().catch(() => undefined)
  }
}

/** An absolute path may lead anywhere: who can type it can also copy the picture there. */
function outputPath(folder: string, { out = '', viewport: { width, height } }: ScreenshotArgs): string {
  // A blank name gets one from size, time and process, beginning with `page-360x800-` for a
  // phone's viewport.
  const wanted = out.trim()
  if (wanted === '') return resolve(folder, `page-${width}x${height}-${Date.now()}-${process.pid}.png`)
  const path = resolve(folder, wanted)
  // `shots/phone.png` stays in the folder and passes. `../x.png` would land beside it and is
  // refused.
  if (isAbsolute(wanted) || inside(resolve(folder), path)) return path
  throw new Error(`Relative --out path must stay inside outputDir (${folder}): ${out}`)
}
