/*
 * Changes a card's work behind its back, by amending, squashing, rebasing or switching branches,
 * then lets the card go on and lands it again. `start` runs the first worker, `say` a further one,
 * and `land` applies the result. The last commit, the files and the diff summary then show that
 * what was taken out does not return, and that the work of others does not count as the card's.
 */
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { getTask } from '../../src/main/db/tasks.ts'
import { tasks } from '../../src/main/services/tasks.ts'
import { startCore } from '../support/core.ts'
import { makeFolder, makeRepo, openRepo, type TestRepo } from '../support/repos.ts'

// What a user, or somebody on a server, has made of a card's work holds when the card goes on.

const core = startCore()
afterAll(core.close)

const plays = (run: string): void => core.agents.play({ rules: [{ when: { role: 'worker' }, do: [{ run }] }] })

async function start(repo: TestRepo, command: string): Promise<string> {
  plays(command)
  return (await core.run(repo.path, 'Paint')).id
}

async function say(id: string, command: string): Promise<void> {
  plays(command)
  await tasks.requestChanges(id, 'One more thing')
  expect((await core.settled(id)).statusText).toBe('Reviewer approved: Looks good')
}

const land = async (id: string): Promise<void> => expect(await tasks.apply(id)).toMatchObject({ ok: true })

/** The files of the last commit. */
const landed = ({ git }: TestRepo): string => git('show', '--name-only', '--format=', '--first-parent', 'HEAD')

const worktreeOf = (id: string): TestRepo => openRepo(getTask(id).worktreePath!)

function withServer(repo: TestRepo): TestRepo {
  // A bare clone stands for the server. `repo` tracks it, so a plain `git pull` works, and the
  // returned checkout is a second clone from which a colleague pushes.
  const remote = join(makeFolder(), 'remote.git')
  repo.git('clone', '-q', '--bare', '.', remote)
  repo.git('remote', 'add', 'origin', remote)
  repo.git('fetch', '-q')
  repo.git('remote', 'set-head', 'origin', 'main')
  repo.git('branch', '-q', '-u', 'origin/main')
  const server = openRepo(makeFolder())
  server.git('clone', '-q', remote, '.')
  return server
}

test.each(['part-1', 'main'])(
  'conflicts that were resolved on %s delete nothing where the card began',
  async (other) => {
    const repo = makeRepo({ 'README.md': 'Shed\n', app: '1\n' })
    repo.git('checkout', '-q', '-b', 'part-1')
    repo.commit('Part 1', { part1: '1\n' })
    repo.git('checkout', '-q', '-b', 'part-2')
    repo.commit('Part 2', { part2: '2\n', app: '1\n2\n' })
    // The card begins on `part-2`, where `app` has two lines; both values of `other` have one, so
    // a comparison with the wrong branch would show `part2` deleted and `app` shortened.
    const id = await start(repo, 'echo "Red shed" > README.md; echo door > door')
    repo.git('checkout', '-q', other)
    repo.commit('Review', { 'README.md': 'My shed\n', news: '1\n' })

    const resolve = async (): Promise<void> => {
      expect(await tasks.resolveConflicts(id, 'manual')).toEqual({ conflicts: ['README.md'] })
      worktreeOf(id).write({ 'README.md': 'My red shed\n' })
      worktreeOf(id).git('add', '-A')
    }
    await resolve()
    repo.git('checkout', '-q', 'part-2')
    expect((await tasks.diffSummary(id)).files.map(({ path }) => path)).toEqual(['README.md', 'door'])
    // The review has not come here yet.
    expect(await tasks.apply(id)).toMatchObject({ reason: 'conflict', files: ['README.md'] })
    await resolve()
    await land(id)
    expect(landed(repo)).toBe('README.md\ndoor')
    expect(repo.read('app')).toBe('1\n2\n')
  },
)

test('a line that was taken out of an amended landing stays out after a look at another branch', async () => {
  const repo = makeRepo({ app: '1\n2\n3\n4\n' })
  repo.git('branch', 'other')
  repo.git('checkout', '-q', '-b', 'feat')
  const id = await start(repo, `sed -i.old '2s/$/ debug/' app; rm app.old; echo shed > shed`)
  await land(id)
  await say(id, 'echo tested > test')
  repo.write({ app: '1\n2\n3\n4\n' })
  repo.git('commit', '-qa', '--amend', '--no-edit')
  repo.git('checkout', '-q', 'other')
  await say(id, 'echo again >> test')
  repo.git('checkout', '-q', 'feat')
  await land(id)
  expect([landed(repo), repo.read('app')]).toEqual(['test', '1\n2\n3\n4\n'])
})

const CONFIG = ['name: shed', 'replicas: 1', 'port: 80', 'host: a', 'user: b', 'zone: c'].join('\n')

