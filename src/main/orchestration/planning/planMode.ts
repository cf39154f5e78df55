/*
 * Runs a read-only planner agent over a project and saves its reply as the plan document, with
 * child tasks if the reply requests them. Each pass takes in the messages that arrived so far, and
 * the loop repeats while new ones came during the run. A pass without new messages ends in a
 * question to the user or in settlePlan, which does the writing. There the order matters:
 * attachments and the guard's check are prepared first, then the plan is saved, then children are
 * created, and the task's status is set last.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { extractNeedsInput } from '../../../shared/needsInput.ts'
import { cut } from '../../../shared/texts.ts'
import type { Project, Task, TaskAttachment } from '../../../shared/types.ts'
import { checkGuardPath } from '../../agentGuard/paths.ts'
import { canonicalPath } from '../../base/paths.ts'
import { createCheckpoints, discardCheckpoints } from '../../checkpoints/create.ts'
import { noteWritten } from '../../checkpoints/written.ts'
import { planMarkdown, readDocument, savePlan } from '../../documents/documents.ts'
import { getTask, listTasks } from '../../db/tasks.ts'
import { projectToolsEnabled } from '../../toolServers/project/context.ts'
import { countTasks, createChildTasks, createdTaskList } from './childTasks.ts'
import { assertActive, finishNeedsInput, logOnLatestRun, setStatus } from '../control.ts'
import { runAgent } from '../attempts/runAgent.ts'
import { folderInstructions, loadProjectContext, visibleRepos } from '../../launch/projectContext.ts'
import { planPrompt } from '../prompts/planner.ts'
import { extractTaskRequests } from '../replies.ts'
import { latestWords, wordsOf } from '../request.ts'
import { addFiles, inheritChildAttachments, prepareChildAttachments } from '../taskFiles.ts'
import type { TaskStart } from '../taskRun.ts'
import type { PipelineControl } from '../types.ts'

const MAX_REQUEST_IN_QUESTION = 2000

/** Has a plan document written or revised, and the tasks created that the user wants from it. */
export async function runPlanPipeline(start: TaskStart, task: Task): Promise<void> {
  const { control, project, request, files } = start
  const { settings, path: folder } = project
  const [context, repos] = await Promise.all([loadProjectContext(folder), visibleRepos(project)])

  const savedPlan = await readPlan(project, task)
  const revising = savedPlan !== undefined
  // Moves on with each draft, while savedPlan stays what was on disk at the start. settlePlan
  // needs that older text to tell savePlan which version was revised.
  let existingPlan = savedPlan
  const attachments = request.said.flatMap((message) => message.attachments)
  let feedback = wordsOf(request.said)
  let latest = latestWords(request)
  let planner = settings.agents.orchestrator

  // What the user says while the planner writes makes another pass, so that the saved plan answers it.
  for (;;) {
    // Emptying the queue is what makes the test after the run work: whatever is in it then arrived
    // while the planner was writing.
    const steering = control.steering.splice(0)
    // Leaves out empty parts, so "Add tests" without new messages stays "Add tests", with no blank
    // lines after it.
    const withSteering = (text: string): string =>
      [text, wordsOf(steering)].filter((words) => words !== '').join('\n\n')
    // Feedback grows with every pass, so an earlier wish is not forgotten when a later message
    // starts the planner again.
    feedback = withSteering(feedback)
    latest = withSteering(latest)
    // New files go to both lists: the planner reads from "all", and "followUp" later supplies the
    // extra paths for child tasks.
    addFiles(steering, [files.all, files.followUp])
    attachments.push(...steering.flatMap((message) => message.attachments))
    const currentPlan = existingPlan
    const { res, agent } = await runAgent(control, task, 'orchestrator', planner, {
      pinnedAgent: true,
      cwd: folder,
      promptKind: 'planner',
      launchProfile: 'read-only',
      wantProjectTools: projectToolsEnabled(project),
      // The task and its children are read when the prompt is built, so the planner is told the
      // titles of tasks that exist by then.
      promptFor: (mode) =>
        planPrompt(getTask(task.id), {
          repos,
          repoDescriptions: settings.repoDescriptions,
          followUp: { text: feedback, ...files.followUp },
          existingPlan: currentPlan,
          documentPath: task.documentPath,
          revising,
          createdTasks: listTasks(project.id)
            .filter(({ parentId }) => parentId === task.id)
            .map(({ title }) => title),
          mode,
        }),
      systemAppendFor: folderInstructions(context, folder),
      images: files.all.images,
      documents: files.all.documents,
      readOnly: true,
      webSearch: true,
      ...(latest === '' ? {} : { note: `You: ${latest}` }),
    })
    // Another pass starts with the agent that this run ended with, not with the one from the
    // settings.
    planner = agent

    const question = extractNeedsInput(res.finalText)
    // Tested before the question is handled, since the new message may already answer it.
    if (control.steering.length > 0) {
      const { markdown } = extractTaskRequests(res.finalText)
      // A draft is carried over only if it has text and asks nothing. Otherwise the next pass
      // starts from the plan it had before, and an empty reply can't wipe it out.
      if (!question && markdown.trim() !== '') existingPlan = planMarkdown(markdown)
      continue
    }
    if (question) {
      // The request is repeated below the question, cut to the limit, so that the user still sees
      // what the question is about.
      const request = cut(feedback.trim(), MAX_REQUEST_IN_QUESTION)
      const reminder = request === '' ? '' : `\n\nPlan revision request: ${request}`
      return finishNeedsInput(task.id, question.question + reminder, question.kind)
    }
    // A stopped task must not have its plan written, even if the planner had finished.
    assertActive(control)
    return settlePlan(control, task, project, {
      reply: res.finalText,
      revised: savedPlan ?? '',
      repos,
      extraPaths: [...files.followUp.images, ...files.followUp.documents],
      attachments,
    })
  }
}

