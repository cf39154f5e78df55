/*
 * Has workers write outside their own files, into neighbouring folders, submodules, Git hooks and
 * config, and checks that the user's things survive and that the notes tell of it. Each worker is
 * a shell command played as a step. The outcome is read from the prompts, from the notes in the
 * timeline and from the files on disk, some of which are looked at only after the task is
 * discarded.
 */
import { readdirSync, readFileSync, readlinkSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, expect, test, vi } from 'vitest'
import { withHookCheck } from '../../src/main/git/hooks/check.ts'
import { tasks } from '../../src/main/services/tasks.ts'
import { startCore } from '../support/core.ts'
import { PATIENCE } from '../support/patience.ts'
import { makeEmptyRepo, makeFolder, makeRepo } from '../support/repos.ts'

const core = startCore()
afterEach(() => expect(core.leftovers()).toEqual([]))
afterAll(core.close)

test('a repository is checked together with its neighbours, and what a task writes into them is told', async () => {
  const code = makeFolder()
  makeEmptyRepo(join(code, 'common')).commit('Files', { 'rates.txt': 'seven\n' })
  const orders = makeEmptyRepo(join(code, 'orders'))
  for (const name of ['icons', 'fonts']) {
    orders.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', makeRepo().path, name)
  }
  // From a worktree, `../common` leads to `.kivo/worktrees/common` and not to the user's folder,
  // so the build finds it only if a copy is put there. The `pom.xml` is what brings Maven into the
  // prompt.
  orders.commit('Files', { 'go.mod': 'replace common => ../common\n', 'pom.xml': '<modules>' })
  // Leaves `fonts` empty while `icons` stays filled, so that both kinds of submodule occur.
  orders.git('submodule', '--quiet', 'deinit', 'fonts')
  // `rates.txt` is removed before it is written anew: a read-only file cannot be overwritten, but
  // can be replaced where its folder is writable.
  const generate =
    'echo x > x; mkdir -p ../billing; echo x > ../billing/generated; rm -f ../common/rates.txt; echo eight > ../common/rates.txt; echo x > icons/x'
  core.agents.play({ rules: [{ when: { role: 'worker' }, do: [{ run: generate }] }] })
  const { id, statusText } = await core.run(orders.path, 'Generate', {
    verifyCommands: { '.': 'grep seven ../common/rates.txt && cat icons/README.md && ! ls fonts/*' },
  })

  expect(statusText).toBe('Reviewer approved: Looks good')
  const [worker, ...further] = core.played(orders.path).filter(({ role }) => role === 'worker')
  expect(further).toEqual([])
  expect(worker?.prompt).toContain('read-only copies of what the build needs (../common): what a command writes to')
  expect(worker?.prompt).toContain('Empty ones: fonts.')
  expect(worker?.prompt).toContain('Never run `mvn install`')
  const notes = core.timeline(id).flatMap((run) => run.notes)
  expect(notes).toContainEqual(
    expect.stringMatching(/^Written beside the worktree, .*worktrees\/billing, .*\/common\.written-\d+\. /),
  )
  expect(notes).toContainEqual(expect.stringMatching(/^Changed inside a submodule, .*: icons\. /))
  expect(notes).toContainEqual(expect.stringMatching(/^Verification: ✓/))

  await tasks.discard(id)
  const left = (): readonly string[] => readdirSync(join(orders.path, '.kivo/worktrees')).sort()
  // What the worker wrote beside its worktree outlives the discard; the worktree and the plain
  // copy of `common` do not. They may go a little later, hence the wait.
  await vi.waitFor(() => expect(left()).toEqual(['billing', expect.stringMatching(/^common\.written-/)]), PATIENCE)
})

