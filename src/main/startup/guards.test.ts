/*
 * Checks that `lastingNode` prefers Homebrew's link to the versioned path, but only once the link
 * exists.
 */
import { mkdirSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeFolder } from '../../../tests/support/repos.ts'
import { lastingNode } from './guards.ts'

test('Node is named by the link that Homebrew keeps, where there is one', () => {
  const brew = makeFolder({ 'Cellar/node@22/22.1.0/bin/node': '' })
  const node = join(brew, 'Cellar/node@22/22.1.0/bin/node')
  expect(lastingNode(node)).toBe(node)
  mkdirSync(join(brew, 'opt'))
  // The target is relative to opt. In the path, /Cellar/node@22/22.1.0/ becomes /opt/node@22/.
  symlinkSync('../Cellar/node@22/22.1.0', join(brew, 'opt/node@22'))
  expect(lastingNode(node)).toBe(join(brew, 'opt/node@22/bin/node'))
})
