/*
 * Works out what an action would do at this moment, for the user to approve. `describeAction`
 * picks a describer by kind; each one checks that the action is possible, reads the current state,
 * and gives `description` two things: the facts that the approval rests on, and the lines to show.
 * What stands only in the lines may change without touching those facts, so moving a value between
 * the two changes what an approval covers. Commits and pushes also add `approved`, a compact text
 * of exactly what git is to find. An action that can't be carried out throws and gets no
 * description.
 */
import { basename, dirname, isAbsolute, join, relative } from 'node:path'
import { dateAndTime } from '../../../shared/localTime.ts'
import { getDeployCommand } from '../../../shared/repoSettings.ts'
import { describeSchedule as scheduleSummary } from '../../../shared/scheduleSpec.ts'
import { withoutLogins } from '../../../shared/texts.ts'
import type { ChatSchedule, Task, TaskResult } from '../../../shared/types.ts'
import { canonicalPath, entryAt, projectPath } from '../../base/paths.ts'
import { assertProjectSandbox } from '../../commands/shell.ts'
import { getChatSchedule } from '../../db/chatSchedules.ts'
import { getProject } from '../../db/projects.ts'
import { type Hook, hooksFor } from '../../git/hooks/check.ts'
import { listedChanges, OTHERS_STAGED } from '../../git/listedChanges.ts'
import { operationInProgress } from '../../git/mainCheckout.ts'
import { undecidedConflicts } from '../../git/openConflicts.ts'
import { readRawChanges } from '../../git/rawChanges.ts'
import { isNested } from '../../git/repos.ts'
import { failureText, pathOf, readGit, splitNul } from '../../git/run.ts'
import { taskContent } from '../../git/taskDiff.ts'
import { assertRepoFile, resolveRepo } from '../../operations/repos.ts'
import {
  assertTaskInProject,
  hasOwnWorktree,
  taskRepo,
  validateTaskWorktree,
  worksInPlace,
} from '../../operations/tasks/access.ts'
import { foreseeRefusal, resultsToCome } from '../../operations/tasks/changes.ts'
import { isRunning } from '../../orchestration/control.ts'
import type { ActionOf, TypedAction } from './actions.ts'
import { type ApprovalDescription, description, oneLine, quoted } from './description.ts'
import { type GitSnapshot, gitState } from './gitState.ts'
import { refusalText } from './landingText.ts'
import { describeMcpAction } from './mcpAction.ts'
import { type PushUpdate, pushPlan } from './pushPlan.ts'

/** Also once the user has committed the files by hand. */
export class NothingToCommit extends Error {
  override readonly name = 'NothingToCommit'
}

type TaskAction = ActionOf<'task_apply' | 'task_copy_to_main' | 'task_discard' | 'task_remove'>

/** What an action would do now, and the state that it rests on. Changes nothing. */
export async function describeAction(projectId: string, action: TypedAction): Promise<ApprovalDescription> {
  switch (action.kind) {
    case 'command':
      return describeCommand(projectId, action)
    case 'repo_commit':
      return describeCommit(projectId, action)
    case 'repo_push':
      return describePush(projectId, action)
    case 'repo_deploy':
      return describeDeploy(projectId, action)
    case 'task_apply':
    case 'task_copy_to_main':
    case 'task_discard':
    case 'task_remove':
      return describeTaskAction(projectId, action)
    case 'mcp_add':
    case 'mcp_enable':
    case 'mcp_disable':
      return describeMcpAction(projectId, action)
    case 'schedule_activate':
      return describeSchedule(projectId, action)
  }
}

export function describeSchedule(projectId: string, action: ActionOf<'schedule_activate'>): ApprovalDescription {
  const schedule = getChatSchedule(action.scheduleId)
  // A missing schedule has no `projectId`, so it fails the first comparison just like one of
  // another project. Past this check the schedule exists and still waits for approval.
  if (schedule?.projectId !== projectId || schedule.status !== 'pending_approval') {
    throw new Error('Schedule is unavailable for approval')
  }
  const { title, prompt, mode, spec, nextRunAt } = schedule
  // The conversation that it came up in may have been deleted.
  return description({ action, title, prompt, mode, spec, nextRunAt }, [
    quoted(title),
    quoted(prompt),
    ...scheduleTimes(schedule),
    `Mode: ${mode}`,
  ])
}

export function scheduleTimes({ spec, nextRunAt }: ChatSchedule): readonly string[] {
  // Compared with null and not by truthiness, so a time of 0 would still be shown. Without a next
  // run the line is left out.
  const next = nextRunAt === null ? [] : [`Next run: ${dateAndTime(nextRunAt)}`]
  return [`When: ${scheduleSummary(spec)}`, ...next]
}

