/*
 * Times whole tasks in the core while a shell script named `claude` plays the agent, so that what
 * remains is the work of the core and of git. Each round records the git commands of a task and
 * runs them again on an untouched copy of the repository, which gives the bare cost to divide by.
 * At the end ten tasks share one repository while the pauses of the event loop are watched.
 */
import { spawnSync } from 'node:child_process'
import { appendFileSync, chmodSync, cpSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { createTask } from '../src/main/db/tasks.ts'
import { tasks } from '../src/main/services/tasks.ts'
import { type Core, startCore } from '../tests/support/core.ts'
import { makeFolder, makeRepo } from '../tests/support/repos.ts'
import type { BenchRow } from './run.ts'

const ROUNDS = 5

/**
 * The script hands this out when its arguments contain `executor` but not `verdict`, because the
 * shell takes the first pattern that matches.
 */
const PLAN = {
  tier: 'standard',
  workerIndex: 0,
  review: true,
  executor: 'worker',
  summary: 'Work',
  instructions: 'Work.',
  acceptanceCriteria: [],
  verificationCommands: [],
  targetFiles: [],
  referenceFiles: [],
  images: [],
  question: '',
}

/**
 * The JSON lands between single quotes in the shell script, so no reply may contain a single
 * quote.
 */
const answer = (reply: object): string =>
  JSON.stringify({ type: 'result', subtype: 'success', is_error: false, result: 'Done.', structured_output: reply })

/** Answers as fast as a program can start. */
const INSTANT_AGENT = `#!/bin/sh
cat > /dev/null
case "$*" in
  *verdict*) echo '${answer({ verdict: 'approve', summary: 'Fine', comments: [] })}' ;;
  *executor*) echo '${answer(PLAN)}' ;;
  *) echo work >> work.txt; echo '${answer({})}' ;;
esac
`

/** A task's way from its start to Review, beside the git commands that it takes; and ten tasks at once. */
export async function rows(): Promise<readonly BenchRow[]> {
  const core = startCore()
  const tools = makeFolder({ claude: INSTANT_AGENT })
  chmodSync(join(tools, 'claude'), 0o755)
  // Put in front, so that `claude` resolves to the script before any installed program of that
  // name.
  process.env['PATH'] = `${tools}${delimiter}${process.env['PATH']}`
  try {
    // The first run also waits for the usage figures of the subscriptions.
    await road(core, makeRepo().path)
    // Each keeps its own minimum, so the two may come from different rounds.
    let [total, bare] = [Infinity, Infinity]
    for (let round = 0; round < ROUNDS; round += 1) {
      const { path } = makeRepo()
      const untouched = join(makeFolder(), 'copy')
      // Copied before the task runs, for the task changes the repository.
      cpSync(path, untouched, { recursive: true })
      const trace = join(untouched, 'trace')
      // Git processes inherit this and write their events to the file. It is set for the timed
      // road alone, so the later replay is not traced.
      process.env['GIT_TRACE2_EVENT'] = trace
      const start = performance.now()
      await road(core, path)
      total = Math.min(total, performance.now() - start)
      delete process.env['GIT_TRACE2_EVENT']

      const commands = tracedCommands(trace)
      // The trace lies inside the copy and has to go before `git add -A` could pick it up.
      rmSync(trace)
      rmSync(path, { recursive: true })
      // The copy moves to the original path, because the recorded commands name that path as their
      // directory.
      renameSync(untouched, path)
      bare = Math.min(bare, timeOf(commands))
    }
    const many = await tenAtOnce(core)
    return [
      { name: 'road of one task with instant agents', value: total, unit: 'ms' },
      { name: 'road of one task beside its bare git commands', value: total / bare, unit: 'times' },
      { name: 'ten tasks at once in one repository', value: many.total, unit: 'ms' },
      { name: 'ten tasks at once: longest pause of the core', value: many.longestPause, unit: 'ms' },
    ]
  } finally {
    await core.close()
  }
}

async function road(core: Core, folder: string): Promise<void> {
  const { statusText } = await core.run(folder, 'Work', { crossFamilyReview: false })
  // `Fine` is the summary in the script's verdict. Any other ending throws, so a task that broke
  // off early cannot pass for a fast one.
  if (statusText !== 'Reviewer approved: Fine') throw new Error(`The task ended otherwise: ${statusText}`)
}

async function tenAtOnce(core: Core): Promise<{ readonly total: number; readonly longestPause: number }> {
  const project = core.project(makeRepo().path, { crossFamilyReview: false })
  const delays = monitorEventLoopDelay({ resolution: 1 })
  const start = performance.now()
  delays.enable()
  const ids = Array.from(
    { length: 10 },
    (_, n) => createTask({ projectId: project.id, title: `${n}`, description: '' }).id,
  )
  await Promise.all(ids.map((id) => tasks.start(id)))
  await Promise.all(ids.map((id) => core.settled(id)))
  delays.disable()
  // The histogram counts in nanoseconds: 12,000,000 become 12 ms.
  return { total: performance.now() - start, longestPause: delays.max / 1e6 }
}

interface GitCommand {
  readonly args: readonly string[]
  readonly cwd: string
}

/** What git was asked to do, without the commands that it starts itself. */
function tracedCommands(trace: string): readonly GitCommand[] {
  // The arguments come with `start` and the directory with a later `def_repo`, so the session id
  // joins the two. A command that never opens a repository is left out.
  const args = new Map<string, readonly string[]>()
  const commands: GitCommand[] = []
  for (const line of readFileSync(trace, 'utf8').trim().split('\n')) {
    const { event, sid, argv = [], worktree = '' } = JSON.parse(line) as TraceEvent
    // Git joins the id of a child to that of its parent with a slash.
    if (sid.includes('/')) continue
    // Drops the program name, which the replay supplies itself.
    if (event === 'start') args.set(sid, argv.slice(1))
    else if (event === 'def_repo') commands.push({ args: args.get(sid) ?? [], cwd: worktree })
  }
  return commands
}

interface TraceEvent {
  readonly event: string
  readonly sid: string
  readonly argv?: readonly string[]
  readonly worktree?: string
}

/** Runs them again on the repository as it was. The few that name a commit of the first time fail after the same start. */
function timeOf(commands: readonly GitCommand[]): number {
  const start = performance.now()
  for (const { args, cwd } of commands) {
    // The agent's own write is no git command and is missing from the trace. Without this line the
    // replayed `add -A` would find nothing new to stage.
    if (args.includes('add') && args.includes('-A')) appendFileSync(join(cwd, 'work.txt'), 'work\n')
    spawnSync('git', args, { cwd })
  }
  return performance.now() - start
}
