import type { AgentAdapter, AgentResult } from '../agents/contract.ts'
import { safeListener } from '../agents/run.ts'
import { credential } from './connection.ts'

const NO_KEY = 'OpenRouter key missing or secure storage unavailable. Add a key in OpenRouter settings.'
const NOT_YET = 'OpenRouter models can not work as agents yet.'

/** Hosted models. Nothing gives them tools yet, so that every run ends with that answer. */
export const openRouterAdapter: AgentAdapter = {
  provider: 'openrouter',
  run: (_options, onEvent) => {
    let cancelled = false
    const fail = async (): Promise<AgentResult> => {
      await Promise.resolve()
      const errorMessage = hasKey() ? NOT_YET : NO_KEY
      safeListener(onEvent)({ type: 'stderr', text: errorMessage })
      const nothing = { sessionId: null, finalText: '', structured: null }
      return { exitCode: 1, ...nothing, isError: true, cancelled, errorMessage }
    }
    return { result: fail(), cancel: () => void (cancelled = true) }
  },
}

function hasKey(): boolean {
  try {
    return credential() !== null
  } catch {
    return false
  }
}
