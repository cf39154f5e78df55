/*
 * Makes both kinds of private folder under a long temporary path, listens on a socket in the short
 * one and then empties them.
 */
import { once } from 'node:events'
import { existsSync, mkdirSync, rmdirSync } from 'node:fs'
import { createServer } from 'node:net'
import { dirname, join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { makeFolder } from '../../../tests/support/repos.ts'
import { emptyPrivateTemp, makePrivateTemp, makeSocketTemp } from './privateTemp.ts'

afterEach(() => vi.unstubAllEnvs())

test('programs can open sockets below the long temporary folder of macOS, and nothing is left of it', async () => {
  const temporary = join(makeFolder(), 'var/folders/zz/zyxvpxvq6csfxvn_n0000000000000/T')
  mkdirSync(temporary, { recursive: true })
  vi.stubEnv('TMPDIR', temporary)
  vi.stubEnv('KIVO_USER_DATA', makeFolder())
  const folders = [makePrivateTemp('verify'), makeSocketTemp('verify')]
  const socket = join(folders[1]!, 'runner-501/12345-0123456789.sock')
  // `/tmp` is a link to `/private/tmp` on macOS. From there the path takes 86 characters.
  expect(join('/private', socket).length).toBeLessThanOrEqual(103)
  mkdirSync(dirname(socket))
  const server = createServer().listen(socket)
  await once(server, 'listening')
  server.close()
  emptyPrivateTemp()
  expect(folders.filter((folder) => existsSync(folder))).toEqual([])
  // Emptying keeps the roots themselves. This one lies in `/tmp`, and `rmdirSync` would fail if it
  // still held anything.
  rmdirSync(dirname(folders[1]!))
})
