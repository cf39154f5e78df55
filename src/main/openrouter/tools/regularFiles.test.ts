/*
 * Checks that readRegular and writeRegular don't go through symbolic links, whether the link is
 * there beforehand or only during the opening. Each test has its own folder, where outside/a holds
 * the text that must be neither read nor changed.
 */
import { mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { makeFolder } from '../../../../tests/support/repos.ts'
import { readRegular, writeRegular } from './regularFiles.ts'

test('reaches nothing by way of a link that has been put in place of a folder or a file', async () => {
  const home = makeFolder()
  mkdirSync(join(home, 'outside'))
  writeFileSync(join(home, 'outside/a'), 'secret')
  symlinkSync('outside', join(home, 'folder'))
  symlinkSync('outside/a', join(home, 'file'))
  // The link is once a folder on the way and once the file itself.
  for (const path of [join(home, 'folder/a'), join(home, 'file')]) {
    await expect(readRegular(path)).rejects.toThrow()
    await expect(writeRegular(path, Buffer.from('b'))).rejects.toThrow()
  }
  expect(readFileSync(join(home, 'outside/a'), 'utf8')).toBe('secret')

  await writeRegular(join(home, 'outside/b'), Buffer.from('b'))
  expect(String(await readRegular(join(home, 'outside/b')))).toBe('b')
})

test('a link that stands there only while the file is opened leads nowhere', async () => {
  const home = makeFolder({ 'folder/a': 'mine', 'outside/a': 'secret' })
  const folder = JSON.stringify(join(home, 'folder'))
  // Wraps openSync: the real folder is moved aside and a link to outside takes its place, just for
  // the call. Before and after it, all looks as it should.
  const swap = `
    const fs = require('node:fs')
    const open = fs.openSync
    fs.openSync = (...args) => {
      fs.renameSync(${folder}, ${folder} + 2)
      fs.symlinkSync('outside', ${folder})
      try {
        return open(...args)
      } finally {
        fs.unlinkSync(${folder})
        fs.renameSync(${folder} + 2, ${folder})
      }
    }`
  // The file is opened in a child process, which loads the swap through this variable; the test's
  // own process has already started and keeps its openSync.
  vi.stubEnv('NODE_OPTIONS', `--require=${join(makeFolder({ 'swap.cjs': swap }), 'swap.cjs')}`)
  // The child has entered the folder before it opens the bare name, so it stays in the real one
  // while that is moved.
  expect(String(await readRegular(join(home, 'folder/a')))).toBe('mine')
  await writeRegular(join(home, 'folder/a'), Buffer.from('b'))
  await writeRegular(join(home, 'folder/new/b'), Buffer.from('b'))
  vi.unstubAllEnvs()
  expect(readFileSync(join(home, 'folder/a'), 'utf8')).toBe('b')
  expect(readdirSync(join(home, 'folder'))).toEqual(['a', 'new'])
  expect(readdirSync(join(home, 'outside'))).toEqual(['a'])
  expect(readFileSync(join(home, 'outside/a'), 'utf8')).toBe('secret')
})
