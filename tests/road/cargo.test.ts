/*
 * Runs tasks on a small Cargo workspace with real builds and checks what the worker is told about
 * failing tests. `makeShop` commits the workspace; `toldAfter` lets a scripted worker change it
 * and then undo the change, and returns the prompts that came after the first. The tests run only
 * where `cargo` can be started.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, describe, expect, test } from 'vitest'
import { startCore } from '../support/core.ts'
import { type Files, makeEmptyRepo, makeFolder, type TestRepo } from '../support/repos.ts'

// In the home of the tests rustup finds no compiler.
process.env['RUSTUP_HOME'] ??= join(homedir(), '.rustup')
process.env['CARGO_PROFILE_DEV_DEBUG'] = '0'
// Either variable would carry the surrounding shell's choice of Cargo folders into the tests.
for (const name of ['CARGO_HOME', 'CARGO_TARGET_DIR']) delete process.env[name]
/**
 * `spawnSync` does not throw for a program that is missing; the status is then null and the tests
 * are skipped.
 */
const hasCargo = spawnSync('cargo', ['--version']).status === 0

const core = startCore()
afterEach(() => expect(core.leftovers()).toEqual([]))
afterAll(core.close)

const crate = (name: string): string => `[package]\nname = "${name}"\nversion = "0.1.0"\nedition = "2021"\n`

const SHOP = {
  '.gitignore': 'target\n',
  'Cargo.toml': `${crate('shop')}[workspace]\nmembers = ["rates"]\nexclude = ["tools"]\n`,
  'src/main.rs': 'fn main() {\n    println!("{}", 7);\n}\n',
  'rates/Cargo.toml': crate('rates'),
  'rates/src/lib.rs': 'pub fn rate() -> i32 {\n    7\n}\n',
  'rates/tests/rate.rs': '#[test]\nfn rate_is_seven() {\n    assert_eq!(rates::rate(), 7);\n}\n',
}
const BREAK = 'echo "pub fn rate() -> i32 { 8 }" > rates/src/lib.rs'
const OLD_FAILURE = { 'rates/tests/first.rs': '#[test]\nfn fails_on_main() {\n    panic!("old");\n}\n' }

function makeShop(files: Files = {}, folder?: string): TestRepo {
  const repo = makeEmptyRepo(folder)
  repo.commit('Shop', { ...SHOP, ...files })
  return repo
}

/** What a worker is told after its first turn, which has run `change`. In the second one it takes that back. */
async function toldAfter(repo: TestRepo, change: string, checks?: string): Promise<readonly string[]> {
  // Restores what main has but leaves `notes.txt`, which main lacks, so the task still has a
  // change to be reviewed.
  const undo = 'git checkout --quiet main -- .'
  // `times: 1` uses each rule up, so the first turn runs the change and the second the undo.
  const worker = (run: string): object => ({ when: { role: 'worker' }, times: 1, do: [{ run }] })
  core.agents.play({ rules: [worker(`${change}; echo x > notes.txt`), worker(undo)] })
  await core.run(repo.path, 'Change', checks === undefined ? {} : { verifyCommands: { '.': checks } })
  const runs = core.played(repo.path)
  expect(runs.filter(({ role }) => role === 'reviewer')).toHaveLength(1)
  // The first prompt is the task itself; an empty result means that the worker was not called
  // back.
  return runs.flatMap(({ role, prompt }) => (role === 'worker' ? [prompt] : [])).slice(1)
}

describe.runIf(hasCargo)('with Cargo', () => {
  test.each([
    ['a harmless change', OLD_FAILURE, "echo '// Rates' >> rates/src/lib.rs", undefined],
    ['a broken test', OLD_FAILURE, BREAK, 'rate_is_seven'],
    ['a syntax error', {}, 'echo "pub fn rate( {" > rates/src/lib.rs', 'rates/src/lib.rs:1'],
  ])('%s in any package of a workspace is known as such, whatever fails on main', async (_, old, change, told) => {
    const prompts = await toldAfter(makeShop(old), change)
    expect(prompts).toEqual(told === undefined ? [] : [expect.stringContaining(told)])
  })

  test('a worker hears when a line of the user’s has not run all tests', async () => {
    // `cargo test` stops after the first test binary that fails, so the old failure can keep
    // `rate_is_seven` from running.
    const told = await toldAfter(makeShop(OLD_FAILURE), BREAK, 'cargo test --workspace')
    expect(told).toEqual([
      expect.stringMatching(/fails without this task, too .*other tests may not have run.* Run the other/),
    ])
  })

  test('a task is built with the project’s settings, and apart from what the user builds meanwhile', async () => {
    const code = makeFolder({ '.cargo/config.toml': '[build]\ntarget-dir = "built"\n' })
    const repo = makeShop(
      {
        '.gitignore': '',
        '.cargo/config.toml': '[alias]\ntry = ["test", "--workspace"]\n',
        'tools/Cargo.toml': crate('tools'),
        'tools/src/lib.rs': '',
      },
      join(code, 'shop'),
    )
    const user = `cd '${repo.path}' && env -u CARGO_TARGET_DIR -u __CARGO_TEST_ROOT cargo`
    // The worker cleans and builds in its worktree, then runs the user's tests in the main
    // checkout. If both shared a build folder, the user's `run` below could print 8 rather than 7.
    const change = `${BREAK}; echo 'fn main() { println!("8") }' > src/main.rs; cargo clean; cargo build; (${user} try)`
    const told = await toldAfter(repo, change, 'cargo try && cd tools && cargo try')
    expect(told).toEqual([expect.stringContaining('rate_is_seven')])
    expect(execFileSync('sh', ['-c', `${user} run`], { encoding: 'utf8' })).toBe('7\n')
    const branch = repo.git('branch', '--list', 'kivo/*', '--format=%(refname)')
    // With `.gitignore` empty, a `target` folder built in the worktree could have been committed
    // with the task.
    expect(repo.git('ls-tree', '--name-only', branch).split('\n')).not.toContain('target')
  })
})
