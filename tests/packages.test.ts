/*
 * Runs preparePackages in a process of its own, inside a small folder that looks like a clone. Its
 * packages come from local paths, so the tests need no registry. One test follows the installed
 * packages through a failed update, the other checks that npm doesn't outlive the process that
 * started it.
 */
import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { cpSync, existsSync, readFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { PATIENCE } from './support/patience.ts'
import { isAlive } from './support/processes.ts'
import { type Files, makeFolder, writeFiles } from './support/repos.ts'

/**
 * The import is resolved against the working directory, so this has to run inside a clone that has
 * the scripts.
 */
const PREPARE = ['-e', "import('./scripts/prepare.mjs').then(({ preparePackages }) => preparePackages())"]

/** What a clone needs: one package that comes with it, and perhaps one that can't be had. */
function needs(gone: boolean): Files {
  // One of ours must suit the system.
  const system = `@esbuild/${process.platform}-${process.arch}`
  // Both names lead to the same local folder. The archive for "gone" is not written anywhere, so
  // installing it has to fail.
  const dependencies = { native: 'file:native', [system]: 'file:native', ...(gone ? { gone: 'file:gone.tgz' } : {}) }
  const native = { name: 'native', version: '1.0.0' }
  const packages = {
    '': { dependencies },
    native: { ...native, hasInstallScript: true },
    'node_modules/native': { resolved: 'native', link: true },
    [`node_modules/${system}`]: { resolved: 'native', link: true },
    ...(gone ? { 'node_modules/gone': { version: '1.0.0', resolved: 'file:gone.tgz' } } : {}),
  }
  // The install script exits with 1, so an installation that ran it would fail.
  return {
    'package.json': JSON.stringify({ dependencies }),
    'package-lock.json': JSON.stringify({ lockfileVersion: 3, packages }),
    'native/package.json': JSON.stringify({ ...native, scripts: { install: 'exit 1' } }),
  }
}

function makeClone(): string {
  const clone = makeFolder(needs(false))
  cpSync(join(import.meta.dirname, '../scripts'), join(clone, 'scripts'), { recursive: true })
  return clone
}

test('packages are installed without what they would do to be built, and stay while others can’t be fetched', () => {
  const clone = makeClone()
  const prepare = (PATH = process.env['PATH']) =>
    spawnSync(process.execPath, PREPARE, { cwd: clone, encoding: 'utf8', env: { ...process.env, PATH } })
  expect(prepare()).toMatchObject({ status: 0, stderr: '' })
  expect(existsSync(join(clone, 'node_modules/native'))).toBe(true)

  writeFiles(clone, needs(true))
  // The failed update must leave the packages in place that the first run has installed.
  expect(prepare().stderr).toContain('Those of the version from before are still there')
  writeFiles(clone, needs(false))
  // Back at the needs that are already met, it has nothing to say and still succeeds.
  expect(prepare('')).toMatchObject({ status: 0, stdout: '', stderr: '' })
})

test('npm ends with the start that has called it', async () => {
  const clone = makeClone()
  // exec puts sleep in the place of the shell under the same process id, so the number in the file
  // is that of the process that has to end.
  const bin = makeFolder({ npm: '#!/bin/sh\necho $$ > "$(dirname "$0")/pid"\nexec sleep 600\n' })
  spawnSync('chmod', ['+x', join(bin, 'npm')])
  const env = { ...process.env, PATH: [bin, process.env['PATH']].join(delimiter) }
  const start = spawn(process.execPath, PREPARE, { cwd: clone, env })
  // An empty file gives 0, which keeps the wait going until the number has been written.
  const npm = await vi.waitUntil(() => existsSync(join(bin, 'pid')) && Number(readFileSync(join(bin, 'pid'))), PATIENCE)
  start.kill()
  // Code 1 without a signal: the process caught the kill, and by the time it exits npm must be
  // gone.
  expect(await once(start, 'exit')).toEqual([1, null])
  expect(isAlive(npm)).toBe(false)
})
