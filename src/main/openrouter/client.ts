/*
 * Sends chat completions to OpenRouter and reads the reply, streamed or whole, into one answer
 * with what it did cost. A call passes from complete, which gets the prices, to #completeAt, which
 * bounds the request and registers it, then to send, which reserves the money, and exchange, which
 * talks to the service. The reservation has to exist before anything is sent, and a Charge follows
 * it once a response is there. Running calls share one set, through which close and the loss of
 * the key abort them. What fails inside send leaves it as a refusal, an HTTP error or an abort
 * error.
 */
import type { IncomingMessage } from 'node:http'
import { isDeepStrictEqual } from 'node:util'
import { asRecord, isRecord, parseJson, type JsonRecord } from '../../shared/json.ts'
import type { OpenRouterModelMetadata, UsageCounters } from '../../shared/types.ts'
import type { AgentListener } from '../agents/contract.ts'
import { AnswerAssembly, errorIn, type Answer, type UsageTokens } from './answer.ts'
import { boundChatRequest, type BoundedChatRequest } from './bounding.ts'
import { modelMetadata, refreshCatalog } from './catalog.ts'
import { Charge } from './charge.ts'
import { credential, onOpenRouterChanged, type OpenRouterCredential } from './connection.ts'
import { errorReason } from './errorReason.ts'
import { releaseRejected, requestFinished, reserve } from './ledger.ts'
import { OpenRouterRefusal } from './refusal.ts'
import { callService, isSuccess, readText, statusOf, UnreachedError } from './service.ts'
import { SseDecoder } from '../base/sse.ts'

export interface CompletionParams {
  readonly model: string
  /** A Chat Completions request; it is sent only within bounds that can be priced. */
  readonly request: JsonRecord
  readonly signal?: AbortSignal
  /** Hears what was billed, and what is waited for. */
  readonly onEvent?: AgentListener
  /** The caller has another request to try if this one is refused. */
  readonly hasSubstitute?: boolean
}

export interface CompletionResult extends Answer {
  /** The provider's id of the generation. */
  readonly id: string | null
  readonly usage?: Pick<UsageCounters, keyof UsageTokens | 'costUsd'>
}

/** A request that failed on its way to the provider or there. The message also tells what has become of the money. */
export class OpenRouterHttpError extends Error {
  /**
   * The status of the response, or one chosen here: 503 when the exchange itself broke, 502 when a
   * successful response carried an error without a numeric code or was malformed.
   */
  readonly status: number
  readonly code: 'provider_error' | 'provider_rate_limited' | 'openrouter_unavailable'
  readonly rateLimited: boolean
  /** The connection broke in the midst of the answer. */
  readonly brokeOff: boolean

  constructor(status: number, message: string, isUnreachable = false, brokeOff = false) {
    super(message)
    this.name = 'OpenRouterHttpError'
    this.status = status
    this.rateLimited = status === 429
    this.brokeOff = brokeOff
    // Being unreachable goes before the status, or the 503 given with it would read as an error of
    // the provider.
    if (isUnreachable) this.code = 'openrouter_unavailable'
    else this.code = this.rateLimited ? 'provider_rate_limited' : 'provider_error'
  }
}

/** The provider doesn't know such a request, or nobody serves it. */
export function isRefusedAsBad(error: unknown): boolean {
  return error instanceof OpenRouterHttpError && (error.status === 400 || error.status === 404)
}

interface ActiveCall {
  readonly abort: AbortController
  /**
   * Set before the abort, so that readableFailure can tell a lost key from a caller who cancelled.
   */
  keyRemoved: boolean
  /** The provider has begun to answer. */
  answered: boolean
  /** Resolves when the call has ended, however it did. */
  ended: Promise<unknown>
}

/** Performs the requests to hosted models: each within the weekly budget, and none repeated that may have to be paid. */
class OpenRouterClient {
  readonly #active = new Set<ActiveCall>()
  #stopKeyWatcher: (() => void) | undefined