/** The real folder that a command works in, from its place in the project. */
export function commandCwd(projectId: string, cwd: string): string {
  if (isAbsolute(cwd)) throw new Error('Command cwd must be relative to the project')
  // An empty `cwd` stands for the project's own folder. `performAction` resolves the path again
  // through this same function, so the card and the run follow one rule.
  return canonicalPath(projectPath(getProject(projectId).path, cwd || '.'))
}

function describeCommand(projectId: string, action: ActionOf<'command'>): ApprovalDescription {
  const cwd = commandCwd(projectId, action.cwd)
  assertProjectSandbox()
  const writeRoot = canonicalPath(getProject(projectId).path)
  // Both resolved paths are among the facts, beside the action: if a link in the path leads
  // elsewhere later, the description differs even though the command is the same.
  return description({ action, cwd, writeRoot }, [
    quoted(action.command),
    '',
    `Working directory: ${cwd}`,
    `Writable project: ${writeRoot}`,
    `Timeout: ${action.timeoutSec}s`,
    "Shell writes are restricted to this project and the system temp dirs (/tmp, $TMPDIR), excluding kIVO's private temp data. Execution requires an available project sandbox. File contents are not bound by this approval.",
  ])
}

async function describeCommit(projectId: string, action: ActionOf<'repo_commit'>): Promise<ApprovalDescription> {
  const { repo, message, files: paths } = action
  const { abs, nested } = resolveRepo(projectId, repo)
  // A repeated path makes the set smaller than the list: `a, a` gives 1 against 2.
  if (new Set(paths).size !== paths.length) throw new Error('Duplicate commit paths')
  for (const path of paths) {
    assertRepoFile(projectId, repo, path)
    // A link counts by its own text, also when it leads nowhere.
    const place = join(projectPath(abs, dirname(path)), basename(path))
    // Checked by the path relative to this repository. A file in a nested one belongs to that
    // one's history and has to be committed there.
    if (isNested(relative(abs, place), nested)) throw new Error('Commit path belongs to a nested repository')
    // An entry that doesn't exist isn't a folder, so a deleted file passes and its deletion can be
    // committed.
    if (isFolder(place)) throw new Error('Commit paths must name individual files')
  }
  const { cwd, branch, index, status } = await gitState(abs, [])
  if (status === '') throw new NothingToCommit('Nothing to commit: the repository has no changes.')
  // An entry is two status letters, a space and the path: " M src/a.ts" gives "src/a.ts" once
  // three characters are cut. The whole entries are kept as well, for the bare old names. The
  // index adds tracked files without changes, so that they aren't reported as ignored.
  const entries = splitNul(status)
  // Of a renamed file the old name stands alone.
  const known = new Set([
    ...entries,
    ...entries.map((entry) => entry.slice('XY '.length)),
    ...splitNul(index).map(pathOf),
  ])
  const unknown = paths.filter((path) => !known.has(path))
  if (unknown.length > 0) throw new Error(`Git ignores these files, or they don't exist: ${unknown.join(', ')}`)
  // Asked for the whole repository, not just for the listed paths: an open conflict in an unlisted
  // file stops the commit too.
  const undecided = (await undecidedConflicts(abs)).map(({ path }) => path)
  if (undecided.length > 0) {
    const others = 'The user can stage a file by itself that is right as it is.'
    throw new Error(`Conflicts are open in ${undecided.join(', ')}. Resolve them first. ${others}`)
  }
  const [{ changes, state }, hooks] = await Promise.all([listedChanges(abs, paths), hooksFor(abs, 'commit')])
  const changed = readRawChanges(changes).map(({ path }) => path)
  // Differs from the check above: the repository has changes here, but none in the listed files.
  // One unchanged file among changed ones is let through.
  if (changed.length === 0) throw new NothingToCommit('Nothing to commit: the listed files have no changes.')
  // The commit may bring nothing that the action doesn't name. With `a` listed and changes in `a`
  // and `b`, the error asks for `b` as well.
  const others = changed.filter((path) => !paths.includes(path))
  if (others.length > 0) throw new Error(`${OTHERS_STAGED} List them as well: ${others.join(', ')}`)
  const operation = operationInProgress(abs) ?? null
  // Other files may go on changing, and be staged and committed: this commit brings the same.
  const described = description({ action, cwd, branch, operation, changes: state, hooks }, [
    `Branch: ${branchName(branch)}`,
    ...(operation ? [`Becomes part of the ${operation} that is in progress.`] : []),
    'Commit message:',
    quoted(message),
    'Exact paths:',
    ...paths.map((path) => quoted(oneLine(path))),
    'Staged / unstaged / untracked status:',
    { list: statusLines(status) },
    'Commit hooks may have broader effects.',
    ...hookLines(hooks),
  ])
  // Holds the branch and the state of the listed changes, without the general status. An edit to
  // some other file therefore alters the list on the card but not this text. Without a branch, the
  // state stands alone.
  return { ...described, approved: `${branch ?? ''}${state}` }
}

