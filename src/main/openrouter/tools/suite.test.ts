/*
 * Drives the built-in tools through a real suite, on real files, links, pipes and processes, and
 * mostly compares the exact text that the model is told. Most tests begin with workspace(), which
 * lays out the files, builds a suite over them and hands back helpers that send calls the way a
 * run does. Access is tested from both sides: what an unguarded run may reach by default, and what
 * a guard refuses before a tool starts. The tests of commands leave a process running on purpose,
 * then check that it ends.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { farProgram, isAlive } from '../../../../tests/support/processes.ts'
import { makeFolder, makeHome } from '../../../../tests/support/repos.ts'
import { prepareGuard } from '../../agentGuard/prepare.ts'
import { clearLeftovers } from '../../startup/leftovers.ts'
import type { ToolOutcome } from '../toolOutcome.ts'
import { type BuiltinToolOptions, BuiltinToolSuite } from './suite.ts'

// Outside the temporary folders, for in those every run may read and write.
const home = makeHome()

/**
 * The options in more are spread last, so they win over the defaults here. A test that passes its
 * own cwd can prepare the folder first, as the guarded run does.
 */
function workspace(files: Readonly<Record<string, string>> = {}, more: Partial<BuiltinToolOptions> = {}) {
  const cwd = more.cwd ?? mkdtempSync(join(home, 'workspace-'))
  for (const [path, text] of Object.entries(files)) {
    // join folds the '..' away, so this makes the parent of the file: for 'b/deep/x.ts' it is
    // b/deep.
    mkdirSync(join(cwd, path, '..'), { recursive: true })
    writeFileSync(join(cwd, path), text)
  }
  const suite = new BuiltinToolSuite({ cwd, allowImages: true, ...more })
  const call = (name: string, args: unknown): Promise<ToolOutcome> =>
    suite.execute(name, args, new AbortController().signal)
  // Puts isError into the text, so that one comparison checks both: a refusal that came back as a
  // success would lack the 'Error: ' in front.
  const says = async (name: string, args: unknown): Promise<string> => {
    const { output, isError } = await call(name, args)
    return isError ? `Error: ${output}` : output
  }
  // Gives bytes and not a string, for the tests of edits compare files that are not valid UTF-8.
  return { cwd, suite, call, says, read: (path: string) => readFileSync(join(cwd, path)) }
}

test('a run gets the tools that fit what it may do', async () => {
  expect(workspace({}, { profile: 'title' }).suite.names).toEqual([])
  const reader = workspace({}, { readOnly: true })
  expect(reader.suite.names).toEqual(['Read', 'Glob', 'Grep'])
  expect(workspace().suite.names).toEqual(['Read', 'Glob', 'Grep', 'Write', 'Edit', 'Bash'])
  // The name is checked before the arguments, so the empty object is never looked at.
  expect(await reader.says('Write', {})).toBe('Error: Tool "Write" is not available in this mode.')
  // Read is available here, so the check of the arguments answers: an array is no JSON object.
  expect(await reader.says('Read', [])).toBe('Error: Invalid arguments for Read: expected a JSON object.')
})

test('reads texts by line, and pictures for those who can see', async () => {
  const { says, call, cwd } = workspace({ 'a.txt': 'one\ntwo\r\nthree\n', 'x.PNG': 'no picture' })
  expect(await says('Read', { file_path: 'a.txt' })).toBe('Showing lines 1-4 of 4\n1: one\n2: two\r\n3: three\n4: ')
  expect(await says('Read', { file_path: join(cwd, 'a.txt'), offset: 2, limit: 1 })).toBe(
    'Showing lines 2-2 of 4\n2: two\r',
  )
  // Reading past the end is an answer and no failure, so no 'Error: ' stands in front.
  expect(await says('Read', { file_path: 'a.txt', offset: 5 })).toBe('(file has 4 lines; offset 5 is past EOF)')
  // The content is plain text of 10 bytes, so image/png can come only from the ending, which
  // counts in capitals too.
  const image = Buffer.from('no picture').toString('base64')
  expect(await call('Read', { file_path: 'x.PNG' })).toEqual({
    output: 'Read image x.PNG (image/png, 10 bytes).',
    isError: false,
    images: [`data:image/png;base64,${image}`],
  })
  expect(await workspace({ 'x.png': '1' }, { allowImages: false }).says('Read', { file_path: 'x.png' })).toBe(
    'Image file x.png (1 bytes). Selected model cannot read image inputs.',
  )
})