  /** Fails with an `OpenRouterRefusal` when nothing was sent, with an `OpenRouterHttpError`, or because it was aborted. */
  async complete(params: CompletionParams): Promise<CompletionResult> {
    const { signal } = params
    // Subscribes with the first call, and anew with the first one after close, which clears the
    // field.
    this.#stopKeyWatcher ??= onOpenRouterChanged(() => this.#endWithoutKey())
    if (signal?.aborted) throw abortError()
    const metadata = await currentMetadata(params)
    try {
      // Awaited here, since a promise returned bare would reject outside this try and the catch
      // would never see it.
      return await this.#completeAt(metadata, params)
    } catch (error) {
      // The catalog may be behind: nobody serves at a price that has risen since, or a model that has left.
      if (params.hasSubstitute || !isRefusedAsBad(error)) throw error
      await refreshCatalog(true)
      const current = await currentMetadata(params)
      // Equal metadata would bound the request just as before, so a repetition could change
      // nothing and the first error stands. The second try has no catch around it, so there is no
      // third.
      if (isDeepStrictEqual(current, metadata)) throw error
      return this.#completeAt(current, params)
    }
  }

  async #completeAt(metadata: OpenRouterModelMetadata, params: CompletionParams): Promise<CompletionResult> {
    const { model, request, signal, onEvent } = params
    const bounded = boundChatRequest(request, model, metadata)
    // An abort that came while the metadata was fetched would never reach the listener added
    // below. Nothing is awaited between this check and that listener, so none can slip through
    // there.
    if (signal?.aborted) throw abortError()
    const key = credential()
    if (!key) {
      throw new OpenRouterRefusal(
        'kivo_missing_key',
        'OpenRouter key missing or secure storage unavailable. Add a key in OpenRouter settings.',
      )
    }

    const call: ActiveCall = {
      abort: new AbortController(),
      keyRemoved: false,
      answered: false,
      ended: Promise.resolve(),
    }
    // The call has its own controller because close and the removal of the key must be able to end
    // it as well as the caller.
    const abort = (): void => call.abort.abort()
    signal?.addEventListener('abort', abort, { once: true })
    // Registered before send, which runs at once up to its first await and reserves the money on
    // the way.
    this.#active.add(call)
    // However the call ends, the listener has to go, or a signal that outlives many calls would
    // gather one for each.
    const result = send(call, key, model, bounded, onEvent).finally(() => {
      signal?.removeEventListener('abort', abort)
      this.#active.delete(call)
    })
    // Never rejects, so that close waits for every call and isn't cut short by the first that
    // fails.
    call.ended = result.catch(() => undefined)
    return result
  }

  /** Aborts whatever runs and waits for its end. */
  async close(): Promise<void> {
    this.#stopKeyWatcher?.()
    this.#stopKeyWatcher = undefined
    // A copy, as the calls delete themselves from the set while they end.
    const calls = [...this.#active]
    for (const { abort } of calls) abort.abort()
    await Promise.all(calls.map(({ ended }) => ended))
  }

  /** Every change of the ledger leads here, so that the keychain is only asked while a call needs the key. */
  #endWithoutKey(): void {
    // A replaced key doesn't end anything: the new one is found, and running calls go on with the
    // key they were sent with. A key that can't be decrypted counts as removed.
    if (this.#active.size === 0 || credential()) return
    for (const call of this.#active) {
      call.keyRemoved = true
      call.abort.abort()
    }
  }
}

export const openRouterClient = new OpenRouterClient()

async function currentMetadata({ model, signal, onEvent }: CompletionParams): Promise<OpenRouterModelMetadata> {
  try {
    return await modelMetadata(model, { signal, onEvent })
  } catch (error) {
    // Tested first, because an abort can surface as any kind of error. A refusal then keeps its
    // own code, and the rest becomes a refusal too, since nothing has been sent yet.
    if (signal?.aborted) throw abortError()
    if (error instanceof OpenRouterRefusal) throw error
    const reason = error instanceof Error ? error.message : ''
    throw new OpenRouterRefusal('kivo_pricing_unavailable', reason || 'OpenRouter pricing unavailable.')
  }
}

