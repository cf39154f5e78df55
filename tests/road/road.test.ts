/*
 * Takes tasks the whole way from a card through plan, worker, checks and reviewer to the landing,
 * with agents played by rules. The tests read the prompts, models and sessions of the played runs,
 * and so see who was asked, in which order and what they were told. Many give the project a shell
 * script as its check; the core also runs it in a worktree without the task, whose folder ends in
 * -base, to tell old failures from new ones. One core serves them all, and after each test nothing
 * may be left over.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, expect, test } from 'vitest'
import { createTask } from '../../src/main/db/tasks.ts'
import { tasks } from '../../src/main/services/tasks.ts'
import { type Rule } from '../support/agents/standIns.ts'
import { startCore } from '../support/core.ts'
import { type Files, makeFolder, makeRepo, openRepo } from '../support/repos.ts'

/**
 * A complete answer of the orchestrator; tests spread it and add the checks that the plan is to
 * name.
 */
const PLAN = {
  tier: 'standard',
  workerIndex: 0,
  review: true,
  executor: 'worker',
  summary: 'Work',
  instructions: 'Work.',
  acceptanceCriteria: [],
  targetFiles: [],
  referenceFiles: [],
  images: [],
  question: '',
}

const core = startCore()
afterEach(() => expect(core.leftovers()).toEqual([]))
afterAll(core.close)

/**
 * It has no limit on its times, so each review ends with the same finding.
 */
const REJECTS: Rule = {
  when: { role: 'reviewer' },
  reply: { verdict: 'changes', summary: 'Not yet', comments: ['Missing null check in parser'] },
}

test('an untitled task gets a title, a plan, a worker and a reviewer of another family, and lands as one commit', async () => {
  const repo = makeRepo()
  const project = core.project(repo.path)
  // The empty title is what brings in the title run; tasks that come with a title start with the
  // orchestrator.
  const { id } = await tasks.create({ projectId: project.id, title: '', description: 'Please change something' })
  // The start returns while the work goes on, so the test has to wait for the task to settle.
  expect(await tasks.start(id)).toMatchObject({ taskId: id, runState: 'running' })
  const waiting = await core.settled(id)

  expect(waiting).toMatchObject({ title: 'Make the change', column: 'review', runState: 'waiting' })
  expect(waiting.statusText).toBe('Reviewer approved: Looks good')
  const runs = core.played(repo.path)
  expect(runs.map(({ role, tool }) => `${role}: ${tool}`)).toEqual([
    'title: claude',
    'orchestrator: claude',
    'worker: claude',
    'reviewer: codex',
  ])
  expect(core.timeline(id)[0]?.notes.at(-1)).toBe('Plan: Make the change\nTier: standard → Sonnet 5.5')
  expect(await tasks.diffSummary(id)).toMatchObject({ files: [{ path: 'stand-in.txt', insertions: 1 }] })
  // Until it is applied, the work lives in the worktree and the user's checkout stays untouched.
  expect(repo.git('status', '--porcelain')).toBe('')

  const applied = await tasks.apply(id)
  expect(applied).toMatchObject({ ok: true })
  expect(repo.git('log', '--format=%s').split('\n')).toEqual(['Make the change', 'Initial commit'])
  expect(repo.git('branch', '--list', 'kivo/*')).toBe('')
  expect(repo.git('worktree', 'list').split('\n')).toHaveLength(1)
  // The diff can still be read after the branch and the worktree are gone.
  expect(await tasks.diff(id)).toContain('+changed by claude')
  expect(tasks.list(project.id)).toMatchObject([{ column: 'done', runState: 'idle', worktreePath: null, branch: null }])
})

