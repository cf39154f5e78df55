/*
 * Works out what one attempt hands to its agent and fills in the attempt's metrics on the way.
 * Guard, worker tools and project tools come first, because they settle the context mode and the
 * launch policy. Those go into a digest of what the session must know, which is compared with the
 * digest stored for the session's earlier attempt. The result decides how a review is delivered
 * and whether the prompt continues or starts over. `metrics` and `files` belong to the caller and
 * are changed in place, so they hold whatever was reached when a step throws.
 */
import { existsSync } from 'node:fs'
import { isImageAttachment } from '../../../shared/attachmentTypes.ts'
import { isRecord, present } from '../../../shared/json.ts'
import { WORKSPACE_TARGET } from '../../../shared/settings.ts'
import type { AgentConfig, AgentRole, AttemptMetricsEvent, Project, Task } from '../../../shared/types.ts'
import type { AgentRunOptions, LaunchProfile } from '../../agents/contract.ts'
import type { PrivateFiles } from '../../agents/privateFiles.ts'
import { getProject } from '../../db/projects.ts'
import { latestSessionAttempt, type SessionAttempt, sessionCost } from '../../db/runs.ts'
import { findTask } from '../../db/tasks.ts'
import { canonicalPath } from '../../base/paths.ts'
import { mcpRunMessage, resolveMcpForRun } from '../../mcp/inject.ts'
import {
  buildProjectToolsContext,
  type ProjectToolsContext,
  projectToolsScript,
  writeProjectToolsContext,
} from '../../toolServers/project/context.ts'
import { listTools } from '../../toolServers/project/tools.ts'
import { assertActive } from '../control.ts'
import {
  digest,
  type ImageFingerprint,
  imageFingerprints,
  type LaunchPolicy,
  newImages,
  prepareEffectiveContext,
  resolveLaunchPolicy,
  type WrittenSnapshot,
} from '../../launch/launchPolicy.ts'
import type { OpenRun } from './openRun.ts'
import { loadProjectContext } from '../../launch/projectContext.ts'
import { deliverReview } from '../../review/reviewDelivery.ts'
import { prepareTaskGuard } from './taskGuard.ts'
import type { AgentAttemptOptions, PipelineControl, PromptKind, PromptMode } from '../types.ts'
import { prepareWorkerTools } from './workerTools.ts'

/** Changes whenever a session that was told the old way must be told everything again. */
const PROMPT_VERSION = 'context-2'

/** The figures of one attempt. Some are known only once its preparation has come that far. */
export interface AttemptMetrics {
  readonly type: 'attempt_metrics'
  readonly version: 1
  readonly promptVersion: string
  readonly promptKind: PromptKind
  contextMode: 'project-tools' | 'inline'
  readonly toolProfile: LaunchProfile
  resumed: boolean
  readonly standsIn: boolean
  /**
   * Lengths are those of JavaScript strings, so they count UTF-16 units, not bytes or tokens.
   */
  promptChars: number
  systemAppendChars: number
  outputSchemaChars: number
  /**
   * Counts what goes out with the prompt. A worker that continues gets just its unseen images, so
   * this can be lower than the number of images in the options.
   */
  imageCount: number
  toolEventCount: number
  outcome: 'preparation_failed' | 'process_failed' | 'succeeded' | 'failed' | 'cancelled'
  /** Of everything that a resumed session must already know. */
  contextDigest?: string
  /**
   * Covers the prompt and the image fingerprints of this one attempt, while `contextDigest` leaves
   * the prompt out and can therefore match from one attempt to the next.
   */
  stateDigest?: string
  /** Only while the project tools are attached. */
  projectToolSchemaChars?: number
  /** The images that the attempt was to receive. */
  images: readonly ImageFingerprint[]
}

/**
 * Begins with the values of an attempt that got nowhere: if the preparation throws, the outcome
 * already reads `preparation_failed`. `resumed` is provisional here, as prepareLaunch sets it
 * again from the briefing.
 */
export function newMetrics({
  promptKind,
  launchProfile,
  resumeSessionId,
  standsIn = false,
}: AgentAttemptOptions): AttemptMetrics {
  return {
    type: 'attempt_metrics',
    version: 1,
    promptVersion: PROMPT_VERSION,
    promptKind,
    contextMode: 'inline',
    toolProfile: launchProfile,
    resumed: Boolean(resumeSessionId),
    standsIn,
    promptChars: 0,
    systemAppendChars: 0,
    outputSchemaChars: 0,
    imageCount: 0,
    toolEventCount: 0,
    outcome: 'preparation_failed',
    images: [],
  }
}

