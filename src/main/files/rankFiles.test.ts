import { expect, test } from 'vitest'
import { rankFiles } from './rankFiles.ts'

const files = ['app/main.ts', 'main', 'src/main.test.ts', 'main/deep/x.ts', 'domain.ts', 'lib/', 'm/a/i/n.ts', 'zzz']

test.each([
  ['main', ['main', 'app/main.ts', 'src/main.test.ts', 'domain.ts', 'main/deep/x.ts', 'm/a/i/n.ts']],
  ['MAIN.T', ['app/main.ts', 'src/main.test.ts', 'domain.ts', 'm/a/i/n.ts', 'main/deep/x.ts']],
  ['main/d', ['main/deep/x.ts']],
  ['lib', ['lib/']],
  ['l/', []],
  ['nothing at all', []],
])('%s', (query, expected) => {
  expect(rankFiles(files, query)).toEqual(expected)
})

test('without a query the shallowest paths come first', () => {
  expect(rankFiles(files, '', 4)).toEqual(['zzz', 'main', 'domain.ts', 'lib/'])
})
