/*
 * Settles where a task works and gathers what its agents are told about that place. bindTask comes
 * first: it keeps a known repository, takes the only one there is, or leaves the choice to the
 * dispatcher, which may also ask the user or split the task. prepareRun then takes the bound task,
 * checks the rules for guarded tasks, makes the worktree and builds the TaskRun. Loose files are
 * the exception: such a task works in the project folder itself, without worktree, branch or
 * checks. The task as it was before the start is kept apart from the updated one, because only the
 * former tells what earlier work there was.
 */
import { existsSync } from 'node:fs'
import { relative } from 'node:path'
import { getRepoDescription, getVerifyCommands } from '../../../shared/repoSettings.ts'
import { repoScanDepth, WORKSPACE_TARGET } from '../../../shared/settings.ts'
import type { Project, Task } from '../../../shared/types.ts'
import { updateTask } from '../../db/tasks.ts'
import { projectPath } from '../../base/paths.ts'
import { innerRepos, repoRoot, scanRepos, taskTargets, type TaskTargets, USUAL_DEPTH } from '../../git/repos.ts'
import { settleLanded } from '../../git/landing/mergeMain.ts'
import { beganWithout } from '../../git/taskBase.ts'
import { dirtyFiles } from '../../git/mainCheckout.ts'
import { isRepositoryRoot, readGit } from '../../git/run.ts'
import { assertUnlocked } from '../../git/commitAll.ts'
import { validateWorktree } from '../../git/worktrees/validate.ts'
import { createWorktree } from '../../git/worktrees/worktrees.ts'
import { projectToolsEnabled } from '../../toolServers/project/context.ts'
import { settleTask } from '../beside.ts'
import { assertActive, setStatus, writeTask } from '../control.ts'
import { untilRepositoryOpens } from './assistantAtWork.ts'
import { dispatchTask } from './dispatch.ts'
import { isFreshRepo } from './newRepositories.ts'
import { loadProjectContext, projectInstructions, toolsInstructions } from '../../launch/projectContext.ts'
import { innerReposRule, uncommittedRule } from '../prompts/rules.ts'
import { askUser } from '../question.ts'
import { landedNote } from '../prompts/blocks.ts'
import { hasResult, lostSinceLanding } from '../request.ts'
import { detectDefaultVerifyCommands } from '../verification/verificationCommands.ts'
import { isFollowUp, type SystemAppend, type TaskRun, type TaskStart } from '../taskRun.ts'
import type { OrchestratorPlan, RepoContext, RunRequest } from '../types.ts'

/** A task that knows its repository, or that it edits loose files. */
interface BoundTask {
  readonly task: Task
  readonly targets: TaskTargets
  /** The dispatcher's plan, when it chose the repository just now. */
  readonly plan?: OrchestratorPlan | undefined
  /**
   * True only if the dispatcher has had the repository made in this very start. It spares
   * describePlace the look into the repository.
   */
  readonly isNewRepo: boolean
}

/** Binds the task to a repository, unless the user was asked or the task was split into others instead. */
export async function bindTask(
  start: TaskStart,
  titled: Task,
): Promise<BoundTask | 'asked' | { readonly children: readonly Task[] }> {
  const { project } = start
  const { hiddenRepos = [] } = project.settings
  const targets = await taskTargets(project.path, { hidden: hiddenRepos, depth: repoScanDepth(project.settings) })
  const task = await repairBinding(project, titled, targets)
  // A saved dispatch plan sends even a bound task on to dispatchTask, which turns that plan into
  // work. The child of a split arrives here in this state.
  if (task.repo && !task.dispatchPlan) return { task, targets, isNewRepo: false }
  // With a single repository there is nothing to choose, so the dispatcher is not asked.
  if (targets.kind === 'single' && !task.dispatchPlan) {
    return { task: writeTask(task.id, { repo: '.' }), targets, isNewRepo: false }
  }

  const { control, before, request, files } = start
  // The task had a question and was started again without an answer. Its status text still holds
  // that question, and is handed over just as the reason of a failure is.
  const unanswered = before.runState === 'needs_input' && !isFollowUp(start)
  const outcome = await dispatchTask({
    control,
    task,
    project,
    repos: visible(targets),
    request,
    previousFailure: before.runState === 'failed' || unanswered ? (before.statusText ?? undefined) : undefined,
    files,
  })
  // The outcomes are told apart by their shape: a question has needsInput, and only the other two
  // carry split.
  if ('needsInput' in outcome) {
    askUser(task.id, outcome.needsInput)
    return 'asked'
  }
  if (outcome.split) return { children: outcome.children }
  return { task: outcome.task, targets, plan: outcome.plan, isNewRepo: outcome.created }
}

