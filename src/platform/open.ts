import { execFile, spawn } from 'node:child_process'
import { dirname } from 'node:path'
import { pathToFileURL } from 'node:url'
import { findBrowser } from './browser.ts'

const opener = process.platform === 'darwin' ? 'open' : 'xdg-open'

/** Shows a web page in the user's own browser. Other schemes could start any program and are refused. */
export async function openExternal(url: string): Promise<void> {
  if (!isWebAddress(url)) throw new Error('Only http and https addresses can be opened.')
  await launch([url])
}

/**
 * For what macOS has asked of our browser and meant for the user's own: when both are the same application, it can't tell
 * them apart. A new instance finds the user's own, or becomes it. Without an address it shows a new window.
 */
export function openInOwnBrowser(url?: string): void {
  const application = /^.*?\.app(?=\/)/.exec(findBrowser())?.[0]
  if (application === undefined) return
  launch(['-n', '-a', application, ...(url === undefined ? [] : ['--args', url])]).catch(warn)
}

/** Shows a file in the file manager. */
export function revealFile(path: string): void {
  if (process.platform === 'darwin') {
    launch(['-R', path]).catch(warn)
    return
  }
  const files = `['${pathToFileURL(path).href.replaceAll("'", '%27')}']`
  const target = ['--dest', 'org.freedesktop.FileManager1', '--object-path', '/org/freedesktop/FileManager1']
  const call = ['call', '--session', ...target, '--method', 'org.freedesktop.FileManager1.ShowItems', files, '']
  // Not every file manager can point at a file; its folder is the next best.
  execFile('gdbus', call, { timeout: 3000 }, (error) => {
    if (error) launch([dirname(path)]).catch(warn)
  })
}

export function isWebAddress(text: string): boolean {
  try {
    return ['http:', 'https:'].includes(new URL(text).protocol)
  } catch {
    return false
  }
}

function launch(args: readonly string[]): Promise<void> {
  const child = spawn(opener, args, { detached: true, stdio: 'ignore' })
  child.unref()
  return new Promise((resolve, reject) => {
    child.once('spawn', resolve)
    child.once('error', (error) => reject(new Error(`Could not run ${opener}`, { cause: error })))
  })
}

function warn(error: unknown): void {
  console.warn('Nothing could be shown', error)
}
