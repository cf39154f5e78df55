import { expect, test } from 'vitest'
import { makeRepo, makeWorktree } from '../../../../../tests/support/repos.ts'
import { rememberInstalls, returnInstalls } from './installs.ts'

test('what the user installs beside a worker stays, also where one file names all projects', async () => {
  const user = makeRepo()
  const worker = makeWorktree(user)
  const file = '.venv/lib/python3.12/site-packages/easy-install.pth'
  user.write({ [file]: `/old\n${user.path}\n` })
  const before = await rememberInstalls(user.path)
  user.write({ [file]: `/old\n${worker.path}\n/new\n` })
  await returnInstalls(user.path, worker.path, before)
  expect(user.read(file)).toBe(`/old\n${user.path}\n/new\n`)
})