interface LaunchPreparation {
  readonly control: PipelineControl
  readonly task: Task
  readonly role: AgentRole
  readonly agent: AgentConfig
  readonly options: AgentAttemptOptions
  readonly run: OpenRun
  /** Null for hosted models. */
  readonly accountId: string | null
  /** Filled in as far as the preparation comes. */
  readonly metrics: AttemptMetrics
  /** Takes everything that must go when the attempt ends. */
  readonly files: PrivateFiles
}

/** Decides all that the agent is given. The order matters: each step depends on what the earlier ones found. */
export async function prepareLaunch(preparation: LaunchPreparation): Promise<AgentRunOptions> {
  const { control, task, role, agent, options, run, accountId, metrics, files } = preparation
  const { cwd, launchProfile, readOnly, jsonSchema, webSearch } = options
  const { provider, model } = agent
  const project = getProject(task.projectId)

  const guard = task.agentGuard ? await prepareTaskGuard(task, cwd, provider, launchProfile, readOnly) : undefined
  // Each cleanup is handed over as soon as it exists, so that a later step that throws leaves
  // nothing unregistered.
  if (guard) files.add(guard.cleanup)

  const workerTools = prepareWorkerTools(project, task, agent, options, files)
  // What was asked for and what was set up can differ, so everything below goes by the returned
  // `useTools` and `contextMode`, not by `wantProjectTools`.
  const context = await prepareEffectiveContext({
    provider,
    wantProjectTools: options.wantProjectTools,
    findScript: projectToolsScript,
    buildSnapshot: () => writeSnapshot(project, task, role, options),
    resolveMcp: (projectTools) =>
      resolveMcpForRun({
        projectId: project.id,
        readOnly,
        provider,
        agent: task.agentGuard,
        ...workerTools.servers,
        ...(projectTools ? { projectTools } : {}),
      }),
  })
  files.add(context.cleanup)
  const { useTools, contextMode, mcpServers, mcpAgentAllowed } = context
  // A failed snapshot does not end the attempt. It is logged, and the run goes on in the mode that
  // the context reports.
  if (context.snapshotFailed) run.log(`Built-in project tools unavailable for this run: ${context.snapshotError}`)
  // Stands after the registration of `context.cleanup`, so that stopping here still leaves the
  // context's files on the list of things to remove.
  assertActive(control)
  const servers = mcpRunMessage({ servers: mcpServers, skipped: context.mcpSkipped, agentAllowed: mcpAgentAllowed })
  if (servers) run.log(servers)

  // A guarded task has `codexApps` switched off, whatever the project's settings say.
  const policy = resolveLaunchPolicy(provider, launchProfile, {
    useTools,
    codexApps: task.agentGuard ? false : project.settings.codexApps,
    webSearch,
    effort: options.effort,
    tier: agent.tier,
  })
  // Must be set before digestContext, which reads the mode from the metrics. Otherwise a run with
  // project tools would be digested with the initial 'inline'.
  metrics.contextMode = contextMode
  metrics.contextDigest = await digestContext(preparation, project, policy)

  const previous = previousAttempt(preparation)
  // A session counts as up to date if its last attempt ran under the same account and confirmed a
  // prompt with this very digest. Without an earlier attempt this is false.
  const compatible =
    previous !== null && previous.accountId === accountId && knowsContext(previous, metrics.contextDigest)

  // Needs both the review context and the decision about inlining. If either is missing,
  // `delivery` is empty and adds neither a note nor a packet.
  const delivery =
    options.reviewContext && options.reviewInline
      ? await deliverReview(options.reviewContext, {
          role,
          provider,
          useTools,
          compatible,
          requestedRange: options.reviewRange,
          inline: options.reviewInline,
          fixInline: options.reviewFixInline,
        })
      : {}
  if (delivery.packet) files.add(delivery.packet.cleanup)

  const { images = [], documents = [] } = options
  // Has to come before `brief`, which compares these fingerprints with those the session has
  // confirmed.
  metrics.images = await imageFingerprints(images, task.attachments)
  const briefing = brief(preparation, previous, compatible, {
    tools: useTools,
    ...(delivery.note === undefined ? {} : { review: delivery.note }),
    ...(previous ? { documents: documentsSince(previous, task, documents) } : {}),
  })
  // Uses the mode that the briefing settled on, so that the system text and the prompt agree on
  // whether this is a continuation.
  const instructions = [options.systemAppendFor(agent, briefing.mode), ...workerTools.instructions]
  const systemAppend = instructions.filter((text) => text !== '').join('\n\n')
  const readablePaths = [
    ...new Set([...(options.readablePaths ?? []), ...briefing.readable, ...documents, ...workerTools.readablePaths]),
  ]

  // The briefing may have given up the session named in the options, as it does for a reviewer
  // whose context has changed.
  metrics.resumed = Boolean(briefing.resumeSessionId)
  metrics.stateDigest = digest({ prompt: briefing.prompt, fingerprints: metrics.images })
  metrics.promptChars = briefing.prompt.length
  metrics.systemAppendChars = systemAppend.length
  metrics.outputSchemaChars = jsonSchema ? JSON.stringify(jsonSchema).length : 0
  metrics.imageCount = briefing.images.length
  if (context.snapshot) metrics.projectToolSchemaChars = JSON.stringify(listTools(context.snapshot)).length

  // Empty text, empty lists and a null account become undefined, so that an unused option looks
  // like one that was not set.
  return {
    cwd,
    model,
    prompt: briefing.prompt,
    profile: policy.profile,
    readOnly,
    images: briefing.images,
    resumeSessionId: briefing.resumeSessionId,
    ...(briefing.resumeSessionId ? { toldCostUsd: sessionCost(task.id, briefing.resumeSessionId) } : {}),
    ...present({
      guard,
      jsonSchema,
      webSearch,
      imageGeneration: options.imageGeneration,
      systemAppend: systemAppend || undefined,
      readablePaths: readablePaths.length > 0 ? readablePaths : undefined,
      referenceFiles: delivery.packet && [delivery.packet.file],
      accountId: accountId ?? undefined,
      codexApps: policy.codexApps,
      effort: policy.effort,
      skipProjectDocs: policy.skipProjectDocs,
      mcpServers: mcpServers.length > 0 ? mcpServers : undefined,
      agentAllowedMcp: mcpAgentAllowed.length > 0 ? mcpAgentAllowed : undefined,
    }),
  }
}

