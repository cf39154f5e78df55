/*
 * Breaks one source file in a copy of the project and checks that the build script fails and
 * quotes the faulty line, once for the main process and once for the renderer.
 */
import { spawnSync } from 'node:child_process'
import { appendFileSync, cpSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeFolder } from './support/repos.ts'

const root = join(import.meta.dirname, '..')

test.each(['src/main/events.ts', 'src/renderer/src/main.tsx'])('a build says what is wrong in %s', (file) => {
  const clone = makeFolder()
  for (const name of ['package.json', 'vite.config.ts', 'scripts', 'src']) {
    cpSync(join(root, name), join(clone, name), { recursive: true })
  }
  // Linked and not copied, as the packages are just read and copying them would be slow.
  symlinkSync(join(root, 'node_modules'), join(clone, 'node_modules'))
  appendFileSync(join(clone, file), '\nconst broken = = 1\n')
  const build = spawnSync(process.execPath, ['scripts/build.mjs', 'built'], { cwd: clone, encoding: 'utf8' })
  expect(build.status).toBe(1)
  expect(build.stderr).toContain('const broken = = 1')
})
