import { symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeFolder } from '../../../tests/support/repos.ts'
import { workspaceChangedFiles } from './workspaceReport.ts'

const folder = makeFolder({
  'a.md': '',
  'notes/b.md': '',
  'api/code.ts': '',
  'other/.git/HEAD': '',
  'other/code.ts': '',
  '.kivo/x': '',
})
for (const [link, target] of [
  ['into-api', join(folder, 'api/code.ts')],
  ['out', makeFolder({ secret: '' })],
  ['meta', join(folder, '.kivo/x')],
] as const) {
  symlinkSync(target, join(folder, link))
}

const report = (files: unknown): string =>
  `Done. <changed_files>["x"]</changed_files> <changed_files>\n${JSON.stringify(files)}\n</changed_files>`
const read = (text: string): readonly string[] => workspaceChangedFiles(text, folder, ['./api/', 'hidden'])

test('the listed files of the last block count, each once', () => {
  expect(read(report(['a.md', './a.md', ' notes\\b.md ']))).toEqual(['a.md', 'notes/b.md'])
  expect(read(report([]))).toEqual([])
})

test.each([
  ['notes/../a.md', 'Forbidden workspace report path'],
  ['/etc/passwd', 'Forbidden workspace report path'],
  ['c:a', 'Forbidden workspace report path'],
  ['', 'Forbidden workspace report path'],
  ['.KIVO/x', 'Forbidden workspace report path'],
  ['gone.md', 'Missing or unreadable workspace report file'],
  ['out/secret', 'Workspace report escapes allowed workspace root'],
  ['meta', 'Workspace report resolves into forbidden metadata'],
  ['api/code.ts', 'Workspace report crosses a repository boundary'],
  ['into-api', 'Workspace report crosses a repository boundary'],
  ['other/code.ts', 'Workspace report enters a repository'],
  ['notes', 'Workspace report path is not a regular file'],
])('%j is refused', (path, message) => {
  expect(() => read(report(['a.md', path]))).toThrow(`${message}: ${path}`)
})

test.each([
  ['Done.', 'Workspace report requires <changed_files> containing a JSON array of workspace-relative paths'],
  ['<changed_files>a.md</changed_files>', 'Workspace report <changed_files> must contain valid JSON array'],
  ['<changed_files>[1]</changed_files>', 'Invalid workspace <changed_files>: expected a JSON array of string paths'],
])('the report %j is no list', (text, message) => {
  expect(() => read(text)).toThrow(message)
})
