import { asRecord, isRecord, textOf } from '../../shared/json.ts'
import type { UsageCounters } from '../../shared/types.ts'
import type { AgentListener } from '../agents/contract.ts'
import { safeListener } from '../agents/run.ts'
import { extractUsageCounters, type UsageTokens } from './answer.ts'
import { generationOwnedElsewhere, onSettled, releaseRejected, rememberGeneration, settle } from './ledger.ts'

/** Somebody on the way has given up waiting. Whoever has the request may still answer it, and charge for that. */
const GAVE_UP_WAITING: ReadonlySet<number> = new Set([504, 524])

/** What one request costs, as far as its answer tells. */
export class Charge {
  readonly #reservation: string
  readonly #tell: AgentListener
  /** An answer that was meant for another request, and is paid there. */
  readonly #isReplayed: boolean
  #acceptedId: string | undefined
  #tokens: UsageTokens = {}
  #costUsd: number | undefined
  generationId: string | null

  constructor(reservation: string, generationId: string | undefined, onEvent: AgentListener = () => undefined) {
    this.#reservation = reservation
    this.#tell = safeListener(onEvent)
    this.generationId = generationId ?? null
    onSettled(reservation, (costUsd) => {
      this.#costUsd = costUsd
      this.#tell({ type: 'usage', ...this.#tokens, costUsd, costKind: 'billed' })
    })
    rememberGeneration(reservation, generationId)
    this.#isReplayed = generationOwnedElsewhere(reservation, generationId)
  }

  /** Takes over what any part of the answer says about generation and cost. */
  account(reply: unknown): void {
    const { id, usage } = asRecord(reply)
    if (this.#isReplayed || !this.#accepts(textOf(id), usage !== undefined) || !isRecord(usage)) return
    this.#tokens = extractUsageCounters(usage)
    settle(this.#reservation, usage['cost'])
  }

  /** The thousands of pieces of an answer have one id: the ledger is asked about it once, and again when money is at stake. */
  #accepts(id: string | undefined, isDecisive: boolean): boolean {
    if (id === undefined || (id === this.#acceptedId && !isDecisive)) return true
    rememberGeneration(this.#reservation, id)
    if (generationOwnedElsewhere(this.#reservation, id)) return false
    this.#acceptedId = id
    this.generationId ??= id
    return true
  }

  /** Absent when the provider has told nothing. */
  usage(): Pick<UsageCounters, keyof UsageTokens | 'costUsd'> | undefined {
    const usage = { ...this.#tokens, ...(this.#costUsd === undefined ? {} : { costUsd: this.#costUsd }) }
    return Object.keys(usage).length > 0 ? usage : undefined
  }

  /** What has become of the money of a failed request, as a sentence. One refused with a status frees its reservation. */
  outcome(status?: number): string {
    if (status !== undefined && !GAVE_UP_WAITING.has(status) && releaseRejected(this.#reservation)) {
      return 'The reservation was released.'
    }
    return this.#costUsd === undefined
      ? 'Any unknown charge remains reserved.'
      : 'The reported charge was accounted for.'
  }
}