test('a reviewer that keeps rejecting gets two fix rounds, the second by a more capable worker with the findings', async () => {
  const repo = makeRepo()
  core.agents.play({ rules: [REJECTS] })
  const task = await core.run(repo.path, 'Parse')

  expect(task).toMatchObject({ column: 'review', runState: 'waiting' })
  expect(task.statusText).toBe('Reviewer still requests changes after 2 fix round(s). Your call.')
  const runs = core.played(repo.path)
  // The model is picked from the command line that the agent was started with, not from what the
  // core has noted.
  const models = runs.map(({ role, args }) => `${role}: ${args.find((arg) => /^(claude|gpt)-/.test(arg))}`)
  // The third worker is of the other family, so its reviewer changes sides as well.
  expect(models).toEqual([
    'orchestrator: claude-opus-5-5',
    'worker: claude-sonnet-5-5',
    'reviewer: gpt-6.1-sol',
    'worker: claude-sonnet-5-5',
    'reviewer: gpt-6.1-sol',
    'worker: gpt-6.1-sol',
    'reviewer: claude-opus-5-5',
  ])
  const [first, second, third] = runs.filter(({ role }) => role === 'worker')
  // The second worker goes on in the first one's session and needs just the findings. The third
  // starts a new one, so its prompt has to carry the task itself, too.
  expect(second?.session).toBe(first?.session)
  expect(second?.prompt).toMatch(/^Reviewer requested changes:/)
  expect(third?.session).not.toBe(first?.session)
  expect(third?.prompt).toContain('1. [repeated since round 1] Missing null check in parser')
  expect(third?.prompt).toContain('Title: Parse')
  const worktree = openRepo(task.worktreePath!)
  // Git lists the newest first: one commit for each worker turn, which become a single one on
  // landing.
  expect(worktree.git('log', '--format=%s', 'main..').split('\n')).toEqual([
    'kivo: Parse (fix 2)',
    'kivo: Parse (fix 1)',
    'kivo: Parse',
  ])
})

test('failing checks go back to the worker before a reviewer sees them, and leave nothing behind', async () => {
  const repo = makeRepo({
    'notes.txt': 'as it was\n',
    'check.sh': 'echo dirt >> notes.txt; echo x > report; cat needed; echo "No module named shop"; exit 1',
    needed: 'found\n',
  })
  core.agents.play({
    rules: [
      { when: { role: 'worker' }, times: 2, do: [{ run: 'rm -f needed; echo try >> tries' }] },
      { when: { role: 'worker' }, do: [{ write: { path: 'needed', text: 'found\n' } }], reply: 'Repaired.' },
    ],
  })
  const task = await core.run(repo.path, 'Check', { verifyCommands: { '.': 'sh check.sh' } })

  expect(task.statusText).toContain('Looks good')
  const runs = core.played(repo.path)
  expect(runs.map(({ role }) => role)).toEqual(['orchestrator', 'worker', 'worker', 'worker', 'reviewer'])
  // Takes the lines between the tags from the prompt of the second worker, the first one to hear
  // of a failure.
  const told = /<verification_failures>\n([^]*)\n<\/verification_failures>/
    .exec(runs[2]?.prompt ?? '')?.[1]
    ?.split('\n')
  expect(told?.slice(0, -1)).toEqual([
    'Command: sh check.sh (exit 1)',
    'cat: needed: No such file or directory',
    'cat: needed: No such file or directory',
  ])
  // The module is missing without the task as well, so the worker is told not to take that for its
  // own doing.
  expect(told?.at(-1)).toContain('the check fails without this task, too (No module named shop)')
  const worktree = openRepo(task.worktreePath!)
  expect(worktree.git('log', '--format=%s', 'main..').split('\n')).toEqual([
    'kivo: Check (verify fix 2)',
    'kivo: Check (verify fix 1)',
    'kivo: Check',
  ])
  // needed is back with its old text, and neither the dirt in notes.txt nor the report was
  // committed.
  expect(worktree.git('diff', '--name-only', 'main').split('\n')).toEqual(['tries'])
  expect(worktree.git('status', '--porcelain')).toBe('')
})

