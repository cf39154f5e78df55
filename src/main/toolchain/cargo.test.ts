/*
 * Lays out a checkout with a task's worktree inside it, beside a home folder with or without Cargo
 * settings, and compares the whole environment that withOwnCargo returns with the variables that
 * each row names.
 */
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { makeFolder } from '../../../tests/support/repos.ts'
import { withOwnCargo } from './cargo.ts'

const ROOT = '__CARGO_TEST_ROOT'
const PROJECT = 'code/shop/.kivo/worktrees/task/.cargo/config.toml'
const USER = 'home/.cargo/config.toml'
const SHARED = '[build]\n# target-dir = "x"\ntarget-dir = "/built"\n'

// In the row with the project's own folder, "out" resolves to task/out inside the worktree and
// wins over /built, so nothing is redirected. In the last row, [registries] counts as more than a
// build folder, so ROOT is left out.
test.each([
  ['nothing chosen', {}, {}, [ROOT]],
  ['one folder for all, by a variable', {}, { CARGO_TARGET_DIR: '/built' }, [ROOT, 'CARGO_TARGET_DIR']],
  ['one for all, by the user’s settings', { [USER]: SHARED }, {}, [ROOT, 'CARGO_TARGET_DIR']],
  ['one for all, by those around the checkout', { 'code/.cargo/config': SHARED }, {}, [ROOT, 'CARGO_TARGET_DIR']],
  ['one for what builds need', { [USER]: 'build.build-dir = "/built"' }, {}, [ROOT, 'CARGO_BUILD_BUILD_DIR']],
  ['the project’s own folder', { [USER]: SHARED, [PROJECT]: '[build]\ntarget-dir = "out"' }, {}, [ROOT]],
  ['a registry around the checkout', { 'code/.cargo/config.toml': `${SHARED}[registries]` }, {}, ['CARGO_TARGET_DIR']],
])('Cargo builds a task in its own place, with %s', (_, files, env, own) => {
  const place = makeFolder({ 'code/shop/.kivo/worktrees/task/Cargo.toml': '', ...files })
  vi.stubEnv('HOME', join(place, 'home'))
  const task = join(place, 'code/shop/.kivo/worktrees/task')
  const expected = own.map((name) => [name, name === ROOT ? task : join(task, '.kivo/target')])
  expect(withOwnCargo(task, env)).toEqual({ ...env, ...Object.fromEntries(expected) })
  expect(withOwnCargo(join(place, 'code/shop'), env)).toEqual(env)
})
