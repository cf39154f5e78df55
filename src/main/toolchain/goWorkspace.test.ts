/*
 * Checks how a task's environment is cut loose from the main checkout around it, for Go, Dune and
 * plain variables. The functions take a folder and an environment and return an environment, so
 * the tests build temporary trees and look at the result. For Go, one test also reads the
 * workspace file that is written on the way.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { makeFolder } from '../../../tests/support/repos.ts'
import { withOwnDuneRoot } from './duneRoot.ts'
import { withOwnGoWorkspace } from './goWorkspace.ts'
import { withOwnPlaces } from './ownPlaces.ts'

const folder = makeFolder({
  'go.work': '',
  'api/.kivo/worktrees/plain/cmd/main.go': '',
  'api/.kivo/worktrees/own/go.work': '',
  'api/.kivo/worktrees/own/cmd/main.go': '',
})

test.each([
  ['of a task does not follow the one around the main checkout', 'api/.kivo/worktrees/plain/cmd', {}, 'off'],
  ['of a task follows its own', 'api/.kivo/worktrees/own/cmd', {}, undefined],
  ['of a task follows what the user has set', 'api/.kivo/worktrees/plain', { GOWORK: '/x/go.work' }, '/x/go.work'],
  ['of the user is left alone', 'api', {}, undefined],
])('Go in a folder %s', (_, path, env, expected) => {
  expect(withOwnGoWorkspace(join(folder, path), env)['GOWORK']).toBe(expected)
})

test('a task’s worktree takes the place of the main checkout in the user’s workspace', () => {
  const code = makeFolder({
    'go.work':
      'go 1.18\n\nuse (\n\t./common // shared\n\t"./orders/the api"\n\t./orders/new\n\t/far/away\n)\n\nreplace x => ./fork\n',
    'go.work.sum': 'sums',
    'orders/.kivo/worktrees/task/the api/go.mod': '',
    'orders/.kivo/worktrees/common/go.mod': '',
    'orders/.kivo/.go-workspaces/gone.work': '',
  })
  const worktrees = join(code, 'orders/.kivo/worktrees')
  const file = withOwnGoWorkspace(join(worktrees, 'task/the api'), {})['GOWORK']!
  // The way from the checkout to ./common is ../common, and from the worktree that reaches its
  // sibling "common", which exists. ./orders/new has no counterpart in the task, so its line goes.
  // /far/away and ./fork have none either, but lie outside the checkout and stay, as absolute
  // paths.
  expect(readFileSync(file, 'utf8')).toBe(
    `go 1.18\n\nuse (\n\t"${worktrees}/common" // shared\n\t"${worktrees}/task/the api"\n\t"/far/away"\n)\n\nreplace x => "${code}/fork"\n`,
  )
  // gone.work is removed because no worktree of that name exists.
  expect(readdirSync(dirname(file))).toEqual(['task.work', 'task.work.sum'])
})

test('Dune takes a task’s worktree for a project of its own where it would build the user’s', () => {
  const code = makeFolder({ 'compiler/dune-project': '', 'tools/ml/dune-project': '' })
  const insideDune = (path: string): string | undefined => withOwnDuneRoot(join(code, path), {})['INSIDE_DUNE']
  // tools has its dune-project further down, in ml, and the search only goes up.
  expect(['compiler/.kivo/worktrees/task', 'tools/.kivo/worktrees/task', 'compiler'].map(insideDune)).toEqual([
    '1',
    undefined,
    undefined,
  ])
})

test('variables that lead into the main checkout lead a task to what it has of that itself', () => {
  const checkout = makeFolder({ 'chip/.kivo/worktrees/task/rtl/fifo.v': '', 'chip/data/x': '', 'chip/rtl/fifo.v': '' })
  const [chip, task] = ['chip', 'chip/.kivo/worktrees/task'].map((path) => join(checkout, path))
  const key = `/u3+7Q${'A'.repeat(300)}`
  // None of these may change: the worktree has no data or a.db, chip-2 only shares the beginning
  // of its name with the checkout, PATH is exempt, and KEY is too long for a path.
  const others = { DATA: `${chip}/data`, OTHER: `${chip}-2`, PATH: chip, KEY: key, URL: `file:${chip}/a.db?mode=ro` }
  const env = { ...others, ROOT: `${chip}/`, LIBRARIES: `/lib:${chip}/rtl/?.lua`, SOURCES: `file://${chip}/rtl` }
  const own = { ROOT: `${task}/`, LIBRARIES: `/lib:${task}/rtl/?.lua`, SOURCES: `file://${task}/rtl` }
  expect(withOwnPlaces(`${task}/rtl`, env)).toEqual({ ...others, ...own })
  expect(withOwnPlaces(chip!, env)).toEqual(env)
})