test('never waits for what is no file, and never reads what has no end', async () => {
  // One byte more than 2 MiB, which is 2097152.
  const { says, cwd } = workspace({ 'large.txt': 'x'.repeat(2_097_153) })
  // Opening a pipe for reading normally blocks until somebody opens it for writing. Nobody does
  // here, so a tool that simply opened it would hang.
  execFileSync('mkfifo', [join(cwd, 'pipe')])
  for (const [name, args] of [
    ['Read', {}],
    ['Write', { content: 'x' }],
    ['Edit', { old_string: 'a', new_string: 'b' }],
  ] as const) {
    expect(await says(name, { file_path: 'pipe', ...args })).toBe('Error: Not a regular file: pipe')
  }
  expect(await says('Grep', { pattern: 'a', path: 'pipe' })).toBe('Error: Not a regular file: pipe')
  expect(await says('Read', { file_path: 'large.txt' })).toMatch(/^Error: File is too large \(2097153 bytes\)/)
  // Lengthens the file to 6 GB. The refusal has to come from the size alone, before the content is
  // read into memory.
  truncateSync(join(cwd, 'large.txt'), 6e9)
  expect(await says('Edit', { file_path: 'large.txt', old_string: 'x', new_string: 'y' })).toMatch(
    /^Error: File is too large \(6000000000 bytes\)/,
  )
  expect(await says('Read', { file_path: '.' })).toBe('Error: Path is a directory: .')
  expect(await says('Read', { file_path: 'gone' })).toBe('Error: File not found: gone')
  // The device is handed over as readable, so it is its kind that refuses it and not the access
  // rules. Its reported size would be no help, as reading it never ends.
  const everything = workspace({}, { readablePaths: ['/dev/zero'] })
  expect(await everything.says('Read', { file_path: '/dev/zero' })).toBe('Error: Not a regular file: /dev/zero')
})

test('writes whole files', async () => {
  const { says, read } = workspace({ 'a.txt': 'a much longer text' })
  // The new text is shorter than the old one, so a write that did not cut the file would leave a
  // tail. The count is in bytes: ä takes two in UTF-8.
  expect(await says('Write', { file_path: 'a.txt', content: 'ä' })).toBe('Wrote 2 bytes to a.txt')
  expect(await says('Write', { file_path: 'new/folder/b.txt', content: '' })).toBe('Wrote 0 bytes to new/folder/b.txt')
  expect([read('a.txt').toString(), read('new/folder/b.txt').length]).toEqual(['ä', 0])
})

test('an edit changes the asked bytes and no others', async () => {
  const { says, read, cwd } = workspace()
  // In Latin-1 ü, ß and ö are single bytes that are not valid UTF-8. A tool that decoded the file
  // and encoded it again would destroy them, even far from the edit.
  const latin = Buffer.from('Grüße = 1\r\nb = 1; // Größe\n', 'latin1')
  writeFileSync(join(cwd, 'a.c'), latin)
  const edit = (old_string: string, new_string: string, more: object = {}): Promise<string> =>
    says('Edit', { file_path: 'a.c', old_string, new_string, ...more })
  // In a replacement string of JavaScript $& stands for the matched text. Here it must arrive as
  // it is written.
  expect(await edit('b = 1', 'b = "$&ü"')).toBe('Edited a.c (1 replacement).')
  // The first line takes 11 bytes with its \r\n, and 'b = 1' the next 5, so the rest begins at 16.
  // The new ü goes in as UTF-8, beside the Latin-1 around it.
  const edited = Buffer.concat([latin.subarray(0, 11), Buffer.from('b = "$&ü"'), latin.subarray(16)])
  expect(read('a.c')).toEqual(edited)
  expect(await edit('=', '==')).toBe(
    'Error: Edit failed: old_string matched 2 times. Provide more context or set replace_all: true.',
  )
  expect(await edit('=', '==', { replace_all: true })).toBe('Edited a.c (2 replacements).')
  expect(await edit('c', 'd')).toBe('Error: Edit failed: old_string not found in file.')
  expect(read('a.c').toString('latin1')).toContain('Größe\n')
})