test('checks that have not passed are named beside those that have, whatever the reviewer makes of them', async () => {
  // It passes without the task and fails as soon as the played worker's file exists, so the
  // failure is the task's own.
  const repo = makeRepo({ 'check.sh': 'if test -e stand-in.txt; then echo "FAILED price"; exit 1; fi' })
  core.agents.play({})
  const { id, statusText } = await core.run(repo.path, 'Break', {
    verifyCommands: { '.': 'true\nabsent\nsh check.sh' },
  })
  const open = '`absent` was skipped; `sh check.sh` fails'
  expect(statusText).toBe(`Reviewer approved (${open}): Looks good`)
  expect((await tasks.diffSummary(id)).unchecked).toBe(open)
})

test('a check that fails without the task, too, costs neither a turn nor an approval, and is asked once', async () => {
  const notes = join(makeFolder(), 'notes')
  // Each run notes its folder, which lets the test count the runs. The check also stages a file
  // and stashes it, and the stash is shared by all worktrees of a repository.
  const check = `echo "$PWD" >> ${notes}; touch x; git add x; git stash -q; echo "No module named shop"; exit 1`
  const repo = makeRepo({ 'check.sh': check })
  // Git needs a name and an address to make a stash.
  for (const name of ['name', 'email']) repo.git('config', `user.${name}`, 'dev')
  const worktrees: (string | null)[] = []
  for (const title of ['One', 'Two']) {
    const task = await core.run(repo.path, title, { verifyCommands: { '.': 'sh check.sh' } })
    const silence = 'no check has passed: `sh check.sh` fails without this task, too'
    expect(task.statusText).toBe(`Reviewer approved (${silence}): Looks good`)
    expect((await tasks.diffSummary(task.id)).unchecked).toBe(silence)
    expect(core.timeline(task.id)[1]?.notes).toContain(
      'Verification: – sh check.sh (fails without this task, too: No module named shop)',
    )
    worktrees.push(task.worktreePath)
  }
  const runs = core.played(repo.path)
  // One worker for each task: the old failure sent neither of them back.
  expect(runs.map(({ role }) => role)).toEqual([
    'orchestrator',
    'worker',
    'reviewer',
    'orchestrator',
    'worker',
    'reviewer',
  ])
  expect(runs.at(-1)?.prompt).toContain('- sh check.sh → fails without this task, too · No module named shop')
  expect(runs.at(-1)?.prompt).not.toContain('must be "changes"')

  const places = readFileSync(notes, 'utf8').trim().split('\n')
  // Three runs for two tasks: the second task takes over what was found out for the first, since
  // both begin on the same commit.
  expect(places).toEqual([worktrees[0], expect.stringMatching(/-base$/), worktrees[1]])
  expect(existsSync(places[1]!)).toBe(false)
  // The user's checkout and the two tasks that have not landed; the one for the comparison is
  // gone.
  expect(repo.git('worktree', 'list').split('\n')).toHaveLength(3)
  expect(repo.git('branch', '--list', '*-base')).toBe('')
  expect(repo.git('stash', 'list')).toBe('')
})

test('a check that fails only beside another one, or by chance, costs no turn', async () => {
  const shared = makeFolder()
  const [used, database] = [join(shared, 'used'), join(shared, 'database')]
  // Making a folder succeeds for one of two at most, so it serves as a lock. The task that gets it
  // holds it until the other has failed and left the file used; after that, both can pass. Without
  // the task the check passes at once, so the failure looks new at first.
  const check = [
    'case $PWD in *-base) exit;; esac',
    `mkdir ${database} || { touch ${used}; echo "FAILED orders: the database is in use"; exit 1; }`,
    `until test -e ${used}; do sleep 0.1; done`,
    `rmdir ${database}`,
  ]
  const repo = makeRepo({ 'check.sh': check.join('\n') })
  const { id: projectId } = core.project(repo.path, { verifyCommands: { '.': 'sh check.sh' } })
  const ids = ['One', 'Two'].map((title) => createTask({ projectId, title, description: 'Do it.' }).id)
  // They have to run side by side: the one that holds the folder waits for the other to fail.
  await Promise.all(ids.map((id) => tasks.start(id)))
  for (const id of ids) expect((await core.settled(id)).statusText).toBe('Reviewer approved: Looks good')
  const runs = core.played(repo.path)
  // Two tasks with one turn each, so the chance failure was settled by asking again, not by a
  // worker.
  expect(runs.filter(({ role }) => role === 'worker')).toHaveLength(2)
  const told = ' · failed at first, and not again: FAILED orders: the database is in use'
  // Just one of the two met the other, and its reviewer is told so.
  expect(runs.filter(({ role, prompt }) => role === 'reviewer' && prompt.includes(told))).toHaveLength(1)
})

