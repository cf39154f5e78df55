/*
 * Carries out one role of a task by trying agents along a chain until one answers or the walk ends
 * in failure. runAgent gathers the candidates and hands the chain to walkFallbacks, which calls
 * back into attemptFrom for a try and into switchAgent for a change of agent. These callbacks
 * share one mutable `Walk`, whose options are rewritten between tries: a spent session is dropped,
 * notes for the timeline pile up, and the prompt is extended for a worker's successor. Inside one
 * step, attemptFrom may also repeat the same agent in a fresh session or pass over one that can't
 * receive the review.
 */
import {
  exhaustionKey,
  isUsedUp,
  fallbackChain,
  firstFallbackIndex,
  nextFallbackIndex,
} from '../../../shared/fallback.ts'
import { dateAndTime } from '../../../shared/localTime.ts'
import { cut } from '../../../shared/texts.ts'
import type { AgentConfig, AgentProvider, AgentRole, Task } from '../../../shared/types.ts'
import {
  checkRuntimeGuardCompatibility,
  GUARD_UNAVAILABLE_MESSAGE,
  isUnguardedProvider,
} from '../../agentGuard/admission.ts'
import { failureOf, failureReason } from '../../agents/failure.ts'
import { whatHappened } from '../../agents/fallback.ts'
import { cachedQuotaExhausted, cachedQuotaResetAt } from '../../agents/quota.ts'
import { resolveWorkers } from '../../db/workers.ts'
import { getProject } from '../../db/projects.ts'
import { addRunEvent, sessionAccount } from '../../db/runs.ts'
import { getTask } from '../../db/tasks.ts'
import { type AgentAnswer, type AgentSwitch, finalAnswer, walkFallbacks } from '../../launch/fallbackWalk.ts'
import { installedAgents, isInstalled } from '../../launch/installed.ts'
import { canUseOpenRouterModel, openRouterFallbacks } from '../../openrouter/settings.ts'
import { accountExists, activeAccountId, DEFAULT_ACCOUNT_ID } from '../../accounts/store.ts'
import { agentKey, label, roleTitle } from '../agentNames.ts'
import { type Attempt, MAX_STATUS_CHARS, runOnce } from './attempt.ts'
import { setStatus } from '../control.ts'
import { ReviewDeliveryUnsupportedError } from '../../review/errors.ts'
import { canDeliverReview } from '../../review/reviewContext.ts'
import type { AgentAttemptOptions, AgentAttemptResult, PipelineControl } from '../types.ts'

/**
 * Limits the agent's own failure text in the error that `finish` throws; the role and the agent
 * names come on top.
 */
const MAX_ERROR_CHARS = 500

const NO_CAPABLE_REVIEWER_MESSAGE =
  'No available reviewer can read the full review (patch too large to inline and no project tools / verified native read access); worker changes were kept.'

/**
 * Runs a role with the requested agent, or with the next one of its fallback chain that can do it. What one role finds
 * used up, the following roles of the same task don't try again.
 */
