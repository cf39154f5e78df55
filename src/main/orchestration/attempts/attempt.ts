import { AGENT_RUNTIMES } from '../../../shared/programs/index.ts'
import { cut } from '../../../shared/texts.ts'
import type { AgentConfig, AgentRole, RunStatus, StoredEvent, Task } from '../../../shared/types.ts'
import { getAdapter } from '../../launch/adapters.ts'
import type { AgentListener, AgentResult } from '../../agents/contract.ts'
import { privateFiles } from '../../agents/privateFiles.ts'
import { getProject } from '../../db/projects.ts'
import { setRunAccount } from '../../db/runs.ts'
import { processTurn } from '../../base/processTurns.ts'
import { activeAccountId } from '../../accounts/store.ts'
import { label, roleTitle } from '../agentNames.ts'
import { type AttemptMetrics, newMetrics, prepareLaunch } from './attemptLaunch.ts'
import { assertActive, interruptWorker, setStatus } from '../control.ts'
import { CancelledError } from '../errors.ts'
import { ReviewDeliveryUnsupportedError } from '../../review/errors.ts'
import { type OpenRun, openRun } from './openRun.ts'
import { watchWorkspaceGit } from '../../launch/projectContext.ts'
import type { AgentAttemptOptions, PipelineControl, PromptKind } from '../types.ts'

/** One agent's attempt as it ended, well or not. */
export interface Attempt {
  readonly res: AgentResult
  readonly runId: string
  /** The agent went on in an earlier session. */
  readonly resumed: boolean
  /** The user interrupted the worker by steering. */
  readonly interrupted?: true
  /** The agent never began: no session, no word, no tool call. */
  readonly silent: boolean
  /** It has used tools, and may have changed files. */
  readonly worked: boolean
}

const TOOL_STATUS_MS = 800
/** Of the line that a card shows while agents are at work. */
export const MAX_STATUS_CHARS = 160

const ACTIVITIES: Readonly<Record<PromptKind, string>> = {
  orchestrator: 'planning',
  dispatcher: 'planning',
  planner: 'writing the plan',
  worker: 'working',
  reviewer: 'reviewing',
  imageGenerator: 'generating images',
}

/** Runs one agent once. An agent that fails is a result; whatever keeps it from running is an error. */
export async function runOnce(
  control: PipelineControl,
  task: Task,
  role: AgentRole,
  agent: AgentConfig,
  options: AgentAttemptOptions,
): Promise<Attempt> {
  assertActive(control)
  const run = openRun(task, role, agent)
  const who = `${options.promptKind === 'planner' ? 'Planner' : roleTitle(role)} · ${label(agent)}`
  const atWork = `${who} is ${ACTIVITIES[options.promptKind]}…`
  const metrics = newMetrics(options)
  const files = privateFiles()
  const heard: Heard = { sessionId: options.resumeSessionId ?? null, silent: true }
  let exitCode: number | null = null
  let workspaceWarning: (() => string | undefined) | undefined
  try {
    const accountId = accountOf(agent, options)
    setRunAccount(run.id, accountId)
    if (heard.sessionId) run.change({ cliSessionId: heard.sessionId })
    for (const note of [options.note, role === 'imageGenerator' ? noBitmaps(agent) : undefined]) if (note) run.log(note)
    setStatus(task.id, atWork)
    if (options.cwd === getProject(task.projectId).path) workspaceWarning = watchWorkspaceGit(options.cwd)

    const launch = await prepareLaunch({ control, task, role, agent, options, run, accountId, metrics, files })
    await processTurn()
    assertActive(control)
    heard.sessionId = launch.resumeSessionId ?? null
    metrics.outcome = 'process_failed'
    const process = getAdapter(agent.provider).run(
      launch,
      listener(control, task, run, { who, atWork }, options.cwd, metrics, heard),
    )
    control.current = process
    control.currentRole = role
    interruptWorker(control)
    const res = await process.result

    exitCode = res.exitCode
    heard.sessionId = res.sessionId ?? heard.sessionId
    const cancelled = res.cancelled || control.cancelled
    metrics.outcome = cancelled ? 'cancelled' : res.isError ? 'failed' : 'succeeded'
    const ended = {
      res: { ...res, sessionId: heard.sessionId },
      runId: run.id,
      resumed: metrics.resumed,
      worked: metrics.toolEventCount > 0,
    }
    if (!cancelled) return { ...ended, silent: heard.silent }
    if (control.interrupted && !control.cancelled) return { ...ended, silent: heard.silent, interrupted: true }
    throw new CancelledError()
  } catch (error) {
    if (control.cancelled || error instanceof CancelledError) metrics.outcome = 'cancelled'
    if (error instanceof ReviewDeliveryUnsupportedError) error.runId = run.id
    throw error
  } finally {
    control.current = null
    control.currentRole = null
    control.interrupted = false
    files.removeAll()
    run.change({ status: statusOf(metrics), endedAt: Date.now(), exitCode, cliSessionId: heard.sessionId })
    run.record(closed(metrics))
    const warning = workspaceWarning?.()
    if (warning) run.log(warning)
  }
}