function abortError(): Error {
  return new DOMException('OpenRouter request aborted.', 'AbortError')
}

async function send(
  call: ActiveCall,
  key: OpenRouterCredential,
  model: string,
  bounded: BoundedChatRequest,
  onEvent: AgentListener | undefined,
): Promise<CompletionResult> {
  try {
    // Stands outside the inner try, since a refused reservation leaves nothing to finish. Once
    // there is one, requestFinished must follow on every path: reconcile looks up no cost without
    // the time it writes.
    const reservation = reserve(model, key.id, bounded.units)
    try {
      return await exchange(call, reservation, key.key, bounded, onEvent)
    } finally {
      requestFinished(reservation)
    }
  } catch (error) {
    throw readableFailure(call, error)
  }
}

/**
 * The order matters. Losing the key also aborts, so it is asked about before the abort; an error
 * that already has its wording passes unchanged even if the call was aborted meanwhile.
 */
function readableFailure({ keyRemoved, answered, abort }: ActiveCall, error: unknown): unknown {
  if (keyRemoved) {
    return new OpenRouterRefusal(
      'kivo_missing_key',
      'OpenRouter key removed or secure storage unavailable. Add a key in desktop settings.',
    )
  }
  if (error instanceof OpenRouterRefusal || error instanceof OpenRouterHttpError) return error
  if (abort.signal.aborted) return abortError()
  console.warn('A request to OpenRouter has failed', error)
  // Has to agree with exchange, which releases the reservation for this class of error and no
  // other.
  const money = error instanceof UnreachedError ? 'The reservation was released.' : 'Unknown charges remain reserved.'
  // A stream that just stops, for example, ends up here as a 503 with brokeOff set, because a
  // response had already arrived.
  return new OpenRouterHttpError(
    503,
    `OpenRouter is unavailable or could not be reached. Retry or check your network connection. ${money}`,
    true,
    answered,
  )
}

async function exchange(
  call: ActiveCall,
  reservation: string,
  key: string,
  { body, json }: BoundedChatRequest,
  onEvent: AgentListener | undefined,
): Promise<CompletionResult> {
  const response = await callService('/chat/completions', {
    method: 'POST',
    key,
    headers: { 'content-type': 'application/json', 'x-openrouter-title': 'kivo' },
    body: json,
    signal: call.abort.signal,
  }).catch((error: unknown) => {
    // Any other error may come after the request has gone out, so its money stays set aside.
    if (error instanceof UnreachedError) releaseRejected(reservation)
    throw error
  })
  call.answered = true
  const charge = new Charge(reservation, headerOf(response, 'x-generation-id'), onEvent)
  // The provider may quote the request or the key in its error. The body tells errorReason which
  // texts to take out, and the callback takes out the key.
  const reasonOf = (error: unknown): string =>
    errorReason({ error }, body, (text) => text.replaceAll(key, '[redacted]'))

  if (!isSuccess(response)) throw await rejection(response, charge, reasonOf)
  // The type of the response decides, not what the request asked for.
  const isStream = headerOf(response, 'content-type')?.includes('text/event-stream')
  const answer = await (isStream ? readStream : readReply)(response, charge, reasonOf)
  // Asked only now, as the readers feed the charge while they read.
  const usage = charge.usage()
  return { id: charge.generationId, ...answer, ...(usage ? { usage } : {}) }
}

function headerOf({ headers }: IncomingMessage, name: string): string | undefined {
  // Node keeps header names in lower case, so the name has to be given that way. A header held as
  // a list counts as absent.
  const value = headers[name]
  return typeof value === 'string' ? value : undefined
}