export async function runAgent(
  control: PipelineControl,
  task: Task,
  role: AgentRole,
  requested: AgentConfig,
  request: AgentAttemptOptions,
): Promise<AgentAttemptResult> {
  // Comes before anything is chosen or started, so that a run set up as guarded does not go on
  // with a task that has lost its guard.
  if (control.agentGuard && !task.agentGuard) throw new Error('Task protection changed before execution')
  const candidates = await findCandidates(task, role, requested, request)
  const { chain } = candidates
  // Noted before the first agent is picked, so that no attempt is spent on one whose quota is
  // already known to be used up.
  for (const { key, resetsAt } of await cachedQuotaExhausted()) control.exhausted.noteFull(key, resetsAt)
  const start = firstFallbackIndex(chain, control.exhausted)
  const first = chain[start]!
  const options = withSessionAccount(task, requested, request)
  const walk: Walk = {
    ...candidates,
    control,
    task,
    role,
    requested,
    options,
    unableToRead: new Set(),
    usageLimitSeen: false,
    unfinishedWork: false,
    begunAfresh: false,
  }
  // Another agent can come first because the requested one was kept out of the chain, is
  // exhausted, or ranks behind it. The reason becomes the note of the first attempt.
  if (agentKey(first) !== agentKey(requested)) {
    walk.options = withNote(options, substitution(walk, first))
  }

  const end = await walkFallbacks({
    chain,
    exhausted: control.exhausted,
    start,
    // The attempt may end on a later agent than the one at this index, which is why attemptFrom
    // returns the index it really used.
    attempt: (_agent, index) => attemptFrom(walk, index),
    onSwitch: (change, failed) => switchAgent(walk, change, failed.runId),
    skip: cannotRead(walk),
  })
  const { attempt, agent, failure } = end
  const { res, resumed, interrupted } = attempt
  // Returned before `finish` is reached, which would turn an error result into a thrown failure.
  if (interrupted) return { res, agent, resumed, interrupted }
  // When the change was too long for a prompt and the last agent ran out of usage, the error
  // speaks of the reviewers as a whole instead of that one agent.
  if (walk.largeReview && isUsedUp(failure?.kind)) throw await reviewersOutOfUsageError(readers(walk))
  return { ...finish(finalAnswer(end), role, requested), resumed }
}

interface Walk extends Candidates {
  readonly control: PipelineControl
  readonly task: Task
  readonly role: AgentRole
  readonly requested: AgentConfig
  /** What the next attempt is given. An earlier session is for the requested agent alone. */
  options: AgentAttemptOptions
  /** Providers that turned out unable to receive the review. */
  readonly unableToRead: Set<AgentProvider>
  /**
   * Stays set once a limit was met, even if that limit has reset since. afterUnreadableReview uses
   * it to name the cause when nobody is left.
   */
  usageLimitSeen: boolean
  /** The next worker is told that it takes over. */
  unfinishedWork: boolean
  /** An agent has gone on with its own work in a new session. Each reads everything again, and may have to be paid. */
  begunAfresh: boolean
}

/** The attempt of one agent, or of the next one that can receive the review. */
async function attemptFrom(walk: Walk, index: number): Promise<Attempt & { readonly index: number }> {
  const { control, task, role, requested } = walk
  const agent = walk.chain[index]!
  const standsIn = agentKey(agent) !== agentKey(requested)
  const options = { ...(standsIn ? withoutSession(walk.options) : walk.options), standsIn }
  // It stands in the timeline once.
  walk.options = { ...walk.options, note: undefined }
  let attempt: Attempt
  try {
    // The user may have edited the card since the last agent began.
    const begin = (): Promise<Attempt> => runOnce(control, getTask(task.id), role, agent, options)
    // `begin` is passed as a function, so that `beside` can start the attempt at its own moment. A
    // `beside` that returns null or undefined must not have called it, because the attempt is then
    // begun here.
    attempt = await (options.beside?.(begin) ?? begin())
  } catch (error) {
    // Other errors are passed on. For this one the next reader is sought, and
    // afterUnreadableReview ends the recursion by throwing when there is none.
    if (!(error instanceof ReviewDeliveryUnsupportedError)) throw error
    return attemptFrom(walk, await afterUnreadableReview(walk, index, error.runId))
  }
  if (!standsIn || attempt.worked) walk.options = withoutSession(walk.options)
  if (role === 'worker' && attempt.worked) walk.options = forSuccessor(walk)
  // Takes `options` rather than `walk.options`: the question is which session this attempt had,
  // and the line above may just have removed it.
  const message = attempt.interrupted ? undefined : whyAfresh(walk, agent, options, attempt)
  if (message === undefined) return { ...attempt, index }
  // A session that turned out full or gone before any work was done does not count as the one
  // fresh start.
  walk.begunAfresh ||= attempt.worked
  tell(walk, attempt.runId, message)
  walk.options = withNote(walk.options, message)
  // The same agent again, now without a session. That rules out the reasons that need an earlier
  // session, and `begunAfresh` rules out the other one, so the repetition ends.
  return attemptFrom(walk, index)
}

