/*
 * Checks that a repository's texts are read only from its own string entries in a settings map,
 * and which follow-up actions a landed task's repository allows.
 */
import { expect, test } from 'vitest'
import { applyFollowUp } from './applyFollowUp.ts'
import { getDeployCommand, getVerifyCommands } from './repoSettings.ts'

test('reads a repository’s own texts only', () => {
  const odd = { '.': 7 } as unknown as Record<string, string>
  expect(getDeployCommand({ '.': 'make deploy' }, '.')).toBe('make deploy')
  // Every plain object inherits `toString`, but only an own entry may count as a command.
  expect(getDeployCommand({}, 'toString')).toBe('')
  expect(getDeployCommand(odd, '.')).toBe('')
  expect(getDeployCommand(undefined, '.')).toBe('')
})

test('reads checks line by line', () => {
  expect(getVerifyCommands({ a: 'npm test\r\n# slow\n\n  npm run lint  ' }, 'a')).toEqual(['npm test', 'npm run lint'])
})

/**
 * The command of "." is blank and counts as none, so nothing can be deployed there.
 */
const settings = { repos: ['.', 'web'], deployCommands: { web: 'ship', '.': ' ' } }

test.each([
  [null, '.', true, false],
  ['web', 'web', true, true],
  ['gone', null, false, false],
  ['@workspace', null, false, false],
])('after a task in %j landed', (repo, repoPath, canPush, canDeploy) => {
  expect(applyFollowUp(repo, settings)).toEqual({ repoPath, canPush, canDeploy })
})
