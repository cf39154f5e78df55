import { readdirSync, rmSync, statSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { expect, test } from 'vitest'
import { fakeGit } from '../../../../../tests/support/fakeGit.ts'
import { makeEmptyRepo, makeFolder, makeWorktree, openRepo } from '../../../../../tests/support/repos.ts'
import { lendNeighbours, returnNeighbours, strayFolders } from './neighbours.ts'

test('a worktree gets read-only copies of the neighbours that its build names, as they are now', async () => {
  const code = makeFolder({ 'go.work': 'go 1.18\nuse (\n\t./orders\n\t./tools // ours\n)\n' })
  const makeNeighbour = (name: string, files: Record<string, string>): void =>
    void makeEmptyRepo(join(code, name)).commit('Files', files)
  makeNeighbour('common', {
    'go.mod': 'replace x => ../libs/base\n',
    'money/money.go': 'old\n',
    '.gitignore': 'built\n',
  })
  makeNeighbour('libs/base', { 'base.go': '' })
  makeNeighbour('tools', { 'tool.sh': '' })
  makeNeighbour('billing', { 'billing.go': '' })
  const orders = makeEmptyRepo(join(code, 'orders'))
  orders.write({ 'package.json': '{"scripts": {"build": "cp -r dist ../billing/public"}, "tools": "file:../tools"}' })
  orders.commit('Files', { 'api/go.mod': 'replace x => ../../common\nreplace y => ../own\nreplace z => ../../gone\n' })
  const worktree = makeWorktree(orders)
  const lend = async (): Promise<readonly string[]> =>
    (await lendNeighbours(orders.path, worktree.path)).map((path) =>
      path.slice(join(orders.path, '.kivo/worktrees/').length),
    )
  const strays = async (): Promise<readonly string[]> =>
    (await strayFolders(orders.path)).map(({ path }) => basename(path))

  expect(await lend()).toEqual(['common', 'libs/base', 'tools'])
  const copy = openRepo(join(worktree.path, '../common'))
  expect(statSync(join(copy.path, 'money/money.go')).mode & 0o777).toBe(0o444)
  // Versions and dates are read from it, and what is committed there reaches nobody.
  expect([copy.git('log', '--format=%s'), copy.git('status', '--short')]).toEqual(['Files', ''])
  copy.git('commit', '--quiet', '--allow-empty', '-m', 'Lost')
  expect(openRepo(join(code, 'common')).git('log', '--all', '--format=%s')).toBe('Files')
  await lend()
  expect(copy.git('log', '--format=%s')).toBe('Files')

  // Some tools build what they take up where it lies.
  copy.write({ 'built/x': '' })
  openRepo(join(code, 'common')).write({ 'money/money.go': 'new\n' })
  await lend()
  expect([copy.read('money/money.go'), await strays()]).toEqual(['new\n', []])

  copy.write({ 'money/generated.go': 'work\n' })
  worktree.write({ '../billing/generated.go': 'work\n', '../libs/generated.go': 'work\n' })
  await lend()
  expect(copy.read('money/generated.go')).toBeNull()
  expect(await strays()).toEqual(['billing', expect.stringMatching(/^common\.written-/), 'libs'])
})

test('a neighbour in which files come and go is lent all the same, without its data', async () => {
  const common = makeEmptyRepo(join(makeFolder(), 'common'))
  common.commit('Files', { 'money.go': 'old\n', '.gitignore': 'built\n' })
  common.write({ data: '', 'new.go': '' })
  truncateSync(join(common.path, 'data'), 1_000_000_000)
  const orders = makeEmptyRepo(join(common.path, '../orders'))
  orders.commit('Files', { 'go.mod': 'replace x => ../common\n' })
  const { path } = makeWorktree(orders)
  const [copy = ''] = await lendNeighbours(orders.path, path)
  expect(readdirSync(copy)).toEqual(['.git', '.gitignore', 'money.go', 'new.go'])
  openRepo(copy).write({ built: '' })
  // Asked for after the files are listed, and before they are copied.
  fakeGit(`case "$*" in *check-ignore*) rm -f '${common.path}/passing';; esac; exec "$GIT" "$@"`)
  common.write({ 'money.go': 'new\n', passing: '' })
  for (let time = 0; time < 2; time += 1) expect(await lendNeighbours(orders.path, path)).toEqual([copy])
  expect([openRepo(copy).read('money.go'), await strayFolders(orders.path)]).toEqual(['new\n', []])
})

test('copies go with the last worktree, wherever they lie, also one that was never finished', async () => {
  const code = makeFolder()
  makeEmptyRepo(join(code, 'libs/money')).commit('Files', { 'money.go': '' })
  makeEmptyRepo(join(code, 'libs/time')).commit('Files', { 'time.go': '' })
  const orders = makeEmptyRepo(join(code, 'apps/orders'))
  orders.commit('Files', { 'go.mod': 'replace x => ../../libs/money\nreplace y => ../../libs/time\n' })
  const worktree = makeWorktree(orders)
  const lent = await lendNeighbours(orders.path, worktree.path)
  expect(lent.map((path) => path.slice(orders.path.length))).toEqual(['/.kivo/libs/money', '/.kivo/libs/time'])
  await returnNeighbours(orders.path)
  expect(readdirSync(join(orders.path, '.kivo/libs'))).toEqual(['money', 'time'])

  orders.write({ '.kivo/.copying/new/money.go': '', '.kivo/undone/mine': '' })
  orders.git('worktree', 'remove', '--force', worktree.path)
  await returnNeighbours(orders.path)
  expect(readdirSync(join(orders.path, '.kivo')).sort()).toEqual(['undone', 'worktrees'])
})

test('a neighbour that is a link is lent like others, and a path that leads through a file breaks nothing', async () => {
  const code = makeFolder({ 'disk/rules/a.mk': '', 'closed/b.mk': '' })
  symlinkSync('disk/rules', join(code, 'rules'))
  const orders = makeEmptyRepo(join(code, 'orders'))
  orders.commit('Files', { Makefile: 'include ../rules/a.mk ../closed/b.mk Makefile/x ../orders/Makefile/y\n' })
  const worktree = makeWorktree(orders)
  for (let time = 0; time < 2; time += 1) {
    const lent = await lendNeighbours(orders.path, worktree.path)
    expect(lent.map((path) => basename(path))).toEqual(['closed', 'rules'])
  }
  expect([worktree.read('../rules/a.mk'), await strayFolders(orders.path)]).toEqual(['', []])
})

test('a neighbour to which only a tracked link leads is lent', async () => {
  const code = makeFolder()
  makeEmptyRepo(join(code, 'common')).commit('Files', { 'trim.lua': 'trim' })
  const site = makeEmptyRepo(join(code, 'site'))
  site.write({ 'lib/site.lua': 'require("lib.trim")' })
  symlinkSync('../../common/trim.lua', join(site.path, 'lib/trim.lua'))
  site.commit('Files')
  const worktree = makeWorktree(site)
  expect(await lendNeighbours(site.path, worktree.path)).toEqual([join(worktree.path, '../common')])
  expect(worktree.read('lib/trim.lua')).toBe('trim')
})

test('whatever a tracked text names beside the repository is lent, with what it is built with itself', async () => {
  const code = makeFolder({
    'tsconfig.base.json': '{}',
    'pom.xml': '<project/>',
    'library.bib': '',
    'rules/lint.mk': 'include more.mk\n',
    'rules/more.mk': '',
    'rules/.env': 'TOKEN=1\n',
    'utils/notes.txt': '',
    '.aws/credentials': 'TOKEN=1\n',
  })
  const common = makeEmptyRepo(join(code, 'common'))
  common.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', makeEmptyRepoWith('icon.svg'), 'icons')
  common.commit('Files', { 'rules.mk': 'include ../tools/all.mk\n', '.gitignore': 'build\n.env\n' })
  common.write({ 'build/libcommon.a': 'built', 'build/other.o': 'built', '.env': 'TOKEN=1\n', 'new.c': '' })
  makeEmptyRepo(join(code, 'tools')).commit('Files', { 'all.mk': '' })
  makeEmptyRepo(join(code, 'website')).commit('Files', { 'index.html': '' })
  const orders = makeEmptyRepo(join(code, 'orders'))
  orders.commit('Files', {
    Makefile: 'include ../common/rules.mk\nLIBS = ../common/build/libcommon.a\ninclude ../rules/lint.mk\n',
    'orders.vcxproj': '<Import Project="..\\..\\pom.xml"/><Import Project="..\\pom.xml"/>',
    'tsconfig.json': '{"extends": "../tsconfig.base.json", "env": "../common/.env", "key": "../.aws/credentials"}',
    'src/a/index.ts': 'import "../../utils"\n',
    'src/utils.ts': '',
    'manual.tex': '\\bibliography{../library}\n',
    'README.md': 'See ../website/index.html\n',
  })
  const worktree = makeWorktree(orders)
  const lent = await lendNeighbours(orders.path, worktree.path)
  expect(lent.map((path) => basename(path))).toEqual([
    'common',
    'library.bib',
    'pom.xml',
    'rules',
    'tools',
    'tsconfig.base.json',
  ])
  const copy = join(worktree.path, '../common')
  const files = ['.git', '.gitignore', '.gitmodules', 'build', 'icons', 'new.c', 'rules.mk']
  expect(readdirSync(copy).sort()).toEqual(files)
  expect([readdirSync(join(copy, 'build')), readdirSync(join(copy, 'icons'))]).toEqual([
    ['libcommon.a'],
    ['.git', 'icon.svg'],
  ])
  expect(readdirSync(join(copy, '../rules')).sort()).toEqual(['.git', 'lint.mk', 'more.mk'])

  writeFileSync(join(code, 'pom.xml'), '<project>new</project>')
  await lendNeighbours(orders.path, worktree.path)
  expect(worktree.read('../pom.xml')).toBe('<project>new</project>')
  expect(await strayFolders(orders.path)).toEqual([])
  orders.git('worktree', 'remove', '--force', worktree.path)
  await returnNeighbours(orders.path)
  expect(readdirSync(join(orders.path, '.kivo/worktrees'))).toEqual([])
})

test('a folder of repositories is lent as what they are, whatever was installed in them', async () => {
  const code = makeFolder({ '2026/zip/main.c': '' })
  const names = ['Jörg Müller', 'anna', 'nothing yet']
  const [jorg] = names.map((name) => makeEmptyRepo(join(code, '2026', name)))
  for (const name of names.slice(0, 2)) {
    openRepo(join(code, '2026', name)).commit(`Of ${name}`, { 'main.c': '', '.gitignore': 'venv\nmain\n' })
  }
  const installed = Array.from({ length: 10_001 }, (_, at) => [`venv/${at}`, ''])
  jorg?.write(Object.fromEntries(installed) as Record<string, string>)
  const grading = makeEmptyRepo(join(code, 'grading'))
  grading.commit('Files', { 'grade.py': "glob('../2026/*/')\n" })
  const { path } = makeWorktree(grading)
  const [copy = ''] = await lendNeighbours(grading.path, path)
  expect(readdirSync(copy).sort()).toEqual(['.git', 'Jörg Müller', 'anna', 'nothing yet', 'zip'])
  const lent = openRepo(join(copy, 'Jörg Müller'))
  expect([readdirSync(lent.path).sort(), lent.git('log', '--format=%s')]).toEqual([
    ['.git', '.gitignore', 'main.c'],
    'Of Jörg Müller',
  ])
  lent.write({ main: 'built there' })
  openRepo(join(code, '2026/Jörg Müller')).commit('More')
  await lendNeighbours(grading.path, path)
  expect([lent.read('main'), lent.git('log', '-1', '--format=%s')]).toEqual(['built there', 'More'])
  rmSync(join(code, '2026/anna'), { recursive: true })
  await lendNeighbours(grading.path, path)
  expect(readdirSync(copy).sort()).toEqual(['.git', 'Jörg Müller', 'nothing yet', 'zip'])
  expect(await strayFolders(grading.path)).toEqual([])
})

function makeEmptyRepoWith(file: string): string {
  const repo = makeEmptyRepo()
  repo.commit('Files', { [file]: '' })
  return repo.path
}