function hookLines(hooks: readonly Hook[]): readonly string[] {
  // Several hooks can share a name, which is shown once. The full list, not the names, goes into
  // the facts.
  const names = new Set(hooks.map(({ name }) => name))
  return names.size > 0 ? [`Hooks that run: ${[...names].join(', ')}`] : []
}

async function describePush(projectId: string, action: ActionOf<'repo_push'>): Promise<ApprovalDescription> {
  const { abs } = resolveRepo(projectId, action.repo)
  const cwd = canonicalPath(abs)
  const plan = await pushPlan(cwd)
  // Git marks a ref that is up to date with "=". With two push addresses, one of them behind, the
  // push still goes ahead; it stops only if no address would get anything.
  if (plan.updates.every(({ flag }) => flag === '=')) {
    throw new Error(`Nothing to push: ${withoutLogins(plan.remote)} has all commits of ${plan.branch} already.`)
  }
  const hooks = await hooksFor(cwd, 'push')
  const settings = splitNul(await readGit(cwd, ['config', '--null', '--list']))
  // These go into the facts but not into the lines: a changed push address or credential helper
  // makes a different description, even if the commits are the same.
  const config = settings.filter((entry) => decidesPush(entry, plan.remote))
  const described = description({ action, cwd, config, plan, hooks }, [
    `Push branch: ${plan.branch}`,
    `Remote: ${withoutLogins(plan.remote)}`,
    `Upstream: ${plan.upstream ?? '(none)'}`,
    ...plan.updates.flatMap(describeUpdate),
    ...plan.submodules.flatMap(({ path, commits }) => [
      `Submodule pushed too: ${path}`,
      'Outgoing commits:',
      { list: commits || '(none)' },
      '',
    ]),
    ...hookLines(hooks),
  ])
  return { ...described, approved: plan.updates.map(asHooksRead).join('') }
}

/** Where a push goes, and by which programs. What it brings stands in the plan; programs and new branches write much else. */
function decidesPush(setting: string, remote: string): boolean {
  // Git lists a setting as its key, a line break and the value, with section and variable names in
  // lower case. The `\n` makes the `core` names match whole, while the other groups match by
  // prefix, such as "push.default".
  return (
    setting.startsWith(`remote.${remote}.`) ||
    /^(?:push|url|http|credential|protocol|ssh)\.|^core\.(?:sshcommand|gitproxy|askpass|hookspath)\n/.test(setting)
  )
}

/** Git tells its hook of each update in this form, after the local name. */
function asHooksRead({ sourceOid, target, targetOid }: PushUpdate): string {
  // Git writes a missing side as zeros, as many as an object id has digits: 40 with SHA-1, 64 with
  // SHA-256. The length is taken from the side that exists, so a new branch ends in zeros and a
  // deletion begins with them.
  const none = '0'.repeat((sourceOid ?? targetOid ?? '').length)
  return `${sourceOid ?? none} ${target} ${targetOid ?? none}\n`
}

function describeUpdate({ url, source, target, sourceOid, targetOid, flag, commits, removed }: PushUpdate) {
  return [
    `Remote URL: ${withoutLogins(url)}`,
    `Refspec: ${source}:${target}`,
    `Source: ${sourceOid ?? '(delete)'}`,
    `Target: ${targetOid ?? '(new ref)'}`,
    'Outgoing commits:',
    { list: commits || '(none)' },
    ...(flag === '+' ? ['FORCED PUSH. Commits that it removes from the remote:', { list: removed || '(none)' }] : []),
    '',
  ]
}

async function describeDeploy(projectId: string, action: ActionOf<'repo_deploy'>): Promise<ApprovalDescription> {
  const { abs, repoPath } = resolveRepo(projectId, action.repo)
  const command = getDeployCommand(getProject(projectId).settings.deployCommands, repoPath)
  if (command.trim() === '') throw new Error('No deploy command configured')
  // The whole snapshot is among the facts, unlike for a commit: a deploy script may read any file,
  // so a new HEAD or a changed status counts.
  const current = await gitState(abs)
  return description({ action, command, current }, [
    quoted(command),
    `Working directory: ${current.cwd}`,
    `HEAD: ${current.head?.trim() ?? '(unborn)'}`,
    'Worktree / index status:',
    { list: statusLines(current.status) },
    'Deploy scripts may have effects beyond these files.',
  ])
}

