/*
 * Gathers the text, reasoning, tool calls and finish reason of a model's answer, and reads errors
 * and token counts from reply bodies. Chunks and whole replies both go through the first choice
 * and add to the same private state. Nothing resets that state, so each answer needs an assembly
 * of its own.
 */
import { counter } from '../../shared/agentUsage.ts'
import { asRecord, isRecord, listOf, present, textOf, type JsonRecord } from '../../shared/json.ts'
import { mergeReasoningDetails } from './reasoningDetails.ts'
import { ToolCallAssembly, type ToolCall } from './toolCalls.ts'

export interface UsageTokens {
  readonly inputTokens?: number
  readonly outputTokens?: number
  readonly cacheReadTokens?: number
  readonly reasoningTokens?: number
}

export interface Answer {
  readonly content: string
  readonly reasoning: string
  /** The provider's own blocks, which have to go back with the answer as they are. */
  readonly reasoningDetails?: readonly JsonRecord[]
  readonly toolCalls: readonly ToolCall[]
  readonly finishReason: string | null
}

/** Puts an answer together from the chunks of a stream, or from one whole reply. */
export class AnswerAssembly {
  #content = ''
  #reasoning = ''
  #finishReason: string | null = null
  readonly #reasoningDetails: Record<string, unknown>[] = []
  readonly #toolCalls = new ToolCallAssembly()

  addChunk(chunk: unknown): void {
    const choice = this.#choiceOf(chunk)
    // A chunk that carries a whole `message` instead of a `delta` is read the same way; `delta`
    // wins if both are there.
    const delta = asRecord(choice['delta'] ?? choice['message'])
    this.#addTexts(delta)
    for (const piece of listOf(delta['tool_calls'])) this.#toolCalls.add(piece)
  }

  addReply(reply: unknown): void {
    const message = asRecord(this.#choiceOf(reply)['message'])
    this.#addTexts(message)
    this.#toolCalls.addWhole(message['tool_calls'])
  }

  #choiceOf(body: unknown): JsonRecord {
    const choice = firstChoice(body)
    // A later chunk without a reason keeps the earlier one: 'stop' followed by null stays 'stop'.
    this.#finishReason = textOf(choice['finish_reason']) ?? this.#finishReason
    return choice
  }

  #addTexts({ content, reasoning, reasoning_content: otherwise, reasoning_details: details }: JsonRecord): void {
    if (typeof content === 'string') this.#content += content
    // Just one of the two fields is taken, so a thought sent under both names is not added twice.
    // An empty `reasoning` text still wins over the other.
    const thought = typeof reasoning === 'string' ? reasoning : otherwise
    if (typeof thought === 'string') this.#reasoning += thought
    mergeReasoningDetails(this.#reasoningDetails, details)
  }

  get isFinished(): boolean {
    return this.#finishReason !== null
  }

  /**
   * Can be called before the stream has finished: it gives what has come so far, with a null
   * `finishReason`.
   */
  answer(): Answer {
    return {
      content: this.#content,
      reasoning: this.#reasoning,
      ...(this.#reasoningDetails.length > 0 ? { reasoningDetails: this.#reasoningDetails } : {}),
      toolCalls: this.#toolCalls.calls(),
      finishReason: this.#finishReason,
    }
  }
}

function firstChoice(body: unknown): JsonRecord {
  return asRecord(listOf(asRecord(body)['choices'])[0])
}

/** What went wrong, wherever a reply tells it; some only say that they have ended with an error. */
export function errorIn(body: unknown): unknown {
  const choice = firstChoice(body)
  // Callers must compare with undefined: a bare finish reason of 'error' gives an empty object,
  // which tells no details but still means failure. An `error` of null counts as none.
  return asRecord(body)['error'] ?? choice['error'] ?? (choice['finish_reason'] === 'error' ? {} : undefined)
}

export function extractUsageCounters(usage: unknown): UsageTokens {
  if (!isRecord(usage)) return {}
  return present({
    inputTokens: counter(usage['prompt_tokens']),
    outputTokens: counter(usage['completion_tokens']),
    cacheReadTokens: counter(asRecord(usage['prompt_tokens_details'])['cached_tokens']),
    reasoningTokens: counter(asRecord(usage['completion_tokens_details'])['reasoning_tokens']),
  })
}
