import { symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, expect, test, vi } from 'vitest'
import { listRuns } from '../../src/main/db/runs.ts'
import { createTask } from '../../src/main/db/tasks.ts'
import { tasks } from '../../src/main/services/tasks.ts'
import type { Rule } from '../support/agents/standIns.ts'
import { startCore } from '../support/core.ts'
import { PATIENCE } from '../support/patience.ts'
import { makeFolder, makeRepo } from '../support/repos.ts'

const core = startCore()
afterEach(() => expect(core.leftovers()).toEqual([]))
afterAll(core.close)

test('a worker hears why the last run failed, and can remove what an earlier one has left', async () => {
  const repo = makeRepo()
  // The first rule that fits is used, so the one that looks for the message has to stand before
  // the general one. The first prompt lacks the message, so that worker makes the nested
  // repository; the second contains it, so that worker removes it.
  core.agents.play({
    rules: [
      { when: { role: 'worker', text: 'lib/ is a git repository of its own' }, do: [{ run: 'rm -rf lib' }] },
      { when: { role: 'worker' }, do: [{ run: `echo x > x && git clone -q '${repo.path}' lib` }] },
    ],
  })
  const { id, statusText } = await core.run(repo.path, 'Learn')
  expect(statusText).toContain('lib/ is a git repository of its own')
  await tasks.requestChanges(id, 'Go on')
  expect((await core.settled(id)).statusText).toBe('Reviewer approved: Looks good')
  expect(await tasks.apply(id)).toMatchObject({ ok: true })
  // x comes from the failed run and lands all the same: the next worker goes on in the same
  // worktree.
  expect(repo.git('ls-files')).toBe('README.md\nx')
})

test('a worker hears what the checks have failed with themselves', async () => {
  // Makes 25 folders inside each other with names of 200 characters, a path of more than 5,000.
  // Each step uses a relative name from within the last folder, so none of them is too long by
  // itself, but the whole path is.
  const nest = `const d = 'd'.repeat(200); for (let i = 0; i < 25; i++) { fs.mkdirSync(d); process.chdir(d) }`
  // Passes when there is no nest.js and runs it otherwise, so the deep folders come from the check
  // and not from the worker.
  const repo = makeRepo({ 'check.sh': 'test ! -e nest.js || node nest.js' })
  core.agents.play({
    rules: [
      {
        when: { role: 'worker', text: '<last_failure>\nName too long' },
        do: [{ run: 'rm -rf ddd* nest.js; echo x > x' }],
      },
      { when: { role: 'worker' }, do: [{ write: { path: 'nest.js', text: `const fs = require('fs'); ${nest}` } }] },
    ],
  })
  const { id, runState } = await core.run(repo.path, 'Nest', { verifyCommands: { '.': 'sh check.sh' } })
  expect(runState).toBe('failed')
  await tasks.start(id)
  expect((await core.settled(id)).statusText).toBe('Reviewer approved: Looks good')
})

/**
 * Each entry builds the git arguments from the commit. A reset drops the commit from the history,
 * while a revert keeps it and adds one that undoes it, and the task has to notice both.
 */
const TAKES_BACK = [
  ['reset', (commit: string) => ['reset', '-q', '--hard', `${commit}~1`]],
  ['revert', (commit: string) => ['revert', '--no-edit', commit]],
] as const