test('outside the workspace only scratch files and what was handed over are open', async () => {
  const other = mkdtempSync(join(home, 'other-'))
  for (const name of ['packet', 'secret', 'anchor']) writeFileSync(join(other, name), name)
  // A reference file opens itself and not its folder: packet can be read, while secret right
  // beside it can't.
  const { says, cwd } = workspace({}, { referenceFiles: [join(other, 'packet')] })
  // The link lies in the workspace, but its target does not, and the target decides. The refusal
  // still names the path as the model gave it.
  symlinkSync(join(other, 'secret'), join(cwd, 'link'))
  const read = (path: string): Promise<string> => says('Read', { file_path: path })
  expect(await read(join(other, 'packet'))).toContain('1: packet')
  expect(await read(join(other, 'secret'))).toBe(`Error: Access denied: cannot read ${join(other, 'secret')}`)
  expect(await read('link')).toBe('Error: Access denied: cannot read link')
  expect(await says('Write', { file_path: '../x', content: '' })).toBe(
    'Error: Write denied: ../x is outside workspace root.',
  )
  // Unlike a reference file, a readable path that names a file opens its neighbours too: anchor is
  // handed over, and secret can be read. Writing stays closed.
  const neighbour = workspace({}, { readablePaths: [join(other, 'anchor')] })
  expect(await neighbour.says('Read', { file_path: join(other, 'secret') })).toContain('1: secret')
  expect(await neighbour.says('Write', { file_path: join(other, 'secret'), content: '' })).toMatch(
    /^Error: Write denied/,
  )

  const scratch = join(makeFolder(), 'new/scratch.txt')
  expect(await says('Write', { file_path: scratch, content: 'x' })).toMatch(/^Wrote 1 bytes/)
  // A folder with this prefix is closed to reading and writing, although it lies in the temporary
  // folder where scratch files are welcome.
  const own = mkdtempSync(join(tmpdir(), 'kivo-'))
  expect(await says('Write', { file_path: join(own, 'x'), content: '' })).toMatch(/^Error: Write denied/)
  expect(await read(own)).toMatch(/^Error: Access denied/)
  rmSync(own, { recursive: true })
})

test('finds files by name or path', async () => {
  const { says, cwd } = workspace({
    'b/deep/x.ts': '',
    'a.ts': '',
    'B.ts': '',
    'a.js': '',
    'node_modules/m/y.ts': '',
    '.git/z.ts': '',
    '.kivo/worktrees/task/a.ts': '',
  })
  // A link back to the root. A search that followed it would find the same files again and again
  // at ever longer paths.
  symlinkSync(cwd, join(cwd, 'loop'))
  const glob = (pattern: string, path?: string): Promise<string> => says('Glob', { pattern, path })
  // A pattern without a slash fits names at any depth. The order ignores case, or B.ts would come
  // first, and the passed-over folders stay out.
  expect(await glob('*.ts')).toBe('a.ts\nb/deep/x.ts\nB.ts')
  expect(await glob('b/**/*.ts')).toBe('b/deep/x.ts')
  // With a folder given, results are told from that folder on: deep/x.ts, without the b.
  expect(await glob('**', 'b')).toBe('deep/x.ts')
  expect(await glob('**/*.ts')).toBe('a.ts\nb/deep/x.ts\nB.ts')
  // A passed-over folder is searched once the pattern names it.
  expect(await glob('node_modules/**')).toBe('node_modules/m/y.ts')
  expect(await glob('*.md')).toBe('No files matched.')
  expect(await glob('*', 'a.ts')).toBe('Error: Directory not found: a.ts')
})

test('a search for files ends, whatever its pattern', async () => {
  // One file more than the 500 that are listed. The answer also has 501 lines, the last being the
  // notice.
  const files = Object.fromEntries(Array.from({ length: 501 }, (_, at) => [`${at}.txt`, '']))
  const { says } = workspace({ ...files, ['a'.repeat(200)]: '' })
  const found = (await says('Glob', { pattern: '*.txt' })).split('\n')
  expect([found.length, found.at(-1)]).toEqual([501, '… (result limit reached)'])
  // Twelve stars against 200 times 'a' with no b at the end: a matcher that backtracks would try
  // an astronomical number of ways to split the name before it gave up.
  expect(await says('Glob', { pattern: `${'*a'.repeat(12)}b` })).toBe('No files matched.')
})

