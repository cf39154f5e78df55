/*
 * Gets the images made that a plan asks for, commits them, and returns the prompt block that tells
 * the worker which ones exist. The requests are split by what is on disk: a usable file is kept,
 * and an image generator agent gets the rest, except paths that imageTarget refuses. Disk and git
 * are asked again after the run, so the result rests on files found and not on the agent's reply.
 * A workspace task skips the git steps. Failures are logged on the task's run, while a
 * cancellation passes through.
 */
import { existsSync } from 'node:fs'
import { dirname, join, relative, sep } from 'node:path'
import { WORKSPACE_TARGET } from '../../../shared/settings.ts'
import { errorText } from '../../../shared/texts.ts'
import type { AgentConfig, Task } from '../../../shared/types.ts'
import { getProject } from '../../db/projects.ts'
import { canonicalPath, inside, projectPath, targetAt } from '../../base/paths.ts'
import { repoRoot } from '../../git/repos.ts'
import { trackIgnored, untrackedOf } from '../../git/tracking.ts'
import { commitAll } from '../../git/commitAll.ts'
import { assertWorktree } from '../../git/worktrees/validate.ts'
import { assertActive, logOnLatestRun } from '../control.ts'
import { CancelledError } from '../errors.ts'
import { runAgent } from '../attempts/runAgent.ts'
import { generatedImagesBlock } from '../prompts/blocks.ts'
import { imageGeneratorPrompt } from '../prompts/imageGenerator.ts'
import type { AgentAttemptOptions, ImageRequest, PipelineControl, RepoContext } from '../types.ts'

interface ImageGeneration {
  readonly control: PipelineControl
  readonly task: Task
  readonly generator: AgentConfig
  /** The task's worktree, or the project folder of a workspace task. */
  readonly cwd: string
  readonly requests: readonly ImageRequest[]
  readonly repoCtx: RepoContext | undefined
  readonly systemAppendFor: AgentAttemptOptions['systemAppendFor']
  readonly wantProjectTools: boolean
}

/**
 * Has the images made that a plan asks for and that are not there yet, and tells the worker which ones it can use.
 * Whatever goes wrong costs the task its images and nothing else; only a stop ends the run.
 */
export async function generateImages(generation: ImageGeneration): Promise<string> {
  const { control, task, cwd, requests, repoCtx } = generation
  // Looks at the disk on each call, so the calls before the run, after it and after the commit can
  // give different answers.
  const savedPaths = (): readonly string[] =>
    requests.map(({ path }) => path).filter((path) => isSaved(imageTarget(cwd, path, repoCtx)))

  // Git follows no links.
  const placeOf = (path: string): string => relative(canonicalPath(cwd), canonicalPath(join(cwd, path)))

  const before = savedPaths()
  // A refused path is left out here, so the agent is not asked for it, yet it still shows up under
  // "Missing images" below.
  const wanted = requests.filter(({ path }) => !before.includes(path) && imageTarget(cwd, path, repoCtx) !== null)
  const orTell = async (step: () => Promise<void>): Promise<void> => {
    try {
      await step()
    } catch (error) {
      // Both signs of a stop are tested, because a step that is cut short may fail with some other
      // error while the control is already cancelled.
      if (control.cancelled || error instanceof CancelledError) throw error
      logOnLatestRun(task.id, `Image generation failed: ${errorText(error)}`)
    }
  }
  let lost: readonly string[] = []
  // A failed run does not skip the git steps below: images that were finished before the failure
  // are still committed and offered.
  if (wanted.length > 0) await orTell(() => runGenerator(generation, wanted))
  if (task.repo !== WORKSPACE_TARGET) {
    await orTell(async () => {
      const places = savedPaths().map(placeOf)
      await requireWorktree(generation)
      // Has its own orTell inside the outer one, so that a failure to track ignored files is
      // logged and the commit and the check for untracked files still happen.
      await orTell(() => trackIgnored(cwd, places))
      // With nothing wanted no commit is made, but the tracking and the check still cover images
      // that were there before.
      if (wanted.length > 0) await commitAll(cwd, `kivo: generate images for ${task.title}`)
      // What git does not know goes with the worktree.
      lost = await untrackedOf(cwd, places)
    })
  }

  // Requests keep the path as written, while "lost" holds places with links resolved, so each path
  // is converted before the two are compared.
  const saved = savedPaths().filter((path) => !lost.includes(placeOf(path)))
  const missing = requests.map(({ path }) => path).filter((path) => !saved.includes(path))
  logOnLatestRun(task.id, `Generated images: ${listed(saved)}\nMissing images: ${listed(missing)}`)
  return generatedImagesBlock(requests, saved)
}

async function runGenerator(generation: ImageGeneration, wanted: readonly ImageRequest[]): Promise<void> {
  const { control, task, generator, cwd, repoCtx, systemAppendFor, wantProjectTools } = generation
  if (task.repo !== WORKSPACE_TARGET) await requireWorktree(generation)
  await runAgent(control, task, 'imageGenerator', generator, {
    cwd,
    promptKind: 'imageGenerator',
    launchProfile: 'image',
    wantProjectTools,
    promptFor: () => imageGeneratorPrompt(task, wanted, repoCtx),
    systemAppendFor,
    readOnly: false,
    imageGeneration: true,
    repoCtx,
  })
  // A stop during the agent's run has to surface here, before the caller goes on to commit.
  assertActive(control)
}

function requireWorktree({ task, cwd }: ImageGeneration): Promise<void> {
  return assertWorktree(repoRoot(getProject(task.projectId).path, task.repo), cwd, task.branch)
}

/** Where a requested image may be saved; null for a place that the task must not write to. */
export function imageTarget(cwd: string, path: string, context: RepoContext | undefined): string | null {
  // Paths that can't be resolved or that leave the folder end as null like other refusals, so
  // callers need only one test.
  try {
    const target = projectPath(cwd, path)
    const root = canonicalPath(cwd)
    const canonical = canonicalPath(target)
    // Slashes on every platform, to match the form in which "others" names repositories. Letter
    // case is ignored for ".git" because some file systems treat ".GIT" as the same folder.
    const place = relative(root, canonical).split(sep).join('/')
    if (place.split('/').some((segment) => segment.toLowerCase() === '.git')) return null
    if (context?.repo === WORKSPACE_TARGET) {
      // Both the written path and its resolved place are compared: with "link" leading to "api",
      // "link/sun.png" becomes "api/sun.png" and is refused. The added slash keeps
      // "apiary/sun.png" apart from "api".
      const named = [path, place]
      if (context.others.some((repo) => named.some((name) => name === repo || name.startsWith(`${repo}/`)))) return null
      // Climbs from the image's folder towards the root and so also finds repositories that
      // "others" does not list. For "other/sun.png" it meets "other/.git" at the first step.
      for (let folder = dirname(canonical); inside(root, folder); folder = dirname(folder)) {
        if (existsSync(join(folder, '.git'))) return null
      }
    }
    return target
  } catch {
    return null
  }
}

function isSaved(target: string | null): boolean {
  // An empty file counts as not made, so it is requested again and never offered to the worker.
  const found = target === null ? undefined : targetAt(target)
  return found !== undefined && found.isFile() && found.size > 0
}

function listed(paths: readonly string[]): string {
  return paths.join(', ') || '(none)'
}