test('checks that need each other are asked together, and once for all tasks that begin on a commit', async () => {
  const notes = join(makeFolder(), 'notes')
  // The test is run from out, which git ignores, so it is there only if the build ran before it in
  // the same folder.
  const build = `mkdir -p out; cp test.sh out; case $PWD in *-base) echo built >> ${notes};; esac`
  const repo = makeRepo({
    '.gitignore': 'out\n',
    'build.sh': build,
    'test.sh': 'cat price; echo "FAILED old total"; exit 1\n',
    price: 'price is 2\n',
  })
  const checks = { verifyCommands: { '.': 'sh build.sh\nsh out/test.sh\ntest -d out' } }
  // Gives the prompts of the worker's turns after the first, so an empty list means that no
  // failure was sent back.
  const workers = async (change: string): Promise<readonly string[]> => {
    core.agents.play({
      rules: [
        { when: { role: 'worker' }, times: 1, do: [{ run: change }] },
        { when: { role: 'worker' }, do: [] },
      ],
    })
    const { worktreePath } = await core.run(repo.path, 'Work', checks)
    const runs = core.played(worktreePath!).filter(({ role }) => role === 'worker')
    return runs.slice(1).map(({ prompt }) => prompt)
  }
  for (const change of ['echo x > x', 'echo y > y']) expect(await workers(change)).toEqual([])
  // A single line, though two tasks with three checks each have asked.
  expect(readFileSync(notes, 'utf8')).toBe('built\n')
  // The new price puts a failure of the task's own before the old one in the same output, and the
  // two have to be told apart.
  const [told = '', ...further] = await workers('echo "FAILED price" > price')
  expect(further).toEqual([])
  expect(told).toContain('FAILED price')
  // What comes before this phrase is what the worker is to mend; the old failure may be named
  // after it.
  expect(told.slice(0, told.indexOf('Leave the rest'))).not.toContain('old total')
})

test.each<[string, string, readonly string[]]>([
  ['a check of its own plan', 'Add a license', ['test -f LICENSE']],
  ['a test that its text names', 'test_total fails. Make it green', []],
])('%s is what a task is to reach: the worker hears once that it fails as before', async (_, title, planned) => {
  const repo = makeRepo({ 'check.sh': 'echo "FAILED test_total"; exit 1\n' })
  // In the first case the project's own check passes and the plan's fails; in the second the
  // project's fails, and the title names the test.
  const checks = { verifyCommands: { '.': planned.length > 0 ? 'true' : 'sh check.sh' } }
  core.agents.play({
    rules: [{ when: { role: 'orchestrator' }, reply: { ...PLAN, verificationCommands: planned } }],
  })
  const { id } = await core.run(repo.path, title, checks)
  const runs = core.played(repo.path)
  // A failure that was there before would normally cost no turn; here it costs exactly one, though
  // it stays unmended.
  expect(runs.map(({ role }) => role)).toEqual(['orchestrator', 'worker', 'worker', 'reviewer'])
  expect(runs[2]?.prompt).toMatch(/^Not reached yet: /)
  expect(runs[3]?.prompt).toContain(' → not reached yet: it fails as before · ')
  expect(runs[3]?.prompt).not.toContain('is no reason for "changes"')
  expect(core.timeline(id)[1]?.notes.join()).toContain('(not reached yet: ')
})