async function describeTaskAction(projectId: string, action: TaskAction): Promise<ApprovalDescription> {
  const task = assertTaskInProject(action.taskId, projectId)
  const strategy = getProject(projectId).settings.applyStrategy
  // Only landings can be refused beforehand. A discard or removal has no need to fit into the main
  // checkout.
  if (action.kind === 'task_apply' || action.kind === 'task_copy_to_main') {
    const refused = await foreseeRefusal(task, action.kind === 'task_apply' ? 'apply' : 'copy', action)
    if (refused) throw new Error(refusalText(refused))
  }
  const { source, target } = await taskCheckouts(task, action)
  // `source` is null when there is no worktree to read, and this check is what lets `contentOf`
  // rely on the worktree path.
  const { stat, tree } = source ? await contentOf(task, action) : { stat: '(no worktree changes)', tree: null }
  const results = (source && !throwsAway(action) ? await resultsToCome(task) : []).map(resultLine).join('\n')
  const { title, description: text, mode, repo, branch, worktreePath, attachments } = task
  // Where the card lies on the board, and what else happens in the main checkout, changes nothing of this.
  const card = { title, mode, repo, branch, worktreePath, isRunning: isRunning(task.id) }
  // Throwing away rests on the content alone, and a removal also on the task's text and
  // attachments, since they go with it. A landing rests on where it goes and by which strategy
  // too. Of the target only folder and branch count, so other edits there don't matter.
  const state = throwsAway(action)
    ? { tree, goesToo: action.kind === 'task_remove' ? { text, attachments } : null }
    : { tree, stat, results, into: target && [target.cwd, target.branch], strategy }
  // The exact run state is only shown; the facts hold just whether the task is running. Kinds
  // without a `stash` field show `false`.
  return description({ action, card, ...state }, [
    quoted(task.title),
    `Branch: ${task.branch ?? '(none)'}`,
    `Run state: ${task.runState}`,
    `Worktree: ${source?.cwd ?? '(none)'}`,
    ...(throwsAway(action) || !target ? [] : [`Into branch: ${branchName(target.branch)}`]),
    `Strategy: ${strategy}`,
    `Stash: ${'stash' in action && action.stash}`,
    'Changes:',
    { list: stat },
    ...(results === '' ? [] : ['Results that git ignores:', { list: results }]),
    'Worktree status:',
    { list: source ? statusLines(source.status) : '' },
  ])
}

function resultLine({ path, files, place = path, former, left }: TaskResult): string {
  // Notes depend on undefined, so a count of 0 is still shown. A `path` of "out" with 3 files and
  // `former` "out-1" gives "out · files: 3 · the earlier one goes to out-1".
  const notes = [
    ...(files === undefined ? [] : [`files: ${files}`]),
    ...(former === undefined ? [] : [`the earlier one goes to ${former}`]),
    ...(left === undefined ? [] : [`not brought: ${left}`]),
  ]
  return oneLine([place, ...notes].join(' · '))
}

/** What a landing brings and a discard throws away, wherever main is by now. */
async function contentOf(task: Task, action: TaskAction): Promise<{ readonly stat: string; readonly tree: unknown }> {
  const worktree = task.worktreePath!
  const reading = taskContent(taskRepo(task), worktree, task.branch)
  // For a landing a failed comparison passes on as an error, since nobody could tell what would
  // arrive. For the rest, the error text takes the place of the changes and a snapshot of the
  // worktree that of the tree.
  if (!throwsAway(action)) return reading
  // What can't be compared can still be thrown away.
  return reading.catch(async (error) => ({ stat: failureText(error), tree: await gitState(worktree) }))
}

function throwsAway({ kind }: TaskAction): boolean {
  return kind === 'task_discard' || kind === 'task_remove'
}

interface TaskCheckouts {
  readonly source: GitSnapshot | null
  readonly target: GitSnapshot | null
}

async function taskCheckouts(task: Task, action: TaskAction): Promise<TaskCheckouts> {
  // Two cases have no checkouts to read: a task that works in place, whatever the action, and one
  // without its own worktree that is thrown away. A worktree path would contradict both, hence the
  // error.
  if (worksInPlace(task) || (throwsAway(action) && !hasOwnWorktree(task))) {
    if (task.worktreePath) throw new Error('Task worktree has no repository binding')
    return { source: null, target: null }
  }
  const { abs } = resolveRepo(task.projectId, task.repo || '.')
  // Comes before the worktree is read below, so that no state is taken from one that fails the
  // validation.
  await validateTaskWorktree(task)
  const target = await gitState(abs, [])
  // A landing task may have no worktree path: then `source` is null while `target` is set, and the
  // card says that there are no worktree changes.
  return { source: task.worktreePath ? await gitState(task.worktreePath, []) : null, target }
}

function branchName(ref: string | null): string {
  // "refs/heads/main" with a line break after it gives "main". Other refs keep their full name,
  // and null gives "(none)".
  return ref?.trim().replace(/^refs\/heads\//, '') ?? '(none)'
}

function statusLines(status: string): string {
  return splitNul(status).map(oneLine).join('\n')
}

function isFolder(place: string): boolean {
  return entryAt(place)?.isDirectory() ?? false
}
