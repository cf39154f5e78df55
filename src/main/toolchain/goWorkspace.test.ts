import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeFolder } from '../../../tests/support/repos.ts'
import { withOwnGoWorkspace } from './goWorkspace.ts'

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