/** Tasks from before there were repositories to choose from have a worktree, but don't say of which repository. */
async function repairBinding(project: Project, task: Task, targets: TaskTargets): Promise<Task> {
  const { repo, worktreePath, branch, appliedCommit } = task
  // Nothing to repair if a repository other than "." is named, or if no worktree, branch or commit
  // shows that the task ever worked in one.
  if ((repo && repo !== '.') || !(worktreePath || branch || appliedCommit)) return task
  // A single repository can be the only owner. Otherwise "." says too little, and the owner has to
  // be found through the worktree.
  if (targets.kind === 'single') return repo ? task : writeTask(task.id, { repo: '.' })

  // Each visible repository is asked whether the worktree with this branch is its own. Without a
  // saved path or branch the list stays empty.
  const owners: string[] = []
  if (worktreePath && branch) {
    requireInProject(project, worktreePath)
    for (const candidate of targets.repos) {
      const found = await validateWorktree(repoRoot(project.path, candidate), worktreePath, branch)
      if (found.ok) owners.push(candidate)
    }
  }
  const [owner] = owners
  // Exactly one owner will do. With none or several, a guess could tie the task to the wrong
  // history, so it fails and leaves things as they are.
  if (owner !== undefined && owners.length === 1) return writeTask(task.id, { repo: owner })
  throw new Error(
    `Resolve task repository failed in ${project.path} for worktree ${worktreePath ?? '(missing)'}: this older task has no valid repository binding. Restore the original repository and registered worktree at their saved paths, then retry. Files and history were kept.`,
  )
}

/** A saved path comes from the database, which a restored backup may have brought from elsewhere. */
export function requireInProject(project: Project, worktree: string): void {
  // The result is dropped, as the call is made for its check alone. With the project in /p, a
  // worktree in /p/a gives "a", while one in /q/a gives "../q/a", which leads out of the project.
  projectPath(project.path, relative(project.path, worktree))
}

