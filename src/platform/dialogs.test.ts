/*
 * Runs the macOS branch of the dialogs on any Unix system by putting a shell script named
 * osascript first in PATH. Each step rewrites that script, then checks what openFolder makes of
 * its output, so the steps must run in order.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'

const folder = mkdtempSync(join(tmpdir(), 'dialogs-'))
const { platform } = process
// dialogs.ts reads the platform once, while it loads, so the pretence has to surround only the
// import.
Object.defineProperty(process, 'platform', { value: 'darwin' })
const { dialogs } = await import('./dialogs.ts')
Object.defineProperty(process, 'platform', { value: platform })
vi.stubEnv('PATH', `${folder}:${process.env['PATH']}`)
afterAll(() => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

/** The program behind the dialogs of a Mac ends so the next time. */
function answer(output: string, error?: string): void {
  const ending = error === undefined ? `echo '${output}'` : `echo '${error}' >&2; exit 1`
  writeFileSync(join(folder, 'osascript'), `#!/bin/sh\n${ending}\n`, { mode: 0o700 })
}

test('a Mac gives folders as everybody else writes them, and tells a cancelled dialog from a failed one', async () => {
  const [there, elsewhere] = ['Größe', 'Höhe'].map((name) => join(folder, name))
  mkdirSync(there!)
  answer(`${there!.normalize('NFD')}/`)
  expect(await dialogs.openFolder({ title: 'Folder' })).toBe(there)
  // Some disks of others tell the two apart.
  answer(`${elsewhere!.normalize('NFD')}/`)
  // This folder was never made, so the composed spelling isn't found and the decomposed one comes
  // back, less its slash.
  expect(await dialogs.openFolder({ title: 'Folder' })).toBe(elsewhere!.normalize('NFD'))

  answer('', '94:137: execution error: User canceled. (-128)')
  expect(await dialogs.openFolder({ title: 'Folder' })).toBeNull()
  // Also exit code 1, but without -128 in the text it must reject instead of giving null.
  answer('', '94:137: execution error: No user interaction allowed. (-1713)')
  await expect(dialogs.openFolder({ title: 'Folder' })).rejects.toThrow('No user interaction allowed')
})