/** Why the same agent could do it in a new session, after it has failed in this one. */
function whyAfresh(
  { begunAfresh }: Walk,
  agent: AgentConfig,
  { resumeSessionId, accountId }: AgentAttemptOptions,
  { res, silent, worked }: Attempt,
): string | undefined {
  if (!res.isError) return undefined
  const { provider } = agent
  const failure = failureOf(res)
  // Allowed once per walk. The first time a session fills up during work there is a message and a
  // new start; the second time undefined is returned and the failure stands.
  if (failure?.kind === 'session full' && worked) {
    return begunAfresh ? undefined : `${label(agent)} can't go on in its session — starting a fresh one`
  }
  // The reasons below all blame an earlier session, so they need an attempt that resumed one.
  if (!resumeSessionId) return undefined
  const earlier = `earlier ${label(agent)} session`
  if (failure?.kind === 'session full') return `The ${earlier} is full — starting a fresh one`
  // Starting anew helps against a usage limit if the session was tied to another account than the
  // active one. On the active account the new session would meet the same limit.
  const isElsewhere = provider !== 'openrouter' && accountId !== undefined && accountId !== activeAccountId(provider)
  if (failure?.kind === 'usage limit' && isElsewhere) {
    return `The subscription account of the ${earlier} is out of usage — starting a fresh session on the active account`
  }
  // Agent programs forget sessions after some weeks, and then fail before they begin.
  return silent && !failure ? `The ${earlier} is gone — starting a fresh one` : undefined
}

/** Whoever takes over from a worker would take its files for what the task began with. */
function forSuccessor(walk: Walk): AgentAttemptOptions {
  const { options, unfinishedWork } = walk
  const { promptFor, freshPromptFor = promptFor, repoPath } = options
  // The note is added once. Otherwise each further worker would wrap the prompt again and repeat
  // it.
  if (unfinishedWork) return options
  walk.unfinishedWork = true
  const inspect = repoPath === undefined ? 'the files' : '`git status` and `git diff`'
  const note = `Note: another agent has begun this work and could not finish it. What it has changed is not committed yet; inspect ${inspect} before continuing.`
  // The fresh prompt is the one to extend: a worker that has worked leaves no session behind, and
  // without a session `brief` chooses `freshPromptFor`.
  return { ...options, freshPromptFor: (mode) => `${freshPromptFor(mode)}\n\n${note}` }
}

async function afterUnreadableReview(walk: Walk, current: number, runId: string | undefined): Promise<number> {
  const { chain, control, unableToRead } = walk
  const agent = chain[current]!
  // Rules out the whole provider, so its other models in the chain are passed over too. It must
  // happen before the search below, whose test reads this set.
  unableToRead.add(agent.provider)
  const next = nextFallbackIndex(chain, control.exhausted, current, Date.now(), cannotRead(walk))
  if (!next) {
    // If a limit was met on the way or still holds for someone in the chain, the error names usage
    // and a reset time. Otherwise nobody was able to read the review.
    const isUsedUp = walk.usageLimitSeen || chain.some((other) => control.exhausted.isExhausted(other))
    throw isUsedUp ? await reviewersOutOfUsageError(readers(walk)) : new Error(NO_CAPABLE_REVIEWER_MESSAGE)
  }
  const { index } = next
  const message = `${label(agent)} can't read the full review — skipping to ${describe(chain[index]!)}`
  tell(walk, runId, message)
  walk.options = withNote(walk.options, message)
  return index
}

function cannotRead({ unableToRead }: Walk): (agent: AgentConfig) => boolean {
  // Looks into the shared set at each call, so a test handed out at the start of the walk also
  // knows the providers added later.
  return ({ provider }) => unableToRead.has(provider)
}

function readers({ chain, unableToRead }: Walk): readonly AgentConfig[] {
  return chain.filter(({ provider }) => !unableToRead.has(provider))
}

