/*
 * Checks `validateTestCommand` against real folders, one of them also named through a symbolic
 * link, and against the commands it advertises.
 */
import { mkdirSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeFolder } from '../../../../tests/support/repos.ts'
import { ACCEPTED_COMMANDS, validateTestCommand } from './commandPolicy.ts'

test('a folder that is reached through a link is the same by either name', () => {
  const real = makeFolder()
  const link = join(makeFolder(), 'link')
  symlinkSync(real, link)
  for (const name of ['work', 'logs']) mkdirSync(join(real, name))
  // The context names the folders through the link, the current folder is the real one: the two
  // forms have to be matched.
  const judge = (command: string) => () =>
    validateTestCommand(command, { cwd: join(link, 'work'), logDir: join(link, 'logs') }, join(real, 'work'))
  for (const folder of [real, link]) {
    expect(judge(`cat ${folder}/logs/1.log`)).toThrow('Private run path')
    expect(judge(`touch ${folder}/other`)).toThrow('Write outside guarded roots')
    expect(judge(`touch ${folder}/work/a`)).not.toThrow()
  }
})

test('what agents are told to be accepted is', () => {
  const cwd = makeFolder()
  // Needs no `expect`: a refusal throws, which fails the test.
  for (const command of ACCEPTED_COMMANDS) validateTestCommand(command, { cwd, logDir: makeFolder() }, cwd)
})
