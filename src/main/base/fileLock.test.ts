/*
 * Six processes take the same lock a hundred times each and try to leave a dead owner's lock after
 * every round, so they keep racing to remove stale ones. Whoever holds the lock creates a second
 * file exclusively; if that fails, two were inside at once and a line is printed.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, it } from 'vitest'
import { makeProgram } from '../../../tests/support/program.ts'
import { makeFolder } from '../../../tests/support/repos.ts'

// The planted lock carries the current time, so what makes it stale at once is its process id, 2
// ** 30, which no running process has.
it('lets one process in at a time, also when many meet the lock of a killed one', async () => {
  const folder = makeFolder()
  // Each leaves a lock of a process that has ended, again and again.
  const { path, env } = await makeProgram(`
    import { rmSync, writeFileSync } from 'node:fs'
    import { withFileLock } from './src/main/base/fileLock.ts'
    const [lock, inside] = process.argv.slice(2)
    const options = { subject: 'test', pollMs: 1, waitMs: 170_000, staleMs: 60_000 }
    const write = (file: string, content: string): boolean => {
      try {
        writeFileSync(file, content, { flag: 'wx' })
        return true
      } catch {
        return false
      }
    }
    const run = async (): Promise<void> => {
      for (let round = 0; round < 100; round += 1) {
        await withFileLock(lock, options, async () => {
          if (!write(inside, '')) console.log('two at once')
          await new Promise(setImmediate)
          rmSync(inside, { force: true })
        })
        write(lock, JSON.stringify({ pid: 2 ** 30, ts: Date.now() }))
      }
    }
    void run()`)
  const outputs = await Promise.all(
    Array.from({ length: 6 }, async () => {
      const child = spawn(process.execPath, [path, join(folder, 'lock'), join(folder, 'inside')], { env })
      const [output] = await Promise.all([text(child.stdout), once(child, 'exit')])
      return output
    }),
  )
  expect(outputs.join('')).toBe('')
})