/** The plan as it stands; one that was deleted counts as none. */
async function readPlan(project: Project, task: Task): Promise<string | undefined> {
  if (!task.documentPath) return undefined
  try {
    return await readDocument(project, task.documentPath, [task])
  } catch (error) {
    // Only a file that is gone counts as no plan. With other read errors the run fails, or the
    // planner would write a new plan as if none existed.
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw error
  }
}

interface FinishedPlan {
  readonly reply: string
  /** The saved plan that the planner was given, or "". */
  readonly revised: string
  readonly repos: readonly string[]
  /** Files that came with the follow-up, for the tasks made from the plan. */
  readonly extraPaths: readonly string[]
  readonly attachments: readonly TaskAttachment[]
}

async function settlePlan(
  control: PipelineControl,
  task: Task,
  project: Project,
  { reply, revised, repos, extraPaths, attachments }: FinishedPlan,
): Promise<void> {
  const requests = extractTaskRequests(reply)
  // Done before the plan is saved, so that a failure here leaves the document untouched.
  const inherited = requests.tasks ? prepareChildAttachments(task, extraPaths, attachments) : []
  const check = task.agentGuard ? await guardedTarget(project) : undefined
  // Asked again because finding the guarded places takes time in which the user may stop the task.
  assertActive(control)
  const documentPath = savePlan(project, task, requests.markdown, { revised, ...(check ? { check } : {}) })
  // Recorded with the project folder's links resolved, directly after the save and before child
  // tasks can fail.
  await noteWritten(task.id, [join(canonicalPath(project.path), documentPath)])

  let children: readonly Task[] = []
  if (requests.tasks) {
    children = await createChildTasks(task, project, requests.tasks, {
      repos,
      defaultRepo: null,
      bindRepo: false,
      // Lets the creation of tasks notice a stop between its own steps.
      ensureActive: () => assertActive(control),
    })
    for (const child of children) inheritChildAttachments(child.id, inherited, extraPaths)
  }

  const created = children.length === 0 ? '' : ` · Created ${countTasks(children.length)}`
  // The task object still holds the path from before the save. If that was "plans/a.md" and the
  // plan went to "plans/b.md", the status names both, provided the first still exists.
  const earlier = task.documentPath ?? documentPath
  const isKept = earlier !== documentPath && existsSync(join(project.path, earlier))
  const kept = isKept ? ` · ${earlier} was changed meanwhile and stays as it is` : ''
  const statusText = `Plan saved to ${documentPath}${created}${kept}`
  setStatus(task.id, statusText, { documentPath, column: 'done', runState: 'idle' })
  logOnLatestRun(task.id, statusText)
  if (children.length > 0) logOnLatestRun(task.id, `Created tasks:\n${createdTaskList(children)}`)
  // A request that could not be used does not undo the plan. It is saved all the same, and the log
  // says why no tasks followed.
  if (requests.error !== undefined) {
    logOnLatestRun(task.id, `Task request ignored: ${requests.error}. No tasks were created.`)
  }
}

/** A guarded task writes its plan only where a checkpoint can undo it. */
async function guardedTarget(project: Project): Promise<(file: string) => void> {
  // Only the coverage is wanted, that is, which places checkpoints reach. The checkpoints
  // themselves are discarded at once, and the returned check goes on using the coverage.
  const bundle = await createCheckpoints(project)
  await discardCheckpoints(bundle)
  const { coverage } = bundle
  return (file) => {
    // Git commits are switched off for this check, whatever the coverage says, because the spread
    // comes first. A refusal is thrown, with its reason as the message.
    const verdict = checkGuardPath(file, { ...coverage, allowGitCommit: false }, project.path)
    if (!verdict.allow) throw new Error(verdict.reason)
  }
}