/**
 * The program goes to the background with its output sent away, and the loop holds the command
 * until the file pid is filled. So the command ends while the program lives on, and its id can be
 * read at once.
 */
const LEAVE_SERVER = `${farProgram('pid')} > /dev/null 2>&1 & until test -s pid; do :; done`

test('runs commands, and ends with the run whatever they have left', async () => {
  const { says, suite, read } = workspace()
  expect(await says('Bash', { command: 'exit 3' })).toBe('Error: Command exited with code 3.')
  // A timeout of 0 is raised to one second; it neither means no limit nor fails at once.
  expect(await says('Bash', { command: 'sleep 9', timeout: 0 })).toBe('Error: Command timed out after 1 seconds.')
  expect(await says('Bash', { command: 'true', run_in_background: true })).toMatch(/^Error: Background Bash/)
  expect(await says('Bash', { command: LEAVE_SERVER })).toBe('(no output)')
  const pid = Number(read('pid'))
  expect(isAlive(pid)).toBe(true)
  await suite.close()
  expect(isAlive(pid)).toBe(false)
})

test('the next start ends what a command had detached before the application was killed', async () => {
  vi.stubEnv('KIVO_USER_DATA', makeFolder())
  const { says, suite, read } = workspace()
  // Notes the mark of the run. As close is not called, just as after a kill, that note is what
  // lets clearLeftovers find the process.
  await suite.init()
  await says('Bash', {
    command: LEAVE_SERVER,
  })
  const pid = Number(read('pid'))
  expect(isAlive(pid)).toBe(true)
  await clearLeftovers()
  expect(isAlive(pid)).toBe(false)
  vi.unstubAllEnvs()
})

test('in a guarded run the guard judges each call, and no command runs outside the sandbox', async () => {
  const cwd = mkdtempSync(join(home, 'guarded-'))
  for (const folder of ['private', 'src']) {
    mkdirSync(join(cwd, folder))
    writeFileSync(join(cwd, folder, 'a.txt'), folder)
  }
  const guard = prepareGuard({
    provider: 'openrouter',
    cliVersion: 'api-1',
    profile: 'worker',
    script: join(makeFolder({ 'hook.js': '// the hook' }), 'hook.js'),
    context: {
      roots: [cwd],
      repos: [],
      forbiddenRoots: [],
      uncoveredPaths: [join(cwd, 'private')],
      allowGitCommit: false,
      looseSnapshot: true,
    },
  })
  // No call to init follows before the tools are used, so the suite has no proxy for its commands.
  const { suite, says } = workspace({}, { cwd, guard })
  const HINT = '. Use kivo_agent.request_approval.'
  expect(await says('Read', { file_path: 'private/a.txt' })).toBe(
    `Error: Guard denied: Private or uncovered path${HINT}`,
  )
  expect(await says('Read', { file_path: guard.contextFile })).toMatch(/^Error: Guard denied: Private/)
  // The guard is asked before the tool runs, so a missing path gets the guard's words and not
  // those of Write.
  expect(await says('Write', {})).toBe(`Error: Guard denied: Missing write target${HINT}`)
  expect(await says('Write', { file_path: '../x', content: '' })).toMatch(/^Error: Guard denied: Write outside/)
  expect(await says('Edit', { file_path: 'src/a.txt', old_string: 'src', new_string: 'x' })).toMatch(/^Edited/)
  // private/a.txt would fit too. It is left out without a word, as a search is not refused for
  // what it passes by.
  expect(await says('Glob', { pattern: '*.txt' })).toBe('src/a.txt')
  expect(await says('Bash', { command: 'git push --force' })).toMatch(/^Error: Guard denied/)
  // The guard has nothing against ls, so this refusal comes from Bash itself: without a proxy port
  // a guarded command does not start.
  expect(await says('Bash', { command: 'ls' })).toBe('Error: Sandbox proxy is not running; command was not executed.')
  if (process.platform !== 'darwin') await expect(suite.init()).rejects.toThrow('requires macOS sandbox-exec')
  guard.cleanup()
  // The cleanup has removed what the guard had on disk, so the constructor can't load it and
  // throws, rather than building a suite without a guard.
  expect(() => workspace({}, { cwd, guard })).toThrow('ENOENT')
})