test('where only a plan names checks, an old failure costs no turn, and a follow-up without a plan is checked too', async () => {
  const repo = makeRepo({ failures: 'FAILED old\n' })
  // Prints the failures and fails as long as the file has anything in it, so it fails before the
  // task, too.
  const verificationCommands = ['cat failures; ! test -s failures']
  core.agents.play({
    rules: [
      { when: { role: 'orchestrator' }, reply: { ...PLAN, verificationCommands } },
      { when: { role: 'worker', text: 'One more' }, do: [{ run: 'echo "FAILED new" >> failures' }] },
      { when: { role: 'worker', text: 'FAILED new' }, do: [{ run: 'echo "FAILED old" > failures; echo x > x' }] },
    ],
  })
  const { id } = await core.run(repo.path, 'Work')
  await tasks.requestChanges(id, 'One more')
  await core.settled(id)
  const runs = core.played(repo.path)
  const followUp = ['worker', 'worker', 'reviewer']
  // The follow-up has no orchestrator run, so its checks can come only from the plan of the first
  // turn.
  expect(runs.map(({ role }) => role)).toEqual(['orchestrator', 'worker', 'reviewer', ...followUp])
  expect(runs[4]?.prompt).toContain('FAILED new')
})

test('tasks that ask at once how a check ends without them run it once, also when the first is stopped', async () => {
  const [notes, go] = [join(makeFolder(), 'notes'), join(makeFolder(), 'go')]
  // Without the task the check notes its folder and then hangs until the file go appears, which
  // holds all three tasks at the same point.
  const wait = `case $PWD in *-base) pwd >> ${notes}; while ! test -e ${go}; do sleep 0.1; done;; esac`
  const repo = makeRepo({ 'check.sh': `${wait}; echo "No module named shop"; exit 1` })
  core.agents.play({})
  const { id: projectId } = core.project(repo.path, { verifyCommands: { '.': 'sh check.sh' } })
  const ids = ['One', 'Two', 'Three'].map((title) => createTask({ projectId, title, description: 'Do it.' }).id)
  await Promise.all(ids.map((id) => tasks.start(id)))
  for (const id of ids) {
    // Only when all three are waiting is it certain that they asked at once.
    await core.when(id, ({ statusText }) => statusText?.startsWith('Verifying without this task') ?? false)
  }
  await expect.poll(() => existsSync(notes)).toBe(true)
  const places = readFileSync(notes, 'utf8')
  // The folder of the comparison bears the beginning of a task's id, which tells whose run it is.
  const first = ids.find((id) => places.includes(id.slice(0, -5)))!
  await tasks.cancel(first)
  await core.settled(first)
  // Let go only after the first has settled, so its run cannot have ended with an answer for the
  // others.
  writeFileSync(go, '')
  for (const id of ids.filter((each) => each !== first)) {
    expect((await core.settled(id)).statusText).toContain('Looks good')
  }
  // One line from the run that was stopped and one from the run that took its place; the two tasks
  // left share the latter.
  expect(readFileSync(notes, 'utf8').trim().split('\n')).toHaveLength(2)
})

test('a worker that can do nothing about a failure hears of it once', async () => {
  const repo = makeRepo({ 'check.sh': 'true\n' })
  core.agents.play({
    rules: [
      { when: { role: 'worker' }, times: 1, do: [{ write: { path: 'check.sh', text: 'cat missing\n' } }] },
      { when: { role: 'worker' }, do: [], reply: 'That needs a file of yours.' },
    ],
  })
  await core.run(repo.path, 'Check', { verifyCommands: { '.': 'sh check.sh' } })
  const runs = core.played(repo.path)
  expect(runs.map(({ role }) => role)).toEqual(['orchestrator', 'worker', 'worker', 'reviewer'])
  // The check passed without the task, so this failure counts against it and the reviewer is told
  // to reject.
  expect(runs.at(-1)?.prompt).toContain('must be "changes"')
})