/** What the project tools tell the agent, as things stand now: the task may have been given its repository just before. */
async function writeSnapshot(
  project: Project,
  task: Task,
  role: AgentRole,
  { cwd, planInstructions, acceptanceCriteria, reviewContext }: AgentAttemptOptions,
): Promise<WrittenSnapshot<ProjectToolsContext>> {
  // Falls back to the task in hand if its row is gone.
  const current = findTask(task.id) ?? task
  // True for a named repository other than the project root and the whole workspace. With repo
  // 'api' and `cwd` equal to the project's path, the agent does not stand in 'api', so
  // `currentRepo` is passed as null.
  const elsewhere = current.repo !== null && current.repo !== '.' && current.repo !== WORKSPACE_TARGET
  const snapshot = await buildProjectToolsContext(project, {
    cwd,
    currentRepo: cwd === project.path && elsewhere ? null : current.repo,
    task: current,
    role,
    ...present({ planInstructions, acceptanceCriteria, review: reviewContext }),
  })
  // The snapshot is returned along with what was written, since prepareLaunch measures the tool
  // schemas from it.
  return { snapshot, ...writeProjectToolsContext(snapshot) }
}

/** The order of the fields is part of the digest, which must be the same after a restart. */
async function digestContext(
  { task, role, agent, options, accountId, metrics }: LaunchPreparation,
  project: Project,
  policy: LaunchPolicy,
): Promise<string> {
  const { cwd, promptKind, repoCtx, repoDesc } = options
  const rootContext = await loadProjectContext(project.path)
  // A worktree may hold other project instructions than the root, so both go into the digest. In
  // the project's own folder one load serves for both.
  const localContext = cwd === project.path ? rootContext : await loadProjectContext(cwd)
  // A change in one of these fields, such as a new title or another model, gives another digest,
  // and the session is told everything again.
  return digest({
    task: task.id,
    title: task.title,
    original: task.description,
    cwd: canonicalPath(cwd),
    repo: task.repo,
    branch: task.branch,
    others: repoCtx?.others ?? [],
    role,
    promptKind,
    provider: agent.provider,
    model: agent.model,
    accountId,
    version: PROMPT_VERSION,
    mode: metrics.contextMode,
    rootContext,
    localContext,
    repoDesc: repoDesc ?? null,
    codexApps: policy.codexApps ?? null,
    agentGuard: task.agentGuard,
  })
}

