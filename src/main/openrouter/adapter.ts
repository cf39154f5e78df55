/*
 * Runs a hosted model for one agent request and turns failures into an `AgentResult` instead of a
 * rejection. Each run gets its own AbortController; cancelling just fires its signal, and the
 * result still arrives through `run`. There the checks go in order: image generation, guard, key,
 * model metadata, capabilities. Only then does the loop take over, with the same metadata and
 * signal.
 */
import { errorText } from '../../shared/texts.ts'
import type { AgentAdapter, AgentListener, AgentResult, AgentRunOptions, LaunchProfile } from '../agents/contract.ts'
import { toldFailure } from '../agents/failure.ts'
import { isGuardedRun, safeListener } from '../agents/run.ts'
import { requireRuntimeGuardCompatibility } from '../agentGuard/admission.ts'
import { validateCapabilities } from './capabilities.ts'
import { modelMetadata } from './catalog.ts'
import { credential, openKey } from './connection.ts'
import { refusalBy, runOpenRouter } from './loop.ts'

const STOPPED = 'Stopped by you.'
/** Somebody sits before them and waits, and wants to hear soon that nothing will come. */
const AWAITED: ReadonlySet<LaunchProfile> = new Set(['title', 'chat', 'agent'])
const BRIEF_WAIT_MS = 10_000
const WEB_ADDRESS = /https?:\/\/\S/i

/** Hosted models. They have no tool of their own: the core gives them files, a shell and MCP servers. */
export const openRouterAdapter: AgentAdapter = {
  provider: 'openrouter',
  run: (options, onEvent) => {
    const stopped = new AbortController()
    return { result: run(options, safeListener(onEvent), stopped.signal), cancel: () => stopped.abort() }
  },
}

/** Never rejects: a run that can't begin has failed. */
async function run(options: AgentRunOptions, emit: AgentListener, signal: AbortSignal): Promise<AgentResult> {
  // `cancelled` is read when the result is made, so an abort during an earlier await still shows
  // in it.
  const failed = (errorMessage: string, error?: unknown): AgentResult => {
    const told = toldFailure('openrouter', errorMessage, refusalBy(error))
    const nothing = { sessionId: null, finalText: '', structured: null }
    return { exitCode: 1, ...nothing, isError: true, cancelled: signal.aborted, ...told }
  }
  try {
    if (options.imageGeneration) {
      throw new Error(
        'OpenRouter API does not support native image generation. Requested images will be reported as missing.',
      )
    }
    if (isGuardedRun(options)) {
      await requireRuntimeGuardCompatibility('openrouter', options.profile ?? 'agent')
      if (!options.guard) throw new Error('Agent guard is required for writing agent runs')
    }
    await requireKey()
    const isAwaited = AWAITED.has(options.profile ?? 'agent')
    // A run without a profile counts as 'agent' and so waits 10 seconds at most. Other profiles
    // pass no limit of their own.
    const patience = isAwaited ? { maxWaitMs: BRIEF_WAIT_MS } : {}
    const metadata = await modelMetadata(options.model, { signal, onEvent: emit, ...patience })
    // The metadata may still arrive after an abort; without this check the run would go on to the
    // loop.
    if (signal.aborted) return failed(STOPPED)
    const { jsonSchema, images = [], profile, webSearch, prompt } = options
    validateCapabilities(metadata, { images, tools: profile !== 'title', ...(jsonSchema ? { jsonSchema } : {}) })
    // This is only a notice: the run goes on, and just the prompt is searched for an address.
    if (webSearch && WEB_ADDRESS.test(prompt)) {
      emit({
        type: 'system',
        text: 'OpenRouter runs have no native web search or URL fetching. Workers can still use curl; read-only roles cannot open URLs.',
      })
    }
    return await runOpenRouter({ options, metadata, onEvent: emit, signal })
  } catch (error) {
    // An abort can surface as any error. Looking at the signal first reports it as stopped, with
    // no stderr event.
    if (signal.aborted) return failed(STOPPED)
    const text = errorText(error) || 'OpenRouter could not start.'
    emit({ type: 'stderr', text })
    return failed(text, error)
  }
}

async function requireKey(): Promise<void> {
  if (!(await hasKey())) {
    throw new Error('OpenRouter key missing or secure storage unavailable. Add a key in OpenRouter settings.')
  }
}

/** A store that can't be read has none. */
async function hasKey(): Promise<boolean> {
  try {
    // The key has to be opened before `credential` reads it. A throw from either ends as false, so
    // the user gets the message of `requireKey`.
    await openKey()
    return credential() !== null
  } catch {
    return false
  }
}