test('a failure that the worker mends where git doesn’t look is found mended', async () => {
  const repo = makeRepo({ '.gitignore': '.env\n', 'check.sh': 'true\n' })
  core.agents.play({
    rules: [
      { when: { role: 'worker' }, times: 1, do: [{ write: { path: 'check.sh', text: 'cat .env\n' } }] },
      { when: { role: 'worker' }, do: [{ run: 'touch .env' }] },
    ],
  })
  await core.run(repo.path, 'Check', { verifyCommands: { '.': 'sh check.sh' } })
  const runs = core.played(repo.path)
  expect(runs.map(({ role }) => role)).toEqual(['orchestrator', 'worker', 'worker', 'reviewer'])
  expect(runs.at(-1)?.prompt).toContain('- sh check.sh → exit 0 (passed')
})

test('a reviewer that changes the worktree is not believed', async () => {
  const repo = makeRepo()
  core.agents.play({ rules: [{ when: { role: 'reviewer' }, do: [{ write: { path: 'mine.txt', text: 'x' } }] }] })
  const task = await core.run(repo.path, 'Look')
  expect(task).toMatchObject({ column: 'in_progress', runState: 'failed' })
  expect(task.statusText).toMatch(/^Stale review context: .* Worker changes were kept; run review again\.$/)
  // The last commit is still the worker's; the reviewer's file was not added to it.
  expect(openRepo(task.worktreePath!).git('log', '-1', '--format=%s')).toBe('kivo: Look')
})

test('a worker that goes its own ways with git still asks its question, and its work lands', async () => {
  const repo = makeRepo()
  const begin =
    'git checkout -q -b mine && echo x > x && git add x && git -c user.name=x -c user.email=x commit -qm Mine'
  core.agents.play({
    rules: [
      {
        when: { role: 'worker' },
        times: 1,
        do: [{ run: `${begin} && git init -q app && echo x > app/x` }],
        reply: '<needs_input>Red or blue?</needs_input>',
      },
      { when: { role: 'worker' }, do: [{ run: 'rm -r app/.git' }] },
    ],
  })
  const { id, statusText } = await core.run(repo.path, 'Freely')
  expect(statusText).toBe('Red or blue?')
  expect(core.timeline(id)[1]?.notes).toContain(
    "The worker had left the task's branch for mine; its work was brought back.",
  )
  await tasks.requestChanges(id, 'Red')
  expect((await core.settled(id)).statusText).toBe('Reviewer approved: Looks good')
  expect(await tasks.apply(id)).toMatchObject({ ok: true })
  // Both files land: x, which was committed on the worker's own branch, and app/x.
  expect(repo.git('ls-files')).toBe('README.md\napp/x\nx')
})

test('where there is nothing to check with, nobody is told that somebody checks', async () => {
  core.agents.play({})
  const told = async (files: Files, settings = {}): Promise<readonly unknown[]> => {
    const repo = makeRepo(files)
    const { id } = await core.run(repo.path, 'Build', settings)
    const prompts = core.played(repo.path).map(({ prompt }) => prompt)
    // One entry for each prompt, in the order orchestrator, worker, reviewer, and then what the
    // summary says about missing checks.
    return [
      ...prompts.map((prompt) => /kIVO (?:always )?runs (?:the|no)|kIVO ha[sd] no checks/.exec(prompt)?.[0]),
      (await tasks.diffSummary(id)).unchecked,
    ]
  }
  // It can build but has no target for tests, so there is nothing to take as a check.
  const makefile = { Makefile: 'all:\n\tcc main.c\n' }
  const nobody = ['kIVO has no checks', 'kIVO runs no', 'kIVO had no checks', true]
  expect(await told(makefile)).toEqual(nobody)
  // With a check that passes, the reviewer's prompt has none of these phrases and the summary
  // names nothing open.
  expect(await told(makefile, { verifyCommands: { '.': 'true' } })).toEqual([
    'kIVO always runs the',
    'kIVO runs the',
    undefined,
    undefined,
  ])
})