function switchAgent(walk: Walk, { from, to, failure, wrapped }: AgentSwitch, runId: string): void {
  walk.usageLimitSeen ||= isUsedUp(failure.kind)
  const failed = `${label(from)} ${whatHappened(failure)}`
  // Matters when the walk has wrapped around to an earlier agent. If a usage limit had kept it
  // out, that limit is said to have reset; after another obstacle it is merely worth a try.
  const reset = isUsedUp(walk.control.exhausted.obstacle(to)?.kind)
    ? `${label(to)} usage limit has reset`
    : `${label(to)} is worth another try`
  tell(walk, runId, `${failed} — ${wrapped ? `${reset}, switching back` : 'switching'} to ${describe(to)}`)
  // The failed run has been told why it was left; this is for the run that follows. If A fails and
  // B is next, A's run ends with "switching to B" and B's note reads "Continuing on B after A …".
  const note = wrapped
    ? `${reset} — switching back from ${label(from)}`
    : `Continuing on ${describe(to)} after ${failed}`
  walk.options = withNote(walk.options, note)
}

function tell({ task, role }: Walk, runId: string | undefined, message: string): void {
  if (runId) addRunEvent(runId, task.id, { type: 'system', text: message })
  // The status is set even without a run to record under. The role's title counts towards the
  // length limit.
  setStatus(task.id, cut(`${roleTitle(role)} · ${message}`, MAX_STATUS_CHARS))
}

/** The answer of the agent that ran last; its error, when it failed, becomes the task's. */
function finish(
  { res, agent }: AgentAnswer,
  role: AgentRole,
  requested: AgentConfig,
): Pick<AgentAttemptResult, 'res' | 'agent'> {
  if (!res.isError) return { res, agent }
  // If A was asked for and B ran last, the error reads "A → B failed". An A that is not installed
  // is left out, as in `substitution`.
  const isOther = agentKey(agent) !== agentKey(requested) && isInstalled(requested)
  const ran = isOther ? `${label(requested)} → ${label(agent)}` : label(agent)
  throw new Error(`${roleTitle(role)} · ${ran} failed: ${cut(failureReason(res), MAX_ERROR_CHARS)}`)
}

interface Candidates {
  /** Never empty. */
  readonly chain: readonly AgentConfig[]
  /** The change is too long for a prompt. */
  readonly largeReview: boolean
  /** What kept an agent out of the chain. */
  readonly obstacle: (agent: AgentConfig) => 'guard' | 'review' | undefined
}

/** Everybody who could do it, in the order of preference. */
async function findCandidates(
  task: Task,
  role: AgentRole,
  requested: AgentConfig,
  request: AgentAttemptOptions,
): Promise<Candidates> {
  const { launchProfile, pinnedAgent = false, wantProjectTools, reviewInline, jsonSchema, images = [] } = request
  // A JSON schema calls for structured output and at least one image for image input. The same
  // requirements filter the OpenRouter models and the installed agents.
  const requirements = { structuredOutput: jsonSchema !== undefined, imageInput: images.length > 0 }
  const possible = fallbackChain(requested, role, (tier) => openRouterFallbacks(tier, requirements), {
    workers: resolveWorkers(getProject(task.projectId).settings.agents.workers),
    canUseOpenRouter: (model) => canUseOpenRouterModel(model, requirements),
    pinned: pinnedAgent,
  })
  const everybody = installedAgents(possible, requirements)

  const unguardable = new Set<AgentProvider>()
  const admit = async (provider: AgentProvider): Promise<void> => {
    if (!(await checkRuntimeGuardCompatibility(provider, launchProfile))) unguardable.add(provider)
  }
  // Asks once per provider and in parallel. Without a guard on the task the set stays empty and
  // keeps nobody out.
  if (task.agentGuard) await Promise.all([...new Set(everybody.map(({ provider }) => provider))].map(admit))
  // Tests for false itself, so a reviewer without a decision about inlining is not taken to have a
  // large review.
  const largeReview = role === 'reviewer' && reviewInline?.inline === false
  // The guard is tested first: an agent that fails on both counts is reported as 'guard', which
  // the choice of error below and `substitution` rely on.
  const obstacle: Candidates['obstacle'] = ({ provider }) => {
    if (unguardable.has(provider)) return 'guard'
    return canDeliverReview(provider, { wantProjectTools, inlineFits: !largeReview }) ? undefined : 'review'
  }

  const chain = everybody.filter((agent) => !obstacle(agent))
  if (chain.length > 0) return { chain, largeReview, obstacle }
  // One agent turned away because of the review is enough for the message about reviewers.
  const guardOnly = everybody.every((agent) => obstacle(agent) === 'guard')
  throw new Error(guardOnly ? GUARD_UNAVAILABLE_MESSAGE : NO_CAPABLE_REVIEWER_MESSAGE)
}

