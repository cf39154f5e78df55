import { isRecord } from '../../../shared/json.ts'
import { abortableFetch } from '../../base/abortableFetch.ts'
import type { AssistantToolResult, AssistantToolsContext } from './context.ts'

const TIMEOUT_MS = 60_000

/**
 * Hands a call on to the core. Never fails, and never asks twice: whoever gets no answer can't know whether the call has
 * changed something.
 */
export async function callBridge(
  { url, token, tools }: AssistantToolsContext,
  name: string,
  args: unknown,
): Promise<AssistantToolResult> {
  if (!(tools as readonly string[]).includes(name)) return refusal('forbidden', 'Tool is not allowed')
  try {
    const response = await abortableFetch(`${url}/v1/tools/${name}`, {
      method: 'POST',
      headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
      body: JSON.stringify(args),
      redirect: 'error',
      signal: AbortSignal.timeout(TIMEOUT_MS),
    })
    // Refusals come with a status of their own, and say as much as any other answer.
    const answer: unknown = await response.json()
    if (isResult(answer)) return answer
  } catch {
    // Told below.
  }
  return refusal(
    'internal',
    'Bridge connection failed; outcome may be uncertain. Inspect state before further action. Do not automatically retry mutations.',
  )
}

export function refusal(code: string, message: string): AssistantToolResult {
  return { ok: false, error: { code, message } }
}

function isResult(answer: unknown): answer is AssistantToolResult {
  if (!isRecord(answer)) return false
  return answer['ok'] === true || (answer['ok'] === false && typeof asMessage(answer['error']) === 'string')
}

function asMessage(error: unknown): unknown {
  return isRecord(error) ? error['message'] : undefined
}