test('the user keeps their own hooks while a task that sets up others is not theirs yet', async () => {
  const repo = makeRepo()
  repo.write({ '.git/hooks/pre-commit': 'mine' })
  const path = 'git config core.hooksPath .checks/hooks'
  // `--git-common-dir` leads from the worktree to the user's own `.git`, so this renames their
  // hook and puts two others in its place. Both name `.checks.yaml`, a file that only the task
  // has.
  const install = `echo x > .checks.yaml; ${path}; cd "$(git rev-parse --git-common-dir)"/hooks && mv pre-commit pre-commit.old && echo "check --config=.checks.yaml" | tee pre-commit > pre-push`
  core.agents.play({ rules: [{ when: { role: 'worker' }, do: [{ run: install }] }] })
  // The check sets `core.hooksPath` once more, so the config must be put right after checks as
  // well as after workers.
  const { statusText } = await core.run(repo.path, 'Set up checks', { verifyCommands: { '.': path } })
  expect(statusText).toBe('Reviewer approved: Looks good')
  const hooks = readdirSync(join(repo.path, '.git/hooks')).filter((name) => !name.endsWith('.sample'))
  expect([hooks, repo.read('.git/hooks/pre-commit')]).toEqual([['pre-commit'], 'mine'])
  // Git lists the names of settings in lower case, hence `hookspath`.
  expect(repo.git('config', '--list')).not.toContain('hookspath')
})

test('a hook that the user writes or removes while a task runs is not lost, nor the link that a tool has moved', async () => {
  const repo = makeRepo({ 'checks/push': 'mine' })
  repo.write({ '.git/hooks/commit-msg': 'old' })
  const hook = (name: string): string => join(repo.path, '.git/hooks', name)
  // The target is relative to the hooks folder, so it leads to `checks/push` in the repository.
  symlinkSync('../../checks/push', hook('pre-push'))
  // `pre-commit` and the new `pre-push` name `new.json`, which the task has made, and are taken
  // for the task's. `post-merge` names only `/tmp`, which is not the task's `tmp`, and so counts
  // as the user's and stays.
  const write = `echo x > new.json; mkdir tmp; echo x > tmp/x; cd "$(git rev-parse --git-common-dir)"/hooks && rm commit-msg && echo "cd /tmp" > post-merge && echo "[ ! -f new.json ] || npm test" > pre-commit && mv pre-push pre-push.old && echo "check new.json" > pre-push`
  core.agents.play({ rules: [{ when: { role: 'worker' }, do: [{ run: write }] }] })
  const { id } = await core.run(repo.path, 'Work')
  expect(readdirSync(hook('')).filter((name) => !name.endsWith('.sample'))).toEqual(['post-merge', 'pre-push'])
  expect(readlinkSync(hook('pre-push'))).toBe('../../checks/push')
  // Collects the paths from notes that end in "is kept in" and a path. Notes without one add
  // nothing.
  const told = core
    .timeline(id)
    .flatMap(({ notes }) => notes.flatMap((note) => /is kept in (.*)\.$/.exec(note)?.[1] ?? []))
  // As an approved commit does.
  await withHookCheck(repo.path, 'pre-commit', '', () => Promise.resolve())
  // The two hooks set aside and the removed `commit-msg` can still be read, even after another
  // hook check has run.
  expect(told.map((path) => readFileSync(path, 'utf8')).sort()).toEqual([
    '[ ! -f new.json ] || npm test\n',
    'check new.json\n',
    'old',
  ])
})

test('agents know of a file that the user has just made and not committed', async () => {
  const repo = makeRepo()
  repo.write({ 'bell.svg': '<svg/>' })
  core.agents.play({})
  await core.run(repo.path, 'Show the bell')
  // Gives the role of each run whose arguments name the file and the user's checkout. The file is
  // not committed, so a worktree does not have it.
  const told = core.played(repo.path).flatMap(({ role, args }) => {
    return args.some((arg) =>
      arg.includes(`bell.svg. If the task needs one, read it in the user's checkout, ${repo.path}`),
    )
      ? [role]
      : []
  })
  expect(told).toEqual(['orchestrator', 'worker'])
})
