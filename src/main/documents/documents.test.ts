/*
 * Runs the document functions against real folders, so links, file times and missing files behave
 * as they do on disk. The tests cover listing and reading, refused paths, and the saving of plans.
 * They share only two small builders and a fixed time; each test makes folders of its own.
 */
import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, symlinkSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeFolder } from '../../../tests/support/repos.ts'
import { DEFAULT_SETTINGS } from '../../shared/settings.ts'
import type { Project } from '../../shared/types.ts'
import {
  documentFile,
  listDocuments,
  planMarkdown,
  planSlug,
  readDocument,
  removeDocument,
  savePlan,
} from './documents.ts'

const projectIn = (path: string): Project => ({ id: 'p', name: 'Demo', path, settings: DEFAULT_SETTINGS, createdAt: 0 })
const planTask = (documentPath: string | null, title = 'My plan') =>
  ({ id: 't', mode: 'plan', title, documentPath }) as const
/**
 * One minute before midnight UTC: the file name takes its date from `toISOString`, so it reads
 * 2030-01-31 in any time zone.
 */
const now = Date.UTC(2030, 0, 31, 23, 59)

test('documents of the folder and linked plans are listed, the latest first', async () => {
  // `docs` is level 0 and `docs/1/2/3` level 3, the last one entered, so `deeper.md` stays out.
  // `big.md` exceeds the limit by the 6 bytes of its heading line, so its text isn't read and its
  // title comes from the file name.
  const path = makeFolder({
    'docs/a.md': 'text\n## Small\n# Learn C# ##\n',
    'docs/1/2/3/deep.MD': '# \n',
    'docs/1/2/3/4/deeper.md': '',
    'docs/.hidden/x.md': '',
    'docs/node_modules/x.md': '',
    'docs/back\\slash.md': '',
    'docs/notes.txt': '',
    'docs/big.md': `# Big\n${'x'.repeat(2_097_152)}`,
    'plans/old.md': '# Old plan\n',
    'loose.md': '',
  })
  symlinkSync(join(path, 'loose.md'), join(path, 'docs/link.md'))
  for (const name of ['docs/a.md', 'docs/1/2/3/deep.MD', 'docs/big.md', 'plans/old.md']) {
    // Three files share one time, which leaves their order to the path comparison.
    utimesSync(join(path, name), 1000, name === 'plans/old.md' ? 2000 : 1000)
  }
  // `plans/gone.md` doesn't exist: its `stat` fails, and the entry is dropped without failing the
  // list.
  const tasks = [planTask('plans/old.md'), planTask('plans/gone.md')]
  const documents = await listDocuments(projectIn(path), tasks)
  expect(documents.map((entry) => [entry.path, entry.title, entry.taskId])).toEqual([
    ['plans/old.md', 'Old plan', 't'],
    ['docs/1/2/3/deep.MD', 'deep', null],
    ['docs/a.md', 'Learn C#', null],
    ['docs/big.md', 'big', null],
  ])
  expect(await listDocuments(projectIn(makeFolder()), [])).toEqual([])

  await expect(readDocument(projectIn(path), 'docs/big.md')).rejects.toThrow('Document is larger than 2 MB.')
  expect(await readDocument(projectIn(path), 'plans/old.md', tasks)).toBe('# Old plan\n')
  await removeDocument(projectIn(path), 'docs/a.md')
  await expect(readDocument(projectIn(path), 'docs/a.md')).rejects.toThrow('ENOENT')
})

test.each([
  ['../x.md', 'path must stay inside the project folder'],
  ['/x.md', 'Document must be a Markdown file inside the project folder.'],
  ['c:x.md', 'Document must be a Markdown file inside the project folder.'],
  ['docs\\x.md', 'Document must be a Markdown file inside the project folder.'],
  ['docs/x.txt', 'Document must be a Markdown file inside the project folder.'],
  ['plans/old.md', 'path must stay inside the project folder'],
])('%j is no document', (path, message) => {
  // `plans/old.md` exists, but without a linked task it is measured from `docs` and so lies
  // outside.
  expect(() => documentFile(projectIn(makeFolder({ 'docs/a.md': '', 'plans/old.md': '' })), path)).toThrow(message)
})

test('a plan gets a dated file of its own, which later plans of the task rewrite', () => {
  const path = makeFolder()
  const project = projectIn(path)
  // The outer fence is matched up to the very end of the reply, so the inner `ts` block keeps its
  // own closing fence.
  const first = savePlan(project, planTask(null), '```markdown\n# One\n```ts\ncode\n```\n```', { now })
  expect(first).toBe('docs/2030-01-31-my-plan.md')
  expect(readFileSync(join(path, first), 'utf8')).toBe('# One\n```ts\ncode\n```\n')
  expect(savePlan(project, planTask(null), 'Other', { now })).toBe('docs/2030-01-31-my-plan-2.md')
  expect(savePlan(project, planTask(first, 'New title'), 'Two', { now })).toBe(first)
  expect(readFileSync(join(path, first), 'utf8')).toBe('Two\n')
  // The linked file is missing, so the title names a new one: "Ú" is split into letter and accent,
  // the accent dropped, and the hyphen left by "!" trimmed.
  expect(savePlan(project, planTask('docs/gone.md', 'Új terv!'), 'Three', { now })).toBe('docs/2030-01-31-uj-terv.md')
  expect(planSlug('計画')).toBe('plan')
  expect(() => planMarkdown('```md\n```')).toThrow('The planner returned an empty Markdown document. Please try again.')
})

test('a documents folder swapped for a link on the way takes no plan outside', () => {
  const path = makeFolder({ 'docs/plan.md': 'Old\n' })
  const outside = makeFolder()
  // Passed as `check`, this runs after the path is chosen and before the folder is made; the next
  // resolving of the path has to notice the link.
  const swap = (): void => {
    renameSync(join(path, 'docs'), join(path, 'real'))
    symlinkSync(outside, join(path, 'docs'))
  }
  expect(() => savePlan(projectIn(path), planTask(null), 'New', { check: swap })).toThrow('path must stay inside')
  expect(readdirSync(outside)).toEqual([])
  // Removes the link itself, not the folder it points to.
  rmSync(join(path, 'docs'))
  mkdirSync(join(path, 'docs'))
  const refuse = (): void => {
    throw new Error('Not covered')
  }
  expect(() => savePlan(projectIn(path), planTask(null), 'New', { check: refuse })).toThrow('Not covered')
  expect(readdirSync(join(path, 'docs'))).toEqual([])
})