test.each(['squash', 'rebase', 'merge'])('what was corrected after a %s on the server stays corrected', async (way) => {
  const repo = makeRepo({ config: `${CONFIG}\n` })
  const server = withServer(repo)
  // Sets the replicas to 9 and adds a `debug` line at the end; the user's commit below sets them
  // to 2 and drops that line.
  const id = await start(
    repo,
    `sed -i.old 's/replicas: 1/replicas: 9/; s/zone: c/&\\ndebug: on/' config; rm config.old`,
  )
  const branch = getTask(id).branch!
  worktreeOf(id).git('push', '-q', 'origin', branch)
  // Moves main, so that the rebase has to rewrite the card's commits.
  server.commit('Colleague', { theirs: '1\n' })
  server.git('fetch', '-q')
  server.git('checkout', '-q', branch)
  if (way === 'rebase') server.git('rebase', '-q', 'main')
  server.git('checkout', '-q', 'main')
  // A squash only stages the result, which is why a commit follows for it alone.
  server.git('merge', '-q', way === 'squash' ? '--squash' : way === 'merge' ? '--no-ff' : '--ff', branch)
  if (way === 'squash') server.commit('Paint (#1)')
  server.git('push', '-q', 'origin', 'main')
  repo.git('pull', '-q')
  repo.commit('Two are enough', { config: `${CONFIG.replace('1', '2')}\n` })

  await say(id, `sed -i.old 's/port: 80/port: 81/' config; rm config.old`)
  // One line in and one out is the port; a returning 9 or `debug` would raise the counts.
  expect((await tasks.diffSummary(id)).files).toEqual([{ path: 'config', insertions: 1, deletions: 1 }])
  await land(id)
  expect(repo.read('config')).toBe(`${CONFIG.replace('1', '2').replace('80', '81')}\n`)
})

test.each(['merge', 'rebase'])('what a %s of the server’s main has brought is not the card’s', async (way) => {
  const repo = makeRepo()
  const server = withServer(repo)
  const id = await start(repo, 'echo shed > shed')
  server.commit('Colleague', { theirs: '1\n' })
  server.git('push', '-q')
  worktreeOf(id).git('fetch', '-q')
  worktreeOf(id).git(way, '-q', 'origin/main')
  // `feat` starts from the local main, which has not been pulled and so lacks `theirs`.
  repo.git('checkout', '-q', '-b', 'feat')
  expect((await tasks.diffSummary(id)).files.map(({ path }) => path)).toEqual(['shed'])
  await land(id)
  expect(repo.git('ls-files')).toBe('README.md\nshed')
})

test.each([true, false])(
  'a file that was taken out before a squash stays out; another word waits: %s',
  async (waits) => {
    const lines = Array.from({ length: 20 }, (_, n) => `${n}\n`).join('')
    const repo = makeRepo({ a: lines })
    repo.git('checkout', '-q', '-b', 'feat')
    const id = await start(repo, `sed -i.old '10s/$/ better/' a; rm a.old; printf 'Long\\nlong\\nnotes\\n' > NOTES.md`)
    await land(id)
    if (waits) await say(id, 'echo tested > test')
    // Gone before the squash, so main's single commit does not mention `NOTES.md`, and with `feat`
    // deleted no branch of the user's shows its removal.
    repo.git('rm', '-q', 'NOTES.md')
    repo.commit('No notes')
    repo.git('checkout', '-q', 'main')
    repo.git('merge', '-q', '--squash', 'feat')
    repo.commit('Feature')
    // `-D` is needed, as git does not see a squashed branch as merged.
    repo.git('branch', '-qD', 'feat')

    await say(id, 'echo green > paint')
    // The last run is the reviewer's, the one before it the worker's.
    const prompt = core.played(repo.path).at(-2)?.prompt
    expect(prompt).toContain('Do nothing of it again unless asked.')
    await land(id)
    expect(repo.git('ls-files').split('\n')).toEqual(['a', 'paint', ...(waits ? ['test'] : [])])
  },
)

test('a worker hears where its new worktree comes from when that may lack what has landed', async () => {
  const repo = makeRepo()
  repo.git('branch', 'release-1')
  const id = await start(repo, 'echo shed > shed')
  await land(id)
  const told = async (branch: string): Promise<string | undefined> => {
    repo.git('checkout', '-q', branch)
    await say(id, 'echo green > paint')
    // Without its worktree the card needs a new one at the next call, and the prompt names where
    // that starts.
    await tasks.discard(id)
    // Takes the words between `fresh branch from` and the next full stop or semicolon;
    // `findLast(Boolean)` passes over prompts without them.
    const places = core.played(repo.path).map(({ prompt }) => /(?<=fresh branch from ).*?(?=[.;])/.exec(prompt)?.[0])
    return places.findLast(Boolean)
  }
  expect(await told('main')).toBe('main that contains them')
  expect(await told('release-1')).toBe('release-1 and may lack them')
  repo.git('cherry-pick', 'main')
  expect(await told('release-1')).toBe('main')
  // `told` has left `release-1` checked out, so git lets main be moved; this takes the landed
  // commit off it.
  repo.git('branch', '-f', 'main', 'main~1')
  expect(await told('main')).toBe('main and may lack them')
})
