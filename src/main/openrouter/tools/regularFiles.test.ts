import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeFolder } from '../../../../tests/support/repos.ts'
import { readRegular, writeRegular } from './regularFiles.ts'

test('reaches nothing by way of a link that has been put in place of a folder or a file', async () => {
  const home = makeFolder()
  mkdirSync(join(home, 'outside'))
  writeFileSync(join(home, 'outside/a'), 'secret')
  symlinkSync('outside', join(home, 'folder'))
  symlinkSync('outside/a', join(home, 'file'))
  for (const path of [join(home, 'folder/a'), join(home, 'file')]) {
    await expect(readRegular(path)).rejects.toThrow()
    await expect(writeRegular(path, Buffer.from('b'))).rejects.toThrow()
  }
  expect(readFileSync(join(home, 'outside/a'), 'utf8')).toBe('secret')

  await writeRegular(join(home, 'outside/b'), Buffer.from('b'))
  expect(String(await readRegular(join(home, 'outside/b')))).toBe('b')
})