test.each(TAKES_BACK)(
  'a landed change that the user has taken back by %s comes only when asked for',
  async (_, takeBack) => {
    const repo = makeRepo()
    // Replaces all rules by one without a count, so each worker runs this command until the next
    // call.
    const work = (run: string): void => core.agents.play({ rules: [{ when: { role: 'worker' }, do: [{ run }] }] })
    // Waits for the round to succeed and returns the last three prompts. It reads the id declared
    // further down, so it can be called only after the first run.
    const hear = async (): Promise<readonly string[]> => {
      expect((await core.settled(id)).statusText).toBe('Reviewer approved: Looks good')
      const prompts = core.played(repo.path).map(({ prompt }) => prompt)
      return prompts.slice(-3)
    }
    work('echo shed > shed')
    const { id } = await core.run(repo.path, 'Paint')
    expect(await tasks.apply(id)).toMatchObject({ ok: true })
    work('echo door > door')
    await tasks.requestChanges(id, 'Add a door')
    await core.settled(id)
    // HEAD is still the commit with the shed, since the door has not been applied.
    const commit = repo.git('rev-parse', '--short', 'HEAD')
    repo.git(...takeBack(commit))

    work('echo green > paint')
    await tasks.requestChanges(id, 'Make it green')
    // This follow-up ends with a worker and a reviewer. The first of the three prompts is older
    // and says nothing about the commit taken back.
    for (const prompt of (await hear()).slice(1)) {
      expect(prompt).toMatch(
        new RegExp(`landed as commit ${commit}[^]*what the files hold counts. Do nothing of it again`),
      )
    }
    expect(await tasks.apply(id)).toMatchObject({ ok: true })
    // The door and the paint land, but the shed stays away, although the worktree once had it.
    expect(repo.git('ls-files')).toBe('README.md\ndoor\npaint')

    work('echo shed > shed')
    // A start without a word asks for the whole task again, and that includes the shed. The
    // prompts still describe the state of main but no longer forbid the old work, so all three of
    // them are checked.
    await tasks.start(id)
    for (const prompt of await hear()) {
      expect(prompt).toContain('what the files hold counts.')
      expect(prompt).not.toMatch(/Do nothing of it again|review only the follow-up/)
    }
    expect(await tasks.apply(id)).toMatchObject({ ok: true })
    expect(repo.git('ls-files')).toBe('README.md\ndoor\npaint\nshed')
  },
)

test('what the user has corrected on its way to main stays corrected when the card goes on', async () => {
  const repo = makeRepo({ app: '1\n2\n3\n4\n5\n6\n' })
  const work = (run: string): void => core.agents.play({ rules: [{ when: { role: 'worker' }, do: [{ run }] }] })
  // The change lands on a branch at first, so that it can be corrected there before it reaches
  // main.
  repo.git('checkout', '-q', '-b', 'feature')
  work(`sed -i.old '1s/$/ log/; 6s/$/ shed/' app; rm app.old; echo shed > shed`)
  const { id } = await core.run(repo.path, 'Paint')
  expect(await tasks.apply(id)).toMatchObject({ ok: true })
  work('echo door > door')
  await tasks.requestChanges(id, 'Add a door')
  await core.settled(id)
  repo.commit('No log', { app: '1\n2\n3\n4\n5\n6 shed\n' })
  repo.git('checkout', '-q', 'main')
  // A squash puts the corrected sum on main as a new commit without a link to the branch, so the
  // landed commit is not among the ancestors of main. It only stages the result, hence the commit
  // after it.
  repo.git('merge', '-q', '--squash', 'feature')
  repo.commit('Feature')
  repo.git('branch', '-q', '-D', 'feature')

  work('echo green > paint')
  await tasks.requestChanges(id, 'Make it green')
  await core.settled(id)
  const [worker, reviewer] = core.played(repo.path).slice(-2)
  expect(worker?.prompt).toContain('landed as commit')
  expect(reviewer?.prompt).toContain('already on main')
  expect(await tasks.apply(id)).toMatchObject({ ok: true })
  // app is missing from the commit: the log that the user took out has not come back with the next
  // change.
  expect(repo.git('show', '--name-only', '--format=', 'HEAD')).toBe('door\npaint')
})

test('a revert on main keeps no worker from clearing up its worktree', async () => {
  const repo = makeRepo()
  const work = (run: string): void => core.agents.play({ rules: [{ when: { role: 'worker' }, do: [{ run }] }] })
  work('echo shed > shed')
  const { id } = await core.run(repo.path, 'Paint')
  expect(await tasks.apply(id)).toMatchObject({ ok: true })
  // Leaves a repository inside the worktree, which makes the run fail and has to be cleared up by
  // the next worker.
  work(`echo door > door && git clone -q '${repo.path}' lib`)
  await tasks.requestChanges(id, 'Add a door')
  expect((await core.settled(id)).statusText).toContain('lib/ is a git repository of its own')
  // The shed is taken back on main while the worktree still has the trouble with lib. The next
  // worker must be able to deal with both.
  repo.git('revert', '--no-edit', 'HEAD')
  work('rm -rf lib')
  await tasks.requestChanges(id, 'Go on')
  expect((await core.settled(id)).statusText).toBe('Reviewer approved: Looks good')
})

