import { type ChildProcessByStdio, spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import type { Readable } from 'node:stream'
import { pathToFileURL } from 'node:url'
import { expect, test } from 'vitest'
import { makeFolder } from './support/repos.ts'

const module = pathToFileURL(join(import.meta.dirname, '../scripts/alone.mjs')).href

/** Another command that prepares kIVO. */
function prepare(work: string): ChildProcessByStdio<null, Readable, null> {
  const script = `import(${JSON.stringify(module)}).then(({ alone }) => alone(async () => { ${work} }))`
  return spawn(process.execPath, ['-e', script], { stdio: ['ignore', 'pipe', 'inherit'] })
}

test('commands prepare kIVO one after the other, and a killed one holds nobody up', async () => {
  const mark = JSON.stringify(join(makeFolder(), 'busy'))
  const killed = prepare("console.log('mine'); await new Promise((resolve) => setTimeout(resolve, 600_000))")
  await once(killed.stdout, 'data')
  const others = Array.from({ length: 4 }, () => prepare(`fs.mkdirSync(${mark}); fs.rmdirSync(${mark})`))
  const ends = others.map((other) => once(other, 'exit'))
  for (const other of others) expect(String((await once(other.stdout, 'data'))[0])).toMatch('This one goes on when')
  killed.kill('SIGKILL')
  expect((await Promise.all(ends)).map(([code]) => code)).toEqual([0, 0, 0, 0])
})
