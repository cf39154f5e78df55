/*
 * Looks for a log ten times with `openForWriting` while a child process holds it open and keeps
 * closing and reopening a hundred other files.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeFolder } from '../../../tests/support/repos.ts'
import { openForWriting } from './openFiles.ts'

test('a log is found open also while its program opens and closes other files', async () => {
  const folder = makeFolder({ log: '' })
  const program = `const { closeSync, openSync } = require('node:fs')
    const open = () => Array.from({ length: 100 }, () => openSync('/dev/null'))
    let others = open()
    openSync('log', 'a')
    console.log('ready')
    for (;;) {
      others.forEach((file) => closeSync(file))
      others = open()
    }`
  const child = spawn(process.execPath, ['-e', program], { cwd: folder, stdio: ['ignore', 'pipe', 'inherit'] })
  try {
    // The child prints only after opening the log, so no round can look too early.
    await once(child.stdout, 'data')
    const log = join(folder, 'log')
    for (let round = 0; round < 10; round += 1) expect(await openForWriting(new Set([log]))).toContain(log)
  } finally {
    // The child loops for ever and has to be killed, also when a round fails.
    child.kill()
  }
})