/** Prepares the place where the agents work, and all that they are told about it. */
export async function prepareRun(start: TaskStart, found: BoundTask): Promise<TaskRun> {
  const { control, project, before } = start
  const { path: folder, settings } = project
  const bound = inRepository(found)
  // The rules come before the worktree, so a guarded task that breaks them fails before a branch
  // or folder is made for it.
  await checkRules(project, bound)
  const isWorkspace = bound.task.repo === WORKSPACE_TARGET
  const repoPath = isWorkspace ? folder : repoRoot(folder, bound.task.repo)
  // This wait has to come before withWorktree, which is the first to work in the repository with
  // git for this task.
  if (!isWorkspace) await untilRepositoryOpens(control, bound.task.id, repoPath)
  const task = isWorkspace ? bound.task : await withWorktree(start, bound.task, repoPath)
  // Preparing the worktree can take a while, and the user may have stopped the task meanwhile. By
  // now the worktree is stored, so stopping here does not lose track of it.
  assertActive(control)

  // Only a task on loose files has no worktree after the steps above, unless it kept one from
  // before. It works in the project folder.
  const cwd = task.worktreePath ?? folder
  const folderContext = await loadProjectContext(folder)
  const repoContext = repoPath === folder ? folderContext : await loadProjectContext(repoPath)
  // These lookups don't depend on each other and run side by side. For loose files there is no
  // repository to ask, so fixed values stand in.
  const [inner, uncommitted, earlier] = await Promise.all([
    isWorkspace ? [] : innerRepos(repoPath, repoScanDepth(settings)),
    isWorkspace ? [] : dirtyFiles(repoPath),
    isWorkspace
      ? ({ earlierWork: 'in place', beganWithout: undefined, landedNote: '' } as const)
      : findEarlierWork(before, start.request, repoPath, cwd),
  ])
  const rules = [innerReposRule(inner), uncommittedRule(repoPath, uncommitted)]
  // Called for each agent with its own provider and tools. The rules about inner repositories and
  // uncommitted files follow the instructions in either case, and empty parts are filtered out so
  // that no blank paragraphs remain.
  const systemAppendFor: SystemAppend = ({ provider }, { tools }, includeContract = false) => {
    const instructions = tools
      ? toolsInstructions(folderContext.isGitRepo, includeContract)
      : projectInstructions(provider, repoContext, cwd, repoPath === folder ? undefined : folderContext)
    return [instructions, ...rules].filter(Boolean).join('\n\n')
  }
  const repo = task.repo ?? '.'
  // Checks are on unless they are switched off explicitly, so a project that never set verifyGates
  // has them.
  const gate = !isWorkspace && settings.verifyGates !== false
  return {
    ...start,
    task,
    workers: settings.agents.workers,
    isWorkspace,
    repoPath,
    cwd,
    ...earlier,
    lostSinceLanding: lostSinceLanding(before),
    repoCtx: await describePlace(project, task, bound, repoPath),
    repoDesc: { repo, text: getRepoDescription(settings.repoDescriptions, repo) },
    wantTools: projectToolsEnabled(project),
    systemAppendFor,
    gate,
    checks: gate ? knownChecks(project, repo, cwd) : [],
  }
}

/**
 * Configured commands replace the detected ones entirely; the two lists are not mixed.
 */
function knownChecks({ settings }: Project, repo: string, cwd: string): readonly string[] {
  const configured = getVerifyCommands(settings.verifyCommands, repo)
  return configured.length > 0 ? configured : detectDefaultVerifyCommands(cwd, []).map(({ command }) => command)
}

async function findEarlierWork(
  before: Task,
  { wholeTask }: RunRequest,
  repoPath: string,
  cwd: string,
): Promise<Pick<TaskRun, 'earlierWork' | 'beganWithout' | 'landedNote'>> {
  // This has to be the task from before the start. The updated one has a worktree by now, so even
  // a first start would look like work in place.
  const { id, worktreePath, appliedCommit } = await withFirstCommit(before, repoPath)
  const settled = await settleLanded(repoPath, cwd)
  // Ten characters of the commit hash are kept, both for the card and for the note.
  const landed = settled.landed?.slice(0, 10)
  if (landed !== undefined && settled.isSettled) writeTask(id, { appliedCommit: landed })
  // A worktree outranks a landed commit: a task that has both goes on in place. Only when the
  // worktree is gone and a commit was applied does the work count as being on main.
  const earlierWork = worktreePath !== null ? 'in place' : appliedCommit !== null ? 'on main' : 'none'
  return {
    earlierWork,
    beganWithout: earlierWork === 'on main' ? await beganWithout(cwd, appliedCommit!) : undefined,
    landedNote: landedNote(landed ?? appliedCommit, wholeTask),
  }
}

/** The user may have made a repository of the folder since the task has changed its loose files. */
function inRepository(bound: BoundTask): BoundTask {
  // Only the copy in memory changes here. withWorktree writes the repository together with path
  // and branch, which makes the new binding last.
  const { task, targets } = bound
  const isOutdated = task.repo === WORKSPACE_TARGET && targets.kind === 'single'
  return isOutdated ? { ...bound, task: { ...task, repo: targets.repo } } : bound
}

