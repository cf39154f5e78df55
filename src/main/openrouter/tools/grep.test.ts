/*
 * Holds the two ways of Grep against each other: the same queries go to the tool, where rg is
 * installed, and to the built search program, and both must find the same lines. The queries run
 * in one home folder that beforeAll fills. The last test makes a folder of its own, large enough
 * to exceed the limits of both Glob and the search program.
 */
import { spawnSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { buildProgram } from '../../../../tests/support/program.ts'
import { makeFolder, makeHome } from '../../../../tests/support/repos.ts'
import { findProgram } from '../../base/findProgram.ts'
import type { ToolOutcome } from '../toolOutcome.ts'
import { readScope } from './access.ts'
import { GLOB_TOOL } from './globTool.ts'
import { GREP_TOOL } from './grepTool.ts'
import type { SearchRequest } from './search.ts'

const home = makeHome()
const scope = readScope({ cwd: home })
/**
 * Built once, when the tests are loaded; searchAlone starts a new process of it for each query.
 */
const program = buildProgram('src/main/openrouter/tools/searchMain.ts')

beforeAll(() => {
  // Only a.txt and src/b.ts are meant to be found. The file below node_modules also begins with a
  // zero byte, and the one below .kivo stands for a task's copy of the project.
  const files = {
    'a.txt': 'One\ntwo: 2\none\n',
    'src/b.ts': 'none\n',
    'src/node_modules/c.ts': '\0one\n',
    '.kivo/worktrees/task/a.txt': 'one\n',
  }
  for (const [path, text] of Object.entries(files)) {
    // The ".." takes off the file name: src/b.ts leads to the folder src.
    mkdirSync(join(home, path, '..'), { recursive: true })
    writeFileSync(join(home, path), text)
  }
})

type Query = Partial<Pick<SearchRequest, 'pattern' | 'ignoreCase' | 'glob' | 'limit' | 'target' | 'scope'>>

/** As where rg is not installed. */
function searchAlone(query: Query): ToolOutcome {
  // The query comes last, so what it names replaces the defaults.
  const request = { scope, target: home, pattern: 'one', ignoreCase: false, limit: 100, ...query }
  const { stdout } = spawnSync(process.execPath, [program], { input: JSON.stringify(request), encoding: 'utf8' })
  return JSON.parse(stdout) as ToolOutcome
}

const workspace = { cwd: home, scope, allowImages: false, runMark: '' }

function searchWithRg({ ignoreCase, target, ...query }: Query): Promise<ToolOutcome> {
  // The tool has its own names for two of the fields; when the query leaves them out they are
  // undefined, and the tool's defaults apply.
  const args = { pattern: 'one', ignore_case: ignoreCase, path: target, ...query }
  return GREP_TOOL.run(workspace, args, new AbortController().signal)
}

/**
 * rg searches files in parallel and may print them in any order, so the lines are compared sorted.
 */
const sorted = ({ output }: ToolOutcome): readonly string[] => output.split('\n').toSorted()

test.each<[what: string, query: Query, found: readonly string[]]>([
  ['everywhere', {}, ['a.txt:3:one', 'src/b.ts:1:none']],
  ['in all folders of the project', { glob: '**' }, ['a.txt:3:one', 'src/b.ts:1:none']],
  ['in some files', { glob: '*.ts' }, ['src/b.ts:1:none']],
  ['in one file, in any case', { target: join(home, 'a.txt'), ignoreCase: true }, ['a.txt:1:One', 'a.txt:3:one']],
  ['the first', { target: join(home, 'a.txt'), pattern: '.', limit: 1 }, ['a.txt:1:One']],
  ['with a colon', { pattern: ': 2$' }, ['a.txt:2:two: 2']],
  ['nothing', { pattern: 'three' }, ['No matches found.']],
])('finds %s, with rg and without', async (_what, query, found) => {
  expect(sorted(searchAlone(query))).toEqual(found)
  // Where rg is missing, only the search program is tested, and the test still passes.
  if (findProgram('rg')) expect(sorted(await searchWithRg(query))).toEqual(found)
})

test('a search without rg keeps to what a guarded run may read, and tells of a wrong pattern', () => {
  // With src forbidden, the match in src/b.ts must vanish and the one in a.txt remain.
  const guard = {
    roots: [home],
    repos: [],
    forbiddenRoots: [join(home, 'src')],
    uncoveredPaths: [],
    allowGitCommit: false,
    looseSnapshot: true,
  }
  expect(searchAlone({ scope: { ...scope, guard } }).output).toBe('a.txt:3:one')
  expect(searchAlone({ pattern: '(' })).toEqual({
    output: expect.stringContaining('Invalid regex pattern: '),
    isError: true,
  })
})

test('a search that has not seen all files tells so, and one for a named folder begins there', async () => {
  const cwd = makeFolder({ 'src/a.py': '' })
  const assets = join(cwd, 'assets')
  mkdirSync(assets)
  for (let at = 0; at <= 20_000; at++) writeFileSync(join(assets, `${at}`), '')
  const glob = async (pattern: string): Promise<string> => {
    const { output } = await GLOB_TOOL.run({ ...workspace, cwd }, { pattern }, new AbortController().signal)
    return output
  }
  const limit = '… (result limit reached)'
  expect(await glob('**/*.py')).toBe(`No files matched.\n${limit}`)
  expect(await glob('src/**/*.py')).toBe('src/a.py')
  expect(searchAlone({ target: assets }).output).toBe(`No matches found.\n${limit}`)
})
