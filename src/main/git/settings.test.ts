import { join } from 'node:path'
import { expect, test } from 'vitest'
import { fakeGit } from '../../../tests/support/fakeGit.ts'
import { makeFolder, makeRepo, openRepo } from '../../../tests/support/repos.ts'
import { addBranchSetting, settingValues } from './settings.ts'

test.each([
  ['by a task alone', ':', 1, []],
  ['by the user at the same time', '"$GIT" config user.email me@example.test', 2, ['me@example.test']],
])('settings written %s are known, without asking git more than needed', async (_, meanwhile, questions, email) => {
  const { path } = makeRepo()
  const log = openRepo(makeFolder())
  fakeGit(
    `case "$*" in *--list*) echo >> '${join(log.path, 'asked')}';; *--add*) ${meanwhile};; esac; exec "$GIT" "$@"`,
  )
  expect(await settingValues(path, 'user.email')).toEqual([])
  await addBranchSetting(path, 'kivo/Work-abcde', 'kivoBase', '1234 main')
  expect(await settingValues(path, 'branch.kivo/Work-abcde.kivoBase')).toEqual(['1234 main'])
  expect(await settingValues(path, 'user.email')).toEqual(email)
  expect(log.read('asked')).toBe('\n'.repeat(questions))
})
