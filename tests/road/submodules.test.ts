/*
 * Lands tasks that move a submodule to another commit or turn it into plain files, and checks what
 * the user's own checkout of it looks like afterwards. withSubmodule builds the repositories,
 * moveInTask plays a worker that runs Git commands in its worktree, and tasks.apply brings the
 * result to main. Where the user's submodule is in the way, the test reads the advice in the
 * refusal.
 */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, expect, test } from 'vitest'
import { tasks } from '../../src/main/services/tasks.ts'
import type { ApplyResult } from '../../src/shared/types.ts'
import { startCore } from '../support/core.ts'
import { makeRepo, openRepo, type TestRepo } from '../support/repos.ts'

const core = startCore()
afterEach(() => expect(core.leftovers()).toEqual([]))
afterAll(core.close)

/**
 * The submodules come from folders on disk, which Git does not let submodule commands clone from
 * by default. Set with `-c`, the permission holds for the one command and stays out of the config.
 */
const LOCAL = ['-c', 'protocol.file.allow=always', 'submodule', '--quiet']

/** A repository with a submodule "lib", and the repository that this comes from. */
function withSubmodule(): { readonly repo: TestRepo; readonly lib: TestRepo; readonly checkout: TestRepo } {
  const lib = makeRepo({ f: '1' })
  const repo = makeRepo({ a: '1' })
  repo.git(...LOCAL, 'add', lib.path, 'lib')
  repo.commit('Submodule')
  const checkout = openRepo(join(repo.path, 'lib'))
  // `submodule add` leaves a branch checked out. Detached is how `git submodule update` leaves it.
  checkout.git('checkout', '--quiet', '--detach')
  return { repo, lib, checkout }
}

async function moveInTask(repo: TestRepo, commit: string): Promise<string> {
  const fill = `git -c protocol.file.allow=always submodule --quiet update --init lib`
  // The `&&` after `cd lib` matters: if the folder were missing, the checkout would otherwise run
  // in the worktree's own repository.
  const run = `${fill}; cd lib && git fetch --quiet && git checkout --quiet ${commit}`
  core.agents.play({ rules: [{ when: { role: 'worker' }, do: [{ run }] }] })
  return (await core.run(repo.path, 'Move')).id
}

async function move(repo: TestRepo, commit: string, stash = false): Promise<ApplyResult> {
  return tasks.apply(await moveInTask(repo, commit), { stash })
}

test('the user’s checkout follows a submodule that a task has moved', async () => {
  const { repo, lib, checkout } = withSubmodule()
  const next = lib.commit('Next', { f: '2' })
  expect(await move(repo, next)).toEqual({ ok: true, commit: expect.any(String) })
  expect([checkout.git('rev-parse', 'HEAD'), repo.git('status', '--porcelain')]).toEqual([next, ''])

  // What the user has there is theirs.
  checkout.write({ f: 'mine' })
  const last = lib.commit('Last', { f: '3' })
  expect(await move(repo, last, true)).toMatchObject({
    ok: true,
    note: expect.stringContaining('git submodule update'),
  })
  // The task has landed, but the submodule stays at `next` with the user's edit. The note tells
  // them how to catch up.
  expect([checkout.git('rev-parse', 'HEAD'), checkout.read('f')]).toEqual([next, 'mine'])
})

test('a submodule that the user has left empty stays so when a task fills its own', async () => {
  const { repo, lib } = withSubmodule()
  repo.git('submodule', '--quiet', 'deinit', 'lib')
  expect(await move(repo, lib.commit('Next'))).toMatchObject({ ok: true })
  // Run without `--init`, this fills only submodules that are registered in the config. Had
  // landing registered `lib` again, the folder would not be empty now.
  repo.git(...LOCAL, 'update')
  expect(readdirSync(join(repo.path, 'lib'))).toEqual([])
})

test('who has another commit of a submodule checked out is told how to go on', async () => {
  const { repo, lib, checkout } = withSubmodule()
  // Read from left to right: `first` is taken before the two commits are made, so the line is
  // first, next, other.
  const [first, next, other] = [lib.git('rev-parse', 'HEAD'), lib.commit('Next'), lib.commit('Other')]
  // A commit beside `next`, made without touching lib's checkout. The branch is there so that a
  // fetch brings it along.
  const side = lib.git('commit-tree', '-p', first, '-m', 'Side', 'HEAD^{tree}')
  lib.git('branch', 'side', side)
  checkout.git('fetch', '--quiet')
  checkout.git('checkout', '--quiet', next)
  // Main now records `next`. `side` is not part of its history, so the user may want to commit it;
  // `first` lies behind it, so only an update is advised.
  repo.commit('Further')
  const task = await moveInTask(repo, other)
  const apply = async (checkedOut: string): Promise<unknown> => {
    checkout.git('checkout', '--quiet', checkedOut)
    return tasks.apply(task, { stash: true })
  }
  const advice = (text: string) => ({ ok: false, message: expect.stringContaining(text) })
  expect(await apply(side)).toMatchObject(advice('Run `git submodule update`, or commit it, first.'))
  const update = advice('Run `git submodule update` first.')
  expect(await apply(first)).toMatchObject(update)
  // Main has moved it elsewhere meanwhile.
  checkout.git('checkout', '--quiet', side)
  repo.commit('Aside')
  expect(await apply(first)).toMatchObject(update)
  expect(await tasks.copyToMain(task, { stash: true })).toMatchObject(update)
  // Main now records `side` and the task `other`. Neither contains the other, so this is a real
  // conflict.
  expect(await apply(side)).toMatchObject({ reason: 'conflict', files: ['lib'] })
})

test('a submodule’s files can move into the repository itself', async () => {
  const { repo } = withSubmodule()
  const run =
    'git rm -q -r --cached lib; git rm -q -f .gitmodules; rm -rf lib; mkdir lib; echo own > lib/f; echo new > lib/g'
  core.agents.play({ rules: [{ when: { role: 'worker' }, do: [{ run }] }] })
  const { id } = await core.run(repo.path, 'Take in')
  const { message } = (await tasks.apply(id)) as { message: string }
  // Runs the very command that the refusal quotes, here `submodule deinit lib` as three arguments,
  // and so proves that following the advice lets the task land.
  repo.git(.../`git (submodule deinit lib)` first/.exec(message)![1]!.split(' '))
  expect(await tasks.apply(id)).toMatchObject({ ok: true })
  expect([repo.git('status', '--porcelain'), repo.read('lib/g')]).toEqual(['', 'new\n'])
})
