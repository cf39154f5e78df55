import { spawnSync } from 'node:child_process'
import { cpSync, existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeFolder } from './support/repos.ts'

test('packages are installed without what they would do to be built', () => {
  const dependencies = { native: 'file:native' }
  const native = { name: 'native', version: '1.0.0' }
  const packages = {
    '': { dependencies },
    native: { ...native, hasInstallScript: true },
    'node_modules/native': { resolved: 'native', link: true },
  }
  const clone = makeFolder({
    'package.json': JSON.stringify({ dependencies }),
    'package-lock.json': JSON.stringify({ lockfileVersion: 3, packages }),
    'native/package.json': JSON.stringify({ ...native, scripts: { install: 'exit 1' } }),
  })
  cpSync(join(import.meta.dirname, '../scripts'), join(clone, 'scripts'), { recursive: true })
  const script = "import('./scripts/prepare.mjs').then(({ preparePackages }) => preparePackages())"
  const { status, stderr } = spawnSync(process.execPath, ['-e', script], { cwd: clone, encoding: 'utf8' })
  expect({ status, stderr }).toEqual({ status: 0, stderr: '' })
  expect(existsSync(join(clone, 'node_modules/native'))).toBe(true)
})