/** A session can be continued only under the account that began it. */
function withSessionAccount(task: Task, agent: AgentConfig, options: AgentAttemptOptions): AgentAttemptOptions {
  const { provider } = agent
  const { resumeSessionId } = options
  if (provider === 'openrouter' || !resumeSessionId) return options
  const recorded = sessionAccount(task.id, provider, resumeSessionId)
  // Undefined and null differ: undefined leaves the options as they are, while null stands for the
  // provider's default account.
  if (recorded === undefined) return options
  const accountId = recorded ?? DEFAULT_ACCOUNT_ID[provider]
  // An account that still exists is fixed for the attempt, even if another one is active by now.
  // If it is gone, the session is given up with it.
  if (accountExists(accountId, provider)) return { ...options, accountId }
  return withNote(
    withoutSession(options),
    `The subscription account of the earlier ${label(agent)} session was removed — starting a fresh session on the active account`,
  )
}

function withoutSession(options: AgentAttemptOptions): AgentAttemptOptions {
  // Both go together, for an account left behind would tie the fresh session to the old
  // subscription.
  const { resumeSessionId: _session, accountId: _account, ...rest } = options
  return rest
}

/** Tells the timeline why the next agent is at work. */
function withNote(options: AgentAttemptOptions, note: string | undefined): AgentAttemptOptions {
  // Notes are gathered one per line, not replaced, until attemptFrom has handed them to an attempt
  // and clears them.
  const notes = [options.note, note].filter(Boolean)
  return { ...options, note: notes.join('\n') || undefined }
}

/** Why the first attempt is not made by the agent that was asked for. Nothing is said of a program that is not there. */
function substitution({ chain, obstacle, control, requested }: Walk, agent: AgentConfig): string | undefined {
  if (!isInstalled(requested)) return undefined
  switch (obstacle(requested)) {
    case 'guard':
      return isUnguardedProvider(agent.provider)
        ? `${describe(requested)} is unavailable — using ${describe(agent)} without a task guard`
        : `Using ${describe(agent)} with a task guard`
    case 'review':
      return `${label(requested)} can't read the full review — using ${describe(agent)}`
    case undefined:
      // Neither guard nor review kept the requested agent out. If the chain begins with another
      // subscription agent, that one was preferred; otherwise the state of the requested agent
      // gives the reason.
      return agentKey(chain[0]!) !== agentKey(requested) && agent.provider !== 'openrouter'
        ? `Subscription available: using ${describe(agent)} instead of ${describe(requested)}`
        : `${label(requested)} ${stateOf(requested, control)} — using ${describe(agent)} instead`
  }
}

function stateOf(agent: AgentConfig, { exhausted }: PipelineControl): string {
  const obstacle = exhausted.obstacle(agent)
  // With no obstacle on record the wording is the same as for a used-up limit.
  if (!obstacle || isUsedUp(obstacle.kind)) return 'is out of usage'
  return obstacle.kind === 'busy' ? 'is busy' : 'is unavailable'
}

async function reviewersOutOfUsageError(reviewers: readonly AgentConfig[]): Promise<Error> {
  // Agents that share an exhaustion key are asked about once. Without a known time the error
  // leaves out the reset instead of naming one.
  const resetsAt = await cachedQuotaResetAt([...new Set(reviewers.map(exhaustionKey))])
  const reset = resetsAt === null ? '' : ` (resets ${dateAndTime(resetsAt)})`
  return new Error(`Reviewers are out of usage${reset}; worker changes were kept.`)
}

function describe(agent: AgentConfig): string {
  if (agent.provider !== 'openrouter') return label(agent)
  // The tier is added if the agent has one, giving "(OpenRouter, tier)" instead of plain
  // "(OpenRouter)".
  return `${label(agent)} (OpenRouter${agent.tier ? `, ${agent.tier}` : ''})`
}
