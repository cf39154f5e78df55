/*
 * Checks which sources and which environment Python gets in a task's worktree. Empty files stand
 * in for interpreters and packages, since the functions under test look at files and start no
 * Python. The first two tests share one checkout, whose worktrees differ in what their
 * environments hold; the last builds its own under a stubbed home folder.
 */
import { createHash } from 'node:crypto'
import { mkdirSync, realpathSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, onTestFinished, test, vi } from 'vitest'
import { makeFolder } from '../../../tests/support/repos.ts'
import { withOwnPythonSources, withProjectPython } from './python.ts'

const checkout = makeFolder({
  '.venv/bin/python3': '',
  '.kivo/worktrees/plain/pyproject.toml': '',
  '.kivo/worktrees/plain/src/shop.py': '',
  '.kivo/worktrees/plain/libs/money/money.py': '',
  '.kivo/worktrees/plain/libs/dates/src/dates.py': '',
  '.venv/lib/python3.12/site-packages/pytest-8.dist-info/METADATA': '',
  '.kivo/worktrees/new/.venv/bin/python3': '',
  '.kivo/worktrees/new/.venv/lib/python3.12/site-packages/pip-25.dist-info/METADATA': '',
  '.kivo/worktrees/own/shop.py': '',
  '.kivo/worktrees/own/.venv/bin/python3': '',
  '.kivo/worktrees/own/.venv/lib/python3.12/site-packages/pytest-9.dist-info/METADATA': '',
})
const installed = (project: string): string =>
  JSON.stringify({ url: pathToFileURL(join(checkout, project)).href, dir_info: { editable: true } })
const packages = makeFolder({
  'lib/python3.12/site-packages/shop-1.dist-info/direct_url.json': installed(''),
  'lib/python3.12/site-packages/money-1.dist-info/direct_url.json': installed('libs/money'),
  'lib/python3.12/site-packages/dates-1.dist-info/direct_url.json': installed('libs/dates'),
  'lib/python3.12/site-packages/other-1.dist-info/direct_url.json': installed('../other'),
  'lib/python3.12/site-packages/wheel-1.dist-info/METADATA': '',
})
const worktree = (name: string): string => join(checkout, '.kivo/worktrees', name)

test('Python in a task’s worktree finds the task’s sources before those of the main checkout', () => {
  const sources = (folder: string, env = {}): readonly string[] | undefined =>
    withOwnPythonSources(folder, env)['PYTHONPATH']?.split(':').sort()
  const plain = worktree('plain')
  expect(sources(plain)).toEqual([join(plain, 'src')])
  // The installed root project and pyproject.toml both lead to src, which is listed once. money
  // has no src folder and is taken as it is, dates has one, and other lies outside the checkout
  // and is dropped. The order isn't checked here, as both sides are sorted.
  expect(sources(join(plain, 'libs'), { VIRTUAL_ENV: packages, PYTHONPATH: '/x' })).toEqual(
    ['/x', join(plain, 'src'), join(plain, 'libs/money'), join(plain, 'libs/dates/src')].sort(),
  )
  // This worktree has neither libs/money nor libs/dates, so only the root project is left.
  expect(sources(worktree('own'), { VIRTUAL_ENV: packages })).toEqual([worktree('own')])
  expect(sources(checkout, { VIRTUAL_ENV: packages })).toBeUndefined()
})

test('checks in a worktree run with its own Python environment, or else with that of the main checkout', () => {
  const path = (folder: string): string | undefined => withProjectPython(folder, { PATH: '/bin' })['PATH']
  // plain has no environment, and the one in new holds only pip, which doesn't count as set up, so
  // both fall back to the checkout's, which has pytest.
  for (const name of ['plain', 'new']) expect(path(worktree(name))).toBe(`${checkout}/.venv/bin:/bin`)
  expect(path(worktree('own'))).toBe(`${worktree('own')}/.venv/bin:/bin`)
  expect(path(checkout)).toBe('/bin')
})

test('an environment that Poetry keeps in the user’s cache is the project’s, too', () => {
  const home = makeFolder()
  vi.stubEnv('HOME', home)
  vi.stubEnv('XDG_CACHE_HOME', '')
  onTestFinished(() => void vi.unstubAllEnvs())
  const shop = makeFolder({ '.kivo/worktrees/task/pyproject.toml': '' })
  // Must match how ownEnvironments computes it, down to the resolved path: on macOS the temporary
  // folder is reached through a link.
  const digest = createHash('sha256').update(realpathSync(shop)).digest('base64url').slice(0, 8)
  const cache = join(home, process.platform === 'darwin' ? 'Library/Caches' : '.cache', 'pypoetry/virtualenvs')
  // Both get a python3, so only the digest in the name can tell them apart.
  for (const name of ['other-Nd9fRk2_-py3.12', `shop-${digest}-py3.12`]) {
    mkdirSync(join(cache, name, 'bin'), { recursive: true })
    writeFileSync(join(cache, name, 'bin/python3'), '')
  }
  const { PATH } = withProjectPython(join(shop, '.kivo/worktrees/task'), { PATH: '/bin' })
  expect(PATH).toBe(`${cache}/shop-${digest}-py3.12/bin:/bin`)
})