/** What the task had changed in place came into the repository with its first commit. */
async function withFirstCommit(before: Task, repoPath: string): Promise<Task> {
  // Applies only to a task that worked on loose files and has a result. Others keep the commit
  // they have.
  if (before.repo !== WORKSPACE_TARGET || !hasResult(before)) return before
  const first = ['rev-list', '--max-parents=0', '--abbrev-commit', 'HEAD', '--']
  // The list runs from newest to oldest and holds only commits without a parent. If joined
  // histories gave several, the last line is taken.
  const appliedCommit = (await readGit(repoPath, first)).trim().split('\n').at(-1)!
  return { ...before, appliedCommit: writeTask(before.id, { appliedCommit }).appliedCommit }
}

async function checkRules(project: Project, { task, targets }: BoundTask): Promise<void> {
  const { repo } = task
  if (task.agentGuard) {
    // Neither an unbound task nor loose files nor a hidden repository will do for a guarded task.
    const isBound = repo !== null && repo !== WORKSPACE_TARGET && !project.settings.hiddenRepos?.includes(repo)
    // One that lies inside the project's repository was there first, or the task would not be bound to it.
    const isKnown = isBound && (targets.kind === 'single' || targets.repos.includes(repo))
    if (!isKnown || !(await isRepositoryRoot(repoRoot(project.path, task.repo)))) {
      throw new Error('Guarded workers require an existing project repository and their own task worktree')
    }
    // A task without a branch passes, since its branch is made only afterwards, in withWorktree.
    if (task.branch && !task.branch.startsWith('kivo/')) {
      throw new Error('Guarded workers require an kivo/ task branch')
    }
  }
}

async function withWorktree({ control, project }: TaskStart, task: Task, repoPath: string): Promise<Task> {
  setStatus(task.id, 'Preparing worktree…')
  const { worktreePath } = task
  if (worktreePath) requireInProject(project, worktreePath)
  if (worktreePath && task.branch) {
    // What an earlier run left behind is settled before the worktree is handed to createWorktree.
    // The folder may be missing even though its path is saved, so it is checked for a lock only if
    // it exists.
    await settleTask({ task, repoPath, cwd: worktreePath })
    if (existsSync(worktreePath)) await assertUnlocked(worktreePath)
  }
  // The saved path and branch go along so that an existing worktree can be used again. Both are
  // null on a first start.
  const binding = { path: worktreePath, branch: task.branch }
  const { path, branch } = await createWorktree(repoPath, task.id, task.title, binding, control.startedAt)
  // Stored for a stopped task too: whoever discards or starts it next must find what was made.
  return updateTask(task.id, { repo: task.repo, worktreePath: path, branch })
}

async function describePlace(
  project: Project,
  { repo, branch }: Task,
  { targets, isNewRepo }: BoundTask,
  repoPath: string,
): Promise<RepoContext | undefined> {
  if (repo === WORKSPACE_TARGET) {
    // Also those in which no task may work: whoever doesn't know of them takes their files for loose ones.
    const found = await scanRepos(project.path, Math.max(USUAL_DEPTH, repoScanDepth(project.settings)))
    return { repo, branch: null, others: [...new Set([...found, ...(project.settings.hiddenRepos ?? [])])] }
  }
  // For the project's own root there are no neighbours to tell about, so the agents get no
  // description of the place.
  if (repo === null || repo === '.') return undefined
  const others = visible(targets).filter((path) => path !== repo)
  return { repo, branch, others, isNew: isNewRepo || (await isFreshRepo(repoPath)) }
}

/**
 * Gives both kinds of targets the same form: a single repository becomes a list of one.
 */
function visible(targets: TaskTargets): readonly string[] {
  return targets.kind === 'single' ? [targets.repo] : targets.repos
}