type ReasonOf = (error: unknown) => string

async function rejection(response: IncomingMessage, charge: Charge, reasonOf: ReasonOf): Promise<Error> {
  const status = statusOf(response)
  // A body that can't be read counts as empty, so the status still gives a message.
  const reply = parseJson(await readText(response).catch(() => ''))
  charge.account(reply)
  return failure(status, guidance(status), reasonOf(errorIn(reply)), charge.outcome(status))
}

function guidance(status: number): string {
  if (status === 401) return 'OpenRouter rejected the key. Test or replace it in desktop settings.'
  if (status === 429) return 'OpenRouter rate limited this request. Retry later.'
  return `OpenRouter request failed (HTTP ${status}).`
}

function failure(status: number, said: string, reason: string, money: string): Error {
  // An empty reason is left out, or a lone full stop would stand in the message.
  return new OpenRouterHttpError(status, [said, ...(reason === '' ? [] : [`${reason}.`]), money].join(' '))
}

async function readStream(response: IncomingMessage, charge: Charge, reasonOf: ReasonOf): Promise<Answer> {
  const assembly = new AnswerAssembly()
  let isDone = false
  let error: unknown
  const frames = new SseDecoder((data) => {
    // One push can bring several frames, and the loop below stops only between pieces of bytes, so
    // what follows the end or the first error is dropped here.
    if (data === '' || isDone || error !== undefined) return
    if (data === '[DONE]') {
      isDone = true
      return
    }
    const chunk = parseJson(data)
    // Comes before the test for an error, so that a chunk with an error reaches the charge too.
    charge.account(chunk)
    error = errorIn(chunk) ?? undefined
    if (error === undefined) assembly.addChunk(chunk)
  })

  const decoder = new TextDecoder()
  for await (const bytes of response) {
    // A character can be split between two pieces: of the three bytes of "€", the first two wait
    // in the decoder until the third arrives.
    frames.push(decoder.decode(bytes as Buffer, { stream: true }))
    // Leaving the loop early also destroys the response, so nothing more is read from it.
    if (isDone || error !== undefined) break
  }
  frames.push(decoder.decode(), true)

  if (error !== undefined) throw streamFailure(error, charge, reasonOf)
  // A provider that breaks off can still close its stream in good order.
  if (!isDone && !assembly.isFinished) throw new Error('The answer has no end')
  return assembly.answer()
}

function streamFailure(error: unknown, charge: Charge, reasonOf: ReasonOf): Error {
  const code = numericCode(error)
  const said = code === undefined ? 'OpenRouter stream error.' : `OpenRouter stream error (HTTP ${code}).`
  // The HTTP status was a success, so the code in the error takes its place: 429 becomes a rate
  // limit, and no number becomes 502.
  return failure(code ?? 502, code === 429 ? guidance(429) : said, reasonOf(error), charge.outcome())
}

async function readReply(response: IncomingMessage, charge: Charge, reasonOf: ReasonOf): Promise<Answer> {
  const reply = parseJson(await readText(response))
  if (!isRecord(reply)) {
    throw new OpenRouterHttpError(502, 'OpenRouter returned a malformed response. Any unknown charge remains reserved.')
  }
  charge.account(reply)
  const error = errorIn(reply) ?? undefined
  if (error !== undefined) {
    const reason = reasonOf(error)
    const said = reason === '' ? 'OpenRouter request failed.' : `OpenRouter request failed: ${reason}.`
    // The reason is already in the sentence, so failure gets an empty one and doesn't repeat it.
    throw failure(numericCode(error) ?? 502, said, '', charge.outcome())
  }
  const assembly = new AnswerAssembly()
  assembly.addReply(reply)
  return assembly.answer()
}

function numericCode(error: unknown): number | undefined {
  const { code } = asRecord(error)
  // A code written as text, such as "429", counts as none.
  return typeof code === 'number' ? code : undefined
}