function previousAttempt({ task, role, agent, options, run }: LaunchPreparation): SessionAttempt | null {
  const { resumeSessionId } = options
  if (!resumeSessionId) return null
  // Looks under the same task, role, provider and model, and passes the present run's id because
  // its row was created before this point.
  return latestSessionAttempt(task.id, role, agent.provider, agent.model, resumeSessionId, run.id)
}

/** An attempt that was interrupted may never have read its prompt. */
function knowsContext({ metrics }: SessionAttempt, contextDigest: string): boolean {
  // Missing metrics fail the first test, so an attempt without a record counts as knowing nothing.
  return (
    metrics?.['deliveryConfirmed'] === true &&
    metrics['promptVersion'] === PROMPT_VERSION &&
    metrics['contextDigest'] === contextDigest
  )
}

function documentsSince({ run }: SessionAttempt, task: Task, documents: readonly string[]): readonly string[] {
  // The comparison is strict: for a run that started at 100, a file created at 100 is left out and
  // one created at 101 is kept. Files that are no longer on disk, or not among this attempt's
  // documents, are dropped as well.
  return task.attachments
    .filter((file) => !isImageAttachment(file) && file.createdAt > run.startedAt)
    .map(({ path }) => path)
    .filter((path) => documents.includes(path) && existsSync(path))
}

interface Briefing {
  readonly prompt: string
  readonly mode: PromptMode
  readonly images: readonly string[]
  /** Images that the agent may look at again. */
  readonly readable: readonly string[]
  /**
   * Null starts a new session, even if the options named one.
   */
  readonly resumeSessionId: string | null
}

/** What this agent must be told, given what its session already knows. */
function brief(
  { task, role, options, metrics }: LaunchPreparation,
  previous: SessionAttempt | null,
  compatible: boolean,
  base: PromptMode,
): Briefing {
  const { images = [], promptFor, freshPromptFor = promptFor, resumeSessionId = null } = options
  // The session has read the task already, so it gets just the images it has not confirmed. The
  // full set stays readable for a second look.
  if (role === 'worker' && compatible) {
    const unseen = newImages(images, metrics.images, confirmedImages(previous?.metrics), task.attachments)
    const mode = { ...base, continuation: true, images: unseen }
    return { prompt: promptFor(mode), mode, images: unseen, readable: images, resumeSessionId }
  }
  if (role === 'worker' || role === 'reviewer') {
    // An earlier review would colour the new one; a worker's own session is worth keeping, whatever it has missed.
    const resumed = role === 'worker' || compatible ? resumeSessionId : null
    // `fresh` tells whether the session is new too. A worker that missed something keeps its
    // session and gives `fresh: false`; a reviewer in the same position loses its session and
    // gives `fresh: true`. Both are then written to with `freshPromptFor`.
    const knowledge = compatible ? { continuation: true } : { fresh: resumed === null }
    const mode = { ...base, images, ...knowledge }
    const prompt = (compatible ? promptFor : freshPromptFor)(mode)
    return { prompt, mode, images, readable: [], resumeSessionId: resumed }
  }
  // The remaining roles resume whatever session they were given, with the ordinary prompt and all
  // images, whether it is compatible or not.
  const mode = { ...base, images }
  return { prompt: promptFor(mode), mode, images, readable: [], resumeSessionId }
}

function confirmedImages(metrics: AttemptMetricsEvent | undefined): readonly ImageFingerprint[] {
  const images = metrics?.['confirmedImages']
  // Stored metrics are untyped. Anything but an array gives an empty list, so no image counts as
  // confirmed.
  return Array.isArray(images) ? (images.filter(isRecord) as unknown as readonly ImageFingerprint[]) : []
}