/**
 * A reviewer that writes into the worktree it is judging. Such a review does not count, because
 * the files are no longer those it was given.
 */
const INTERFERES: Rule = { when: { role: 'reviewer' }, times: 1, do: [{ write: { path: 'mine.txt', text: 'x' } }] }

// The last value is the file that the repeated review must find in its diff. After the
// interference that is the reviewer's own file, which has become part of the change.
test.each<[string, Rule, string]>([
  ['did not count', INTERFERES, 'mine.txt'],
  ['failed', { when: { role: 'reviewer' }, times: 1, end: 'fail' }, 'stand-in.txt'],
])('a review that %s is made again, and the worker is needed only for what it finds', async (_, first, seen) => {
  const repo = makeRepo()
  const rejects: Rule = {
    when: { role: 'reviewer' },
    times: 1,
    reply: { verdict: 'changes', summary: 'No', comments: ['Whose is it?'] },
  }
  // The first rule spoils the first review and the second rejects the repeated one; the third
  // review is left to the default and approves.
  core.agents.play({ rules: [first, rejects] })
  const { id, runState } = await core.run(repo.path, 'Look')
  expect(runState).toBe('failed')
  expect(listRuns(id).at(-1)).toMatchObject({ role: 'reviewer', status: 'failed' })

  await tasks.start(id)
  expect((await core.settled(id)).statusText).toBe('Reviewer approved: Looks good')
  const runs = core.played(repo.path)
  // The restart goes straight to a reviewer, as the work itself had not failed. A worker comes in
  // only after the rejection, and in the session of the first one, so that it knows its own work.
  expect(runs.map(({ role }) => role)).toEqual(['orchestrator', 'worker', 'reviewer', 'reviewer', 'worker', 'reviewer'])
  expect(runs[3]?.prompt).toContain(`+++ b/${seen}`)
  expect(runs[4]).toMatchObject({ session: runs[1]?.session, prompt: expect.stringContaining('Whose is') as string })
})

test('what the user changes on the card after a failed review reaches a worker', async () => {
  const repo = makeRepo()
  core.agents.play({})
  const { id } = await core.run(repo.path, 'Look')
  // The reply holds no verdict. The rule serves twice, and the round ends as failed.
  core.agents.play({ rules: [{ when: { role: 'reviewer' }, times: 2, reply: 'Hm' }] })
  await tasks.requestChanges(id, 'Once more')
  expect((await core.settled(id)).runState).toBe('failed')
  await tasks.update(id, { description: 'Also add b.txt' })
  await tasks.start(id)
  await core.settled(id)
  const roles = core.played(repo.path).slice(-3)
  // Unlike a plain restart after a failed review, this one begins with the planning: the work was
  // done for the old text and has to be looked at anew.
  expect(roles.map(({ role }) => role)).toEqual(['orchestrator', 'worker', 'reviewer'])
  expect(roles[0]?.prompt).not.toContain('plan only')
  expect(roles[1]?.prompt).toContain('Also add b.txt')
})