/** What the agent has told of itself so far. */
interface Heard {
  sessionId: string | null
  silent: boolean
}

const SIGNS_OF_LIFE: ReadonlySet<string> = new Set(['session', 'text', 'thinking', 'tool'])

function listener(
  control: PipelineControl,
  task: Task,
  run: OpenRun,
  { who, atWork }: { readonly who: string; readonly atWork: string },
  cwd: string,
  metrics: AttemptMetrics,
  heard: Heard,
): AgentListener {
  let toolShownAt = -Infinity
  let waiting = false
  const show = (text: string): void => {
    if (!control.cancelled) setStatus(task.id, cut(text, MAX_STATUS_CHARS))
  }
  return (event) => {
    if (event.type === 'status') {
      waiting = true
      return show(`${who} · ${event.text}`)
    }
    if (SIGNS_OF_LIFE.has(event.type)) {
      heard.silent = false
      if (waiting) show(atWork)
      waiting = false
    } else if (event.type === 'stderr' && heard.silent && event.text.trim() !== '') {
      // A tool that waits for a login says so here, and nothing else.
      waiting = true
      show(`${who} · ${event.text.trim().split('\n').at(-1)}`)
    }
    if (event.type === 'tool') {
      metrics.toolEventCount++
      const input = withinFolder(event.input, cwd)
      run.record({ ...event, input })
      const now = performance.now()
      if (now - toolShownAt <= TOOL_STATUS_MS) return
      toolShownAt = now
      return show(`${who} · ${event.name} ${input}`)
    }
    run.record(event)
    if (event.type === 'session') {
      heard.sessionId = event.sessionId
      run.change({ cliSessionId: event.sessionId })
    }
  }
}

/** Names files as seen from the agent's folder. On macOS agents also name the system's temporary folder without "/private". */
function withinFolder(input: string, cwd: string): string {
  return input.replaceAll(`${cwd}/`, '').replaceAll(`${cwd.replace(/^\/private\//, '/')}/`, '')
}

/** The subscription account that an attempt runs under. A session belongs to the account that began it. */
function accountOf({ provider }: AgentConfig, { resumeSessionId, accountId }: AgentAttemptOptions): string | null {
  if (provider === 'openrouter') return null
  return (resumeSessionId && accountId) || activeAccountId(provider)
}

function noBitmaps(agent: AgentConfig): string | undefined {
  const { noBitmaps: reason } = AGENT_RUNTIMES[agent.provider]
  return reason && `${label(agent)} ${reason}`
}

function statusOf({ outcome }: AttemptMetrics): RunStatus {
  return outcome === 'succeeded' || outcome === 'cancelled' ? outcome : 'failed'
}

/** What the agent is known to have received counts only when it has answered. */
function closed({ images, ...metrics }: AttemptMetrics): StoredEvent {
  const deliveryConfirmed = metrics.outcome === 'succeeded'
  const confirmedImages = deliveryConfirmed && images.length > 0 ? { confirmedImages: images } : {}
  return { ...metrics, deliveryConfirmed, ...confirmedImages }
}
