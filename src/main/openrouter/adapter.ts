import type { AgentAdapter, AgentResult } from '../agents/contract.ts'
import { safeListener } from '../agents/run.ts'

const NO_KEY = 'OpenRouter key missing or secure storage unavailable. Add a key in OpenRouter settings.'

/** Hosted models. No key can be stored yet, so that every run ends with that answer. */
export const openRouterAdapter: AgentAdapter = {
  provider: 'openrouter',
  run: (_options, onEvent) => {
    let cancelled = false
    const fail = async (): Promise<AgentResult> => {
      await Promise.resolve()
      safeListener(onEvent)({ type: 'stderr', text: NO_KEY })
      const nothing = { sessionId: null, finalText: '', structured: null }
      return { exitCode: 1, ...nothing, isError: true, cancelled, errorMessage: NO_KEY }
    }
    return { result: fail(), cancel: () => void (cancelled = true) }
  },
}