test('a plan holds only for the text that it was made for', async () => {
  const repo = makeRepo()
  const [rewritten, again] = [join(makeFolder(), 'rewritten'), join(makeFolder(), 'again')]
  // Reads PLAN, which is declared further down. That works because the function is called only
  // when the test runs, after the whole module has been loaded.
  const plan = (colour: string): object => ({ ...PLAN, instructions: `Paint it ${colour}`, review: false, images: [] })
  // The red plan is held back until the card says blue. The rule for red looks for the old text,
  // so the second orchestrator falls through to the blue one.
  core.agents.play({
    rules: [
      { when: { role: 'orchestrator', text: 'In red' }, do: [{ until: rewritten }], reply: plan('red') },
      { when: { role: 'orchestrator' }, reply: plan('blue') },
      { when: { role: 'worker' }, do: [{ write: { path: 'paint', text: 'blue' } }, { until: again }] },
    ],
  })
  const { id } = createTask({ projectId: core.project(repo.path).id, title: 'Paint', description: 'In red' })
  const begun = (role: string): Promise<unknown> =>
    vi.waitUntil(() => core.played(repo.path).some((run) => run.role === role), PATIENCE)
  await tasks.start(id)
  await begun('orchestrator')
  // The order matters: the card is changed first, and only then may the orchestrator hand in its
  // plan for the old text.
  await tasks.update(id, { description: 'In blue' })
  writeFileSync(rewritten, '')
  await begun('worker')
  await tasks.update(id, { description: 'In green' })
  writeFileSync(again, '')
  await core.settled(id)
  const runs = core.played(repo.path)
  // There are two orchestrators because the red plan was dropped and made again. The change to
  // green comes during the work and calls for no new plan.
  expect(runs.map(({ role }) => role)).toEqual(['orchestrator', 'orchestrator', 'worker', 'reviewer'])
  expect(runs[2]?.prompt).toMatch(/In blue[^]*Paint it blue/)
  expect(runs[3]?.prompt).toContain('In green')
  // The blue plan no longer fits the green card, so the reviewer gets the new text without the
  // instructions.
  expect(runs[3]?.prompt).not.toContain('Paint it')
})

test('what the user says after a review that did not count reaches a worker', async () => {
  const repo = makeRepo()
  core.agents.play({})
  const { id } = await core.run(repo.path, 'Look')
  // Lands the first run, so the review that is spoiled below concerns the follow-up alone.
  expect(await tasks.apply(id)).toMatchObject({ ok: true })
  core.agents.play({ rules: [INTERFERES] })
  await tasks.requestChanges(id, 'Once more')
  expect((await core.settled(id)).statusText).toMatch(/^Stale review context/)
  await tasks.requestChanges(id, 'Rename it')
  await core.settled(id)
  // After a review that did not count, a plain restart would call a reviewer first. Here the user
  // has asked for something, so a worker has to come before it.
  const [worker, reviewer] = core.played(repo.path).slice(-2)
  expect(worker).toMatchObject({ role: 'worker', prompt: expect.stringContaining('Rename it') as string })
  expect(reviewer?.prompt).toContain('Original task is already on main')
})

/**
 * A complete answer of the orchestrator except for the images, which each test adds along with
 * whatever it changes.
 */
const PLAN = {
  tier: 'standard',
  workerIndex: 0,
  review: true,
  executor: 'worker',
  summary: 'Page',
  instructions: 'Write the page.',
  acceptanceCriteria: [],
  verificationCommands: [],
  targetFiles: [],
  referenceFiles: [],
  question: '',
}

// The generator draws both pictures in either case and differs only in how it ends. The note must
// go by the files that are there, so a failure at the end does not make them missing.
test.each(['ok', 'fail'] as const)('requested pictures land where git ignores them; generator: %s', async (end) => {
  const repo = makeRepo({ '.gitignore': 'img/\n', 'art/a.txt': 'a\n' })
  // The target is relative, so the link also works in a worktree at another place.
  symlinkSync('art', join(repo.path, 'link'))
  repo.commit('Link')
  // One picture goes into an ignored folder, the other through a link into a folder with another
  // name.
  const images = ['img/a.png', 'link/b.png'].map((path) => ({ path, prompt: 'A shed' }))
  const draw = images.map(({ path }) => ({ write: { path, text: 'picture' } }))
  core.agents.play({
    rules: [
      { when: { role: 'orchestrator' }, reply: { ...PLAN, images } },
      { when: { role: 'image' }, do: draw, end },
    ],
  })
  const { id } = await core.run(repo.path, 'Page')
  expect(core.timeline(id).flatMap(({ notes }) => notes)).toContain(
    'Generated images: img/a.png, link/b.png\nMissing images: (none)',
  )
  expect(await tasks.apply(id)).toMatchObject({ ok: true })
  // git lists the second picture under art, where the link leads, and the first one although its
  // folder is ignored.
  expect(repo.git('ls-files', '*.png')).toBe('art/b.png\nimg/a.png')
})
