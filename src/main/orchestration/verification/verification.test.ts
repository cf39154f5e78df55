/*
 * Runs real shell commands in temporary git worktrees and compares the results that
 * runVerifyCommands gives for them. The first group covers one run of checks: how an end becomes a
 * status and a summary, which environment a check sees, and what happens on a stop, a time limit
 * or a missing sandbox. The second group lends the installed packages of a main checkout to a
 * worktree, lets checks change them, and then compares the main checkout with its state before.
 * Files outside the worktree serve as signals from a running command to the test, so that a test
 * acts only once the command has got that far.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import { chmodSync, existsSync, lstatSync, readFileSync, readdirSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, it, vi } from 'vitest'
import { PATIENCE } from '../../../../tests/support/patience.ts'
import { makeFolder, makeRepo, makeWorktree, type Files, type TestRepo } from '../../../../tests/support/repos.ts'
import { runPastLimit } from '../../../../tests/support/timeLimit.ts'
import { privateTempRoot } from '../../base/privateTemp.ts'
import { runVerifyCommands } from './verification.ts'
import { borrowDependencies } from '../../git/worktrees/lent/dependencies.ts'
import type { VerifyCommandSpec } from './verificationCommands.ts'

// Without a sandbox, a check is started by userShell() with -c. A fixed shell keeps the commands
// below from depending on the login shell of whoever runs the tests.
process.env['SHELL'] = '/bin/sh'

function worktreeOf(files: Files): TestRepo {
  return makeWorktree(makeRepo(files))
}

function specs(...commands: readonly string[]): readonly VerifyCommandSpec[] {
  return commands.map((command) => ({ command }))
}

/**
 * Empty when git sees no change. Ignored files are not listed, so lent packages stay out of it
 * only as long as .gitignore covers them.
 */
const statusOf = (repo: TestRepo): string => repo.git('status', '--porcelain', '--untracked-files=all')

