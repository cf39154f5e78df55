import { asRecord, isRecord, listOf, textOf } from '../../shared/json.ts'

/** A call that the model asks for. */
export interface ToolCall {
  readonly id: string
  readonly type: 'function'
  readonly function: {
    readonly name: string
    /** JSON as the model wrote it: perhaps incomplete, perhaps none. */
    readonly arguments: string
  }
}

interface Slot {
  readonly order: number
  id: string
  name: string
  arguments: string
}

/** Puts the streamed pieces of tool calls together. Providers leave out ids and indexes, reuse and repeat them. */
export class ToolCallAssembly {
  readonly #slots: Slot[] = []
  readonly #byIndex = new Map<number, Slot>()
  readonly #byId = new Map<string, Slot>()
  #latest: Slot | undefined

  add(piece: unknown): void {
    if (!isRecord(piece)) return
    const id = textOf(piece['id'])
    const index = Number.isInteger(piece['index']) && Number(piece['index']) >= 0 ? Number(piece['index']) : undefined
    const { name, arguments: args } = asRecord(piece['function'])

    const slot = this.#slotOf(id, index, textOf(name) !== undefined)
    const isRepeated = id !== undefined && id === slot.id && name === slot.name
    if (typeof name === 'string' && !isRepeated) slot.name += name
    if (typeof args === 'string') slot.arguments += args
    this.#latest = slot
  }

  #slotOf(id: string | undefined, index: number | undefined, isNamed: boolean): Slot {
    const byId = id === undefined ? undefined : this.#byId.get(id)
    if (byId) return byId
    const byIndex = index === undefined ? undefined : this.#byIndex.get(index)
    if (byIndex && (id === undefined || byIndex.id === '')) {
      if (id !== undefined) this.#register(byIndex, id)
      return byIndex
    }
    // Some number the beginning of a call otherwise than the rest of it.
    const continues = id === undefined && (index === undefined || !isNamed)
    if (continues && this.#latest) return this.#latest
    return this.#open(id, index)
  }

  #open(id: string | undefined, index: number | undefined): Slot {
    const slot: Slot = { order: index ?? Number.MAX_SAFE_INTEGER, id: '', name: '', arguments: '' }
    this.#slots.push(slot)
    if (id !== undefined) this.#register(slot, id)
    if (index !== undefined) this.#byIndex.set(index, slot)
    return slot
  }

  #register(slot: Slot, id: string): void {
    slot.id = id
    this.#byId.set(id, slot)
  }

  /** In the order of the model. What never got a name is left out. */
  calls(): readonly ToolCall[] {
    return this.#slots
      .toSorted((one, other) => one.order - other.order)
      .map(({ id, name, arguments: args }, at): ToolCall => {
        return { id: id || `call_${at}`, type: 'function', function: { name, arguments: args } }
      })
      .filter((call) => call.function.name !== '')
  }

  /** The calls of an answer that came in one piece. */
  addWhole(calls: unknown): void {
    for (const [order, call] of listOf(calls).entries()) {
      if (!isRecord(call)) continue
      const { name, arguments: args } = asRecord(call['function'])
      this.#slots.push({
        order,
        id: textOf(call['id']) ?? `call_${order}`,
        name: textOf(name) ?? '',
        arguments: textOf(args) ?? '',
      })
    }
  }
}
