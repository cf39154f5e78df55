import { execFileSync, spawnSync } from 'node:child_process'
import {
  chmodSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  readdirSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { describe, expect, it, vi } from 'vitest'
import { PATIENCE } from '../../../../tests/support/patience.ts'
import { makeFolder, makeRepo, makeWorktree, type Files, type TestRepo } from '../../../../tests/support/repos.ts'
import { runPastLimit } from '../../../../tests/support/timeLimit.ts'
import { resolveGitDir } from '../../git/run.ts'
import { privateTempRoot } from '../../base/privateTemp.ts'
import { runVerifyCommands } from './verification.ts'
import { borrowDependencies } from '../../toolServers/tests/dependencies.ts'
import type { VerifyCommandSpec } from './verificationCommands.ts'

process.env['SHELL'] = '/bin/sh'

function worktreeOf(files: Files): TestRepo {
  return makeWorktree(makeRepo(files))
}

function specs(...commands: readonly string[]): readonly VerifyCommandSpec[] {
  return commands.map((command) => ({ command }))
}

const statusOf = (repo: TestRepo): string => repo.git('status', '--porcelain', '--untracked-files=all')

describe('runVerifyCommands', () => {
  it('gives the outcome of each check', async () => {
    const { path: cwd } = worktreeOf({ 'a.txt': 'a\n' })
    const seen: string[] = []
    const commands: readonly VerifyCommandSpec[] = [
      { command: 'echo fine', source: 'plan' },
      { command: 'echo one; echo "2 tests FAILED" >&2; echo three; exit 1', source: 'settings' },
      { command: 'exit 3' },
      { command: 'kill -9 $$' },
      { command: 'no-such-tool-here' },
      { command: 'echo "== ERRORS =="; echo "ImportError: No module shop"; exit 2' },
      { command: 'never run', reason: 'dependencies not installed' },
      { command: 'test "$CI" = 1 && head -c 3000000 /dev/zero | tr "\\0" x; echo; exit 1' },
    ]
    const results = await runVerifyCommands({ cwd, commands, onProgress: (command) => seen.push(command) })

    expect(seen).toEqual(commands.map(({ command }) => command))
    expect(results.map(({ status, exitCode, summary }) => [status, exitCode, summary.slice(0, 20)])).toEqual([
      ['passed', 0, 'Passed'],
      ['failed', 1, '2 tests FAILED'],
      ['failed', 3, 'Exited 3'],
      ['failed', null, 'Exited null (SIGKILL'],
      ['skipped', 127, 'not found'],
      ['failed', 2, 'ImportError: No modu'],
      ['skipped', null, 'dependencies not ins'],
      ['failed', 1, 'x'.repeat(20)],
    ])
    expect(results.map(({ source }) => source).slice(0, 3)).toEqual(['plan', 'settings', undefined])
    expect(results[0]!.output).toBe('')
    expect(results[1]!.output).toContain('three')
    expect(results[7]!.output).toHaveLength(Math.floor(8000 / 8))
  })

  it('leaves the worktree as it was, whatever the checks write', async () => {
    const worktree = worktreeOf({ 'code.js': 'let a=1\n', 'gone.txt': 'x\n', '.gitignore': 'cache/\n' })
    worktree.write({ 'notes.txt': 'untracked before\n' })
    worktree.git('config', 'status.showUntrackedFiles', 'no')
    const [status, head] = [statusOf(worktree), worktree.git('rev-parse', 'HEAD')]
    const commands = specs(
      'echo "let a = 1" > code.js; rm gone.txt; echo rewritten > notes.txt',
      'mkdir -p out/deep cache; echo report > out/deep/report.xml; echo kept > cache/x; echo "out/" > .gitignore',
      'echo new > staged.txt; git add -A; git mv code.js "moved [1].js"',
      'i=0; while [ $i -lt 3000 ]; do : > "generated file with a long name that fills a command line $i.txt"; i=$((i+1)); done; git add -A',
    )
    const results = await runVerifyCommands({ cwd: worktree.path, commands })

    expect(results.map((result) => result.status)).toEqual(commands.map(() => 'passed'))
    expect(statusOf(worktree)).toBe(status)
    expect(worktree.git('rev-parse', 'HEAD')).toBe(head)
    expect(worktree.read('code.js')).toBe('let a=1\n')
    expect(worktree.read('notes.txt')).toBe('untracked before\n')
    expect(worktree.read('cache/x')).toBe('kept\n')
  })

  it.each([false, true])('takes back what a check commits and stashes (edits before: %s)', async (edited) => {
    const main = makeRepo({ 'a.txt': 'a\n' })
    const worktree = makeWorktree(main)
    for (const name of ['name', 'email']) main.git('config', `user.${name}`, 'dev')
    main.write({ 'a.txt': 'kept' })
    main.git('stash', 'push', '--quiet', '-m', 'The user’s')
    if (edited) worktree.write({ 'a.txt': 'edited\n', new: 'new\n' })
    const state = (): readonly string[] =>
      [
        ['status', '--porcelain'],
        ['log', '--all', '--format=%s %D'],
        ['stash', 'list'],
        ['branch', '--list'],
      ].map((args) => worktree.git(...args))
    const before = state()
    const commands = specs(
      'echo x > a.txt; echo x > b.txt; git add -A; git commit -qm check',
      'echo y > a.txt; git stash -q; echo y > a.txt; git stash push -q -m check',
      'git checkout -q --detach; git commit -q --allow-empty -m check',
    )
    const results = await runVerifyCommands({ cwd: worktree.path, commands })
    expect(results.map(({ status }) => status)).toEqual(commands.map(() => 'passed'))
    expect(state()).toEqual(before)
    expect(worktree.read('a.txt')).toBe(edited ? 'edited\n' : 'a\n')
  })

  it('removes the empty folders that a check has made, and no others', async () => {
    const worktree = worktreeOf({ 'src/a.txt': 'a\n', '.gitignore': 'cache/\n' })
    for (const folder of ['own/empty', 'src/own']) mkdirSync(join(worktree.path, folder), { recursive: true })
    const folders = (): readonly string[] =>
      execFileSync('find', ['.', '-type', 'd'], { cwd: worktree.path, encoding: 'utf8' }).split('\n').sort()
    const before = folders()
    const made = 'out/x src/gen/deep bare/er'
    await runVerifyCommands({ cwd: worktree.path, commands: specs(`mkdir -p ${made}; echo z | tee out/x/z src/gen/z`) })
    expect(folders()).toEqual(before)
    await runVerifyCommands({ cwd: worktree.path, commands: specs('mkdir -p lib/cache lib/x; touch lib/cache/kept') })
    expect(folders()).toEqual([...before, './lib', './lib/cache'].sort())
  })

  const latin1 = Buffer.from('caf\xe9\r\nna\xefve  \n', 'latin1')

  it('brings back an edit made in the same moment as the last commit', async () => {
    const worktree = worktreeOf({ 'version.txt': '1' })
    worktree.git('config', 'core.trustctime', 'false')
    const file = join(worktree.path, 'version.txt')
    utimesSync(file, 1e9, 1e9)
    worktree.git('update-index', '--refresh')
    worktree.write({ 'version.txt': '2' })
    for (const path of [file, join(resolveGitDir(worktree.path), 'index')]) utimesSync(path, 1e9, 1e9)
    await runVerifyCommands({ cwd: worktree.path, commands: specs('echo formatted > version.txt') })
    expect(worktree.read('version.txt')).toBe('2')
  })

  it('brings back edits byte by byte, whatever the user has set for patches', async () => {
    const worktree = worktreeOf({ 'staged.txt': 'one\ntwo\nthree\nfour\n', 'both.txt': 'one\n', 'old.txt': 'old\n' })
    const settings = { 'diff.noprefix': 'true', 'color.ui': 'always', 'diff.context': '0', 'apply.whitespace': 'fix' }
    for (const [name, value] of Object.entries(settings)) worktree.git('config', name, value)
    writeFileSync(join(worktree.path, 'staged.txt'), latin1)
    worktree.write({ 'both.txt': 'index\n', 'new.txt': 'new\n', 'old.txt': null, '.gitignore': 'secret.txt\n' })
    worktree.git('add', '-A')
    worktree.write({ 'both.txt': 'worktree\n', 'secret.txt': 'ignored by an edit only\n' })
    const status = statusOf(worktree)
    await runVerifyCommands({
      cwd: worktree.path,
      commands: specs('for f in staged.txt both.txt new.txt old.txt; do echo formatted > $f; done; git add -A'),
    })

    expect(statusOf(worktree)).toBe(status)
    expect(readFileSync(join(worktree.path, 'staged.txt'))).toEqual(latin1)
    expect(worktree.git('show', ':both.txt')).toBe('index')
    expect(worktree.read('both.txt')).toBe('worktree\n')
    expect(worktree.read('new.txt')).toBe('new\n')
    expect(worktree.read('secret.txt')).toBe('ignored by an edit only\n')
    expect(readdirSync(resolveGitDir(worktree.path)).filter((name) => name.startsWith('kivo'))).toEqual([])
  })

  it.each([
    ['a new file that only the index knows of', 'echo mine > new.txt; git add -N new.txt'],
    ['a file taken out of the index', 'git rm -q --cached a.txt'],
    ['a folder in place of a file', 'rm a.txt; mkdir a.txt; echo mine > a.txt/x'],
  ])('brings back %s', async (_, edit) => {
    const worktree = worktreeOf({ 'a.txt': 'a\n', 'b.txt': 'b\n' })
    execFileSync('sh', ['-c', edit], { cwd: worktree.path })
    const [status, files] = [statusOf(worktree), execFileSync('grep', ['-r', '', 'a.txt'], { cwd: worktree.path })]
    await runVerifyCommands({ cwd: worktree.path, commands: specs('rm -r *; mkdir new.txt; touch new.txt/x') })
    expect(statusOf(worktree)).toBe(status)
    expect(execFileSync('grep', ['-r', '', 'a.txt'], { cwd: worktree.path })).toEqual(files)
  })

  it('goes by the worktree’s own git folder, whatever a check puts in its place', async () => {
    const worktree = worktreeOf({ 'a.txt': 'a\n' })
    const mark = join(makeFolder(), 'ran')
    const commands = specs(
      `rm .git; git init -q; git config core.fsmonitor "touch ${mark};:"; echo b > a.txt; git add a.txt; rm -f ${mark}`,
    )
    await runVerifyCommands({ cwd: worktree.path, commands })
    expect(existsSync(mark)).toBe(false)
    expect(statusOf(worktree)).toBe('')
  })

  it('keeps edits that it can’t bring back, and says where', async () => {
    const worktree = worktreeOf({ 'a.txt': 'a\n' })
    worktree.write({ 'new.txt': 'precious\n' })
    const commands = specs('rm new.txt; touch "$(git rev-parse --git-dir)/index.lock"')
    const run = runVerifyCommands({ cwd: worktree.path, commands })
    const message = await run.then(String, (error: Error) => error.message)
    rmSync(join(resolveGitDir(worktree.path), 'index.lock'))
    worktree.write({ 'new.txt': null })
    execFileSync('sh', ['-c', /run `(.+?)`/.exec(message)?.[1] ?? ''], { cwd: worktree.path })
    expect(worktree.read('new.txt')).toBe('precious\n')
  })

  it('ends what checks leave running, and never waits for what escapes', async () => {
    const { path: cwd } = worktreeOf({ 'a.txt': 'a\n' })
    const notes = makeFolder()
    const [pidFile, begun] = [join(notes, 'pid'), join(notes, 'begun')]
    const stop = new AbortController()
    const run = runVerifyCommands({
      cwd,
      // The last two hold the output: one in the check's group, one that has left it.
      commands: specs(
        `sleep 600 > /dev/null 2>&1 & echo $! > ${pidFile}`,
        'sleep 600 &',
        `setsid sleep 10 & touch ${begun}; sleep 600`,
      ),
      signal: stop.signal,
    })
    const stopped = expect(run).rejects.toThrow('The task was stopped')
    await vi.waitUntil(() => existsSync(begun), PATIENCE)
    stop.abort(new Error('The task was stopped'))
    await stopped
    const { stdout } = spawnSync('ps', ['-o', 'state=', '-p', readFileSync(pidFile, 'utf8').trim()])
    expect(String(stdout).trim()).toMatch(/^(Z.*)?$/)
  })

  it('misses no Ruby that the system has', async () => {
    const programs = makeFolder({ ruby: '#!/bin/sh\nprintf 3.3.1\n' })
    chmodSync(join(programs, 'ruby'), 0o755)
    vi.stubEnv('PATH', `${programs}:${process.env['PATH']}`)
    const missing: unknown[] = []
    for (const version of ['3.3.1', '3.3', '3.3.10']) {
      const { path: cwd } = worktreeOf({ '.ruby-version': version })
      await runVerifyCommands({ cwd, commands: [], onToolchain: (ruby) => missing.push(ruby.missing?.version) })
    }
    vi.unstubAllEnvs()
    expect(missing).toEqual(['3.3.10'])
  })

  it('goes on after a check that takes too long', async () => {
    const { path: cwd } = worktreeOf({ 'a.txt': 'a\n' })
    const begun = join(makeFolder(), 'begun')
    const commands = specs(`echo busy; touch ${begun}; sleep 600`, 'true')
    const results = await runPastLimit(
      () => existsSync(begun),
      (timeoutMs) => runVerifyCommands({ cwd, commands, timeoutMs }),
    )
    expect(results).toMatchObject([{ status: 'timeout', summary: 'Timed out', output: 'busy' }, { status: 'passed' }])
  })

  // A Mac always has one.
  it.skipIf(process.platform === 'darwin')('starts nothing for a guarded task without a sandbox', async () => {
    const worktree = worktreeOf({ 'a.txt': 'a\n' })
    const [result] = await runVerifyCommands({
      cwd: worktree.path,
      sandboxRoot: worktree.path,
      commands: specs('touch started'),
    })
    const summary = 'Project write sandbox is unavailable; command was not executed.'
    expect(result).toMatchObject({ status: 'skipped', summary })
    expect(statusOf(worktree)).toBe('')
    expect(readdirSync(privateTempRoot()).filter((name) => name.startsWith('kivo-verify'))).toEqual([])
  })
})

describe('lent packages', () => {
  /** A main checkout with an installed package, its program, a scoped package and one of its own workspace. */
  function mainCheckout(): TestRepo {
    const library = makeFolder({
      'tool/package.json': '{"name":"tool","version":"1.0.0","bin":"tool.js"}',
      'tool/tool.js': '#!/usr/bin/env node\nconsole.log("the tool ran")\n',
      'scoped/package.json': '{"name":"@acme/lib","version":"1.0.0"}',
      'scoped/index.js': 'module.exports = "scoped"\n',
    })
    const pack = (name: string): string =>
      `file:${join(library, execFileSync('npm', ['pack', '--silent', `./${name}`], { cwd: library, encoding: 'utf8' }).trim())}`
    const repo = makeRepo({
      '.gitignore': 'node_modules/\n',
      'package.json': JSON.stringify({
        name: 'app',
        workspaces: ['own'],
        dependencies: { tool: pack('tool'), '@acme/lib': pack('scoped'), own: '*' },
      }),
      'own/package.json': '{"name":"own","version":"1.0.0"}',
      'own/index.js': 'module.exports = "main"\n',
    })
    execFileSync('npm', ['install', '--no-audit', '--no-fund', '--offline'], { cwd: repo.path, stdio: 'pipe' })
    // Some package managers write scripts that look for their package beside themselves.
    const script = '#!/bin/sh\nexec node "$(dirname "$0")/../.store/tool.js"\n'
    repo.write({
      'node_modules/.bin/script': script,
      'node_modules/.store/tool.js': 'console.log("the script ran")',
      'node_modules/.yarn-state.yml': 'notes',
    })
    chmodSync(join(repo.path, 'node_modules/.bin/script'), 0o755)
    repo.commit('Lock the dependencies')
    return repo
  }

  const contentsOf = (repo: TestRepo): string =>
    execFileSync('find', ['node_modules', '-type', 'f', '-exec', 'cksum', '{}', '+', '-o', '-ls'], {
      cwd: repo.path,
      encoding: 'utf8',
    })

  it('serve the checks, which can’t harm the main checkout', async () => {
    const main = mainCheckout()
    const worktree = makeWorktree(main)
    worktree.commit('Change the package', { 'own/index.js': 'module.exports = "task"\n' })
    const before = contentsOf(main)
    const giveBack = await borrowDependencies(worktree.path, main.path, 60_000)
    expect(statusOf(worktree)).toBe('')

    const install = '--no-audit --no-fund --offline --silent'
    const results = await runVerifyCommands({
      cwd: worktree.path,
      commands: specs(
        'test "$(node_modules/.bin/tool)" = "the tool ran"',
        'test "$(node_modules/.bin/script)" = "the script ran"',
        'grep -q notes node_modules/.yarn-state.yml && echo new > node_modules/.yarn-state.yml',
        "node -e \"process.exit(require('@acme/lib') + require('own') === 'scopedtask' ? 0 : 1)\"",
        `npm uninstall ${install} tool @acme/lib`,
        'git checkout -- package.json package-lock.json',
        `npm ci ${install}`,
        'node_modules/.bin/tool',
      ),
    })
    await giveBack!()

    expect(results.map(({ status, output }) => `${status} ${output}`)).toEqual(results.map(() => 'passed '))
    expect(contentsOf(main)).toBe(before)
    expect(statusOf(worktree)).toBe('')
  })

  it('stand in for a link to another checkout’s packages while checks run', async () => {
    const main = makeRepo({ 'package.json': '{}', '.gitignore': 'node_modules\n' })
    main.write({ 'node_modules/lib/index.js': '' })
    const worktree = makeWorktree(main)
    symlinkSync('../../../node_modules', join(worktree.path, 'node_modules'))
    const [result] = await runVerifyCommands({
      cwd: worktree.path,
      commands: specs('test -e node_modules/lib/index.js && rm -r node_modules/*'),
    })
    expect(result!.status).toBe('passed')
    expect(main.read('node_modules/lib/index.js')).toBe('')
    expect(lstatSync(join(worktree.path, 'node_modules')).isSymbolicLink()).toBe(true)
  })

  it.each<readonly [string, Files]>([
    ['packages are installed', { 'node_modules/real/index.js': '' }],
    ['git would see them', { '.gitignore': '' }],
  ])('are not needed or not possible where %s', async (_, files) => {
    const main = makeRepo({ 'package.json': '{}', '.gitignore': 'node_modules/\n' })
    main.write({ 'node_modules/lib/index.js': '' })
    const worktree = makeWorktree(main)
    worktree.write(files)
    expect(await borrowDependencies(worktree.path, main.path, 60_000)).toBeUndefined()
    expect(existsSync(join(worktree.path, 'node_modules/lib'))).toBe(false)
  })
})