describe('runVerifyCommands', () => {
  it('gives the outcome of each check', async () => {
    const { path: cwd } = worktreeOf({ 'a.txt': 'a\n' })
    const seen: string[] = []
    // Results are compared by position, so a new command needs its row at the same place below.
    // The command with head also proves that CI is set: otherwise its && would print no x at all.
    // The last two exit with 0 and must still fail, one because no test has run, the other for the
    // error it prints. The one with a reason is never started.
    const commands: readonly VerifyCommandSpec[] = [
      { command: 'echo fine', source: 'plan' },
      { command: 'echo one; echo "2 tests FAILED" >&2; echo three; exit 1', source: 'settings' },
      { command: 'exit 3' },
      { command: 'kill -9 $$' },
      { command: 'no-such-tool-here' },
      { command: 'echo "== ERRORS =="; echo "ImportError: No module shop"; exit 2' },
      { command: 'never run', reason: 'dependencies not installed' },
      { command: 'test "$CI" = 1 && head -c 3000000 /dev/zero | tr "\\0" x; echo; exit 1' },
      { command: 'node --test' },
      { command: 'echo "SCRIPT ERROR: GDScript::reload: Parse Error: Unexpected token"' },
    ]
    // Without withoutTask there is nothing to compare a failure with, so no check runs a second
    // time and each first outcome stands.
    const results = await runVerifyCommands({ cwd, commands, onProgress: (command) => seen.push(command) })

    // A skipped command is announced too, because onProgress is called before the reason is looked
    // at.
    expect(seen).toEqual(commands.map(({ command }) => command))
    // Summaries are cut to 20 characters, which is why some expected texts end within a word. A
    // shell killed by a signal has no exit code, hence null; 127 is the shell's code for a command
    // it can't find.
    expect(results.map(({ status, exitCode, summary }) => [status, exitCode, summary.slice(0, 20)])).toEqual([
      ['passed', 0, 'Passed'],
      ['failed', 1, '2 tests FAILED'],
      ['failed', 3, 'Exited 3'],
      ['failed', null, 'Exited null (SIGKILL'],
      ['skipped', 127, 'not found'],
      ['failed', 2, 'ImportError: No modu'],
      ['skipped', null, 'dependencies not ins'],
      ['failed', 1, 'x'.repeat(20)],
      ['failed', 0, 'Error: no test has r'],
      ['failed', 0, 'SCRIPT ERROR: GDScri'],
    ])
    expect(results.map(({ source }) => source).slice(0, 3)).toEqual(['plan', 'settings', undefined])
    expect(results[0]!.output).toBe('')
    expect(results[1]!.output).toContain('three')
    // The excerpts share 8000 characters: ten commands get min(3000, 8000 / 10) = 800 each. With
    // two commands the share would be 4000, and the limit of 3000 would apply.
    expect(results[7]!.output).toHaveLength(Math.floor(8000 / 10))
  })

  it('tries out the task’s own libraries, also where the user’s environment names theirs', async () => {
    const repo = makeRepo({ 'My/Util.pm': 'package My::Util; 1;\n', 'lib/util.lua': '' })
    const { path: cwd, write } = makeWorktree(repo)
    // Only the worktree's module has own(), so the first check fails if Perl loads the one from
    // the main checkout, which PERL5LIB names.
    write({ 'My/Util.pm': 'package My::Util; sub own { 1 } 1;\n' })
    vi.stubEnv('PERL5LIB', `/other:${repo.path}`)
    vi.stubEnv('LUA_PATH', `${repo.path}/lib/?.lua;;`)
    const commands = specs('perl -MMy::Util -e "My::Util::own()"', `test "$LUA_PATH" = "$PWD/lib/?.lua;;"`)
    const results = await runVerifyCommands({ cwd, commands })
    expect(results.map(({ status }) => status)).toEqual(['passed', 'passed'])
  })

  it('ends what checks leave running, and never waits for what escapes', async () => {
    const { path: cwd } = worktreeOf({ 'a.txt': 'a\n' })
    const notes = makeFolder()
    const [pidFile, begun] = [join(notes, 'pid'), join(notes, 'begun')]
    const stop = new AbortController()
    // Not awaited here, since the stop has to come while the third command is running.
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
    // The expectation is attached before the abort, so the rejection never goes without a handler.
    const stopped = expect(run).rejects.toThrow('The task was stopped')
    // The third command creates this file, so by then the first two have ended, although each left
    // a sleep of 600 seconds behind.
    await vi.waitUntil(() => existsSync(begun), PATIENCE)
    stop.abort(new Error('The task was stopped'))
    await stopped
    // ps prints nothing for a process that is gone, and a state beginning with Z for one that has
    // ended but was not yet collected by its parent. Both count as ended.
    const { stdout } = spawnSync('ps', ['-o', 'state=', '-p', readFileSync(pidFile, 'utf8').trim()])
    expect(String(stdout).trim()).toMatch(/^(Z.*)?$/)
  })

  it('misses no Ruby that the system has', async () => {
    // Prints the same version whatever its arguments are, and comes first in PATH, so the result
    // doesn't depend on the Ruby of the machine.
    const programs = makeFolder({ ruby: '#!/bin/sh\nprintf 3.3.1\n' })
    chmodSync(join(programs, 'ruby'), 0o755)
    vi.stubEnv('PATH', `${programs}:${process.env['PATH']}`)
    const missing: unknown[] = []
    // Both sides are compared with a dot at the end: "3.3.1." starts with "3.3.1." and with
    // "3.3.", but not with "3.3.10.". The dot also keeps a wanted 3.3.1 from being met by an
    // installed 3.3.10.
    for (const version of ['3.3.1', '3.3', '3.3.10']) {
      const { path: cwd } = worktreeOf({ '.ruby-version': version })
      // The environment is prepared even for an empty list of commands, and that is where the
      // toolchain is reported.
      await runVerifyCommands({ cwd, commands: [], onToolchain: (ruby) => missing.push(ruby.missing?.version) })
    }
    vi.unstubAllEnvs()
    expect(missing).toEqual(['3.3.10'])
  })

  it('goes on after a check that takes too long', async () => {
    const { path: cwd } = worktreeOf({ 'a.txt': 'a\n' })
    const begun = join(makeFolder(), 'begun')
    // The echo comes before the touch, so once the file exists, the output expected below has been
    // written. The limit holds for each command, which leaves the second its full time.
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
    // An untracked file named started would show up here if the command had run.
    expect(statusOf(worktree)).toBe('')
    // The scratch folder is made before any command is looked at, so it has to be removed even
    // when all are skipped.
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
    // npm pack prints the name of the archive it writes. As a file: dependency, the archive can be
    // installed offline.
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
      'node_modules/addon/binding.gyp': '{}',
      'node_modules/addon/addon.node': 'compiled for the shell',
    })
    chmodSync(join(repo.path, 'node_modules/.bin/script'), 0o755)
    // Adds the lock file that npm install has written, so that a worktree has it for npm ci. The
    // packages themselves are ignored.
    repo.commit('Lock the dependencies')
    return repo
  }

  // Checksums for files, and a listing with times and link targets for folders and links. An
  // added, removed or changed entry therefore alters the text.
  const contentsOf = (repo: TestRepo): string =>
    execFileSync('find', ['node_modules', '-type', 'f', '-exec', 'cksum', '{}', '+', '-o', '-ls'], {
      cwd: repo.path,
      encoding: 'utf8',
    })

  it('serve the checks, which can’t harm the main checkout', async () => {
    const main = mainCheckout()
    const worktree = makeWorktree(main)
    // The main checkout's copy exports "main", so a check can tell which of the two it has loaded.
    worktree.commit('Change the package', { 'own/index.js': 'module.exports = "task"\n' })
    const before = contentsOf(main)
    const giveBack = await borrowDependencies(worktree.path, main.path, 60_000)
    expect(statusOf(worktree)).toBe('')

    const install = '--no-audit --no-fund --offline --silent'
    // Each check builds on what those before it have left. The uninstall changes package.json and
    // the lock file, git brings both back, and npm ci needs them to install the tool that the last
    // check runs. The node check expects "scoped" + "task", so the worktree's own workspace must
    // be found, not the main one.
    const results = await runVerifyCommands({
      cwd: worktree.path,
      commands: specs(
        'test "$(node_modules/.bin/tool)" = "the tool ran"',
        'test "$(node_modules/.bin/script)" = "the script ran"',
        'grep -q notes node_modules/.yarn-state.yml && echo new > node_modules/.yarn-state.yml',
        'echo compiled for Node > node_modules/addon/addon.node',
        "node -e \"process.exit(require('@acme/lib') + require('own') === 'scopedtask' ? 0 : 1)\"",
        `npm uninstall ${install} tool @acme/lib`,
        'git checkout -- package.json package-lock.json',
        `npm ci ${install}`,
        'node_modules/.bin/tool',
      ),
    })
    await giveBack!()

    // Comparing status and output together shows what a check has printed if one fails.
    expect(results.map(({ status, output }) => `${status} ${output}`)).toEqual(results.map(() => 'passed '))
    expect(contentsOf(main)).toBe(before)
    expect(statusOf(worktree)).toBe('')
  })

  it('stand in for a link to another checkout’s packages while checks run', async () => {
    // The pattern has no slash at its end, because "node_modules/" matches folders only and the
    // link would count as untracked.
    const main = makeRepo({ 'package.json': '{}', '.gitignore': 'node_modules\n' })
    main.write({ 'node_modules/lib/index.js': '' })
    const worktree = makeWorktree(main)
    symlinkSync('../../../node_modules', join(worktree.path, 'node_modules'))
    // Through the link, this rm would empty the main checkout's packages.
    const [result] = await runVerifyCommands({
      cwd: worktree.path,
      commands: specs('test -e node_modules/lib/index.js && rm -r node_modules/*'),
    })
    expect(result!.status).toBe('passed')
    expect(main.read('node_modules/lib/index.js')).toBe('')
    expect(lstatSync(join(worktree.path, 'node_modules')).isSymbolicLink()).toBe(true)
  })

  // In the first case the worktree has packages of its own. In the second its .gitignore is
  // emptied, so lent packages would appear as untracked files.
  it.each<readonly [string, Files]>([
    ['packages are installed', { 'node_modules/real/index.js': '' }],
    ['git would see them', { '.gitignore': '' }],
  ])('are not needed or not possible where %s', async (_, files) => {
    const main = makeRepo({ 'package.json': '{}', '.gitignore': 'node_modules/\n' })
    main.write({ 'node_modules/lib/index.js': '' })
    const worktree = makeWorktree(main)
    worktree.write(files)
    // Undefined means that nothing was lent, so there is nothing to give back.
    expect(await borrowDependencies(worktree.path, main.path, 60_000)).toBeUndefined()
    expect(existsSync(join(worktree.path, 'node_modules/lib'))).toBe(false)
  })
})
