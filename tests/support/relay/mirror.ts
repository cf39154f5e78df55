import type { BusEvent } from '../../../src/main/events.ts'
import type { RemoteSnapshot } from '../../../src/main/remote/sync.ts'
import type { Json } from '../../../src/main/remote/relay/protocol.ts'
import type { Task } from '../../../src/shared/types.ts'
import type { TestPhone } from './phone.ts'

interface Position {
  readonly epoch: string
  readonly seq: number
}

interface Resume extends Position {
  readonly gap: boolean
  readonly events?: readonly BusEvent[]
}

/** A phone's copy of the desktop's state: a snapshot, and every later event once and in order. */
export class Mirror {
  /** Since the snapshot. */
  readonly events: BusEvent[] = []
  snapshot: Json = null
  private readonly phone: TestPhone
  private readonly desktop: string
  private position: Position | undefined
  /** Live events of the time in which the phone asks for what it has missed. */
  private early: BusEvent[] | undefined
  private asked = 0
  /** Of the last event. After a gap the phone has missed some. */
  private number = 0
  private gap = false

  constructor(phone: TestPhone, desktop: string) {
    this.phone = phone
    this.desktop = desktop
    const follow = (): void => {
      this.follow().catch((error) => console.error('The mirror is lost', error))
    }
    phone.on('session', follow)
    if (phone.hasSession(desktop)) follow()
    phone.on('message', ({ message }) => {
      if (message.kind !== 'event' || typeof message.data !== 'object') return
      const isNext = message.seq === this.number + 1
      this.number = message.seq
      if (!isNext && this.early) this.gap = true
      else if (!isNext) follow()
      const { event } = message.data as unknown as { readonly event?: BusEvent }
      if (!event) return
      if (this.early) this.early.push(event)
      else this.apply(event)
    })
  }

  /** The number of the last event that the copy knows. */
  get seq(): number {
    return this.position?.seq ?? 0
  }

  /** The project's tasks in the order of the board, as they follow from the snapshot and the events. */
  tasks(projectId: string): readonly Task[] {
    const { tasks } = this.snapshot as unknown as RemoteSnapshot
    const copy = new Map((tasks[projectId] ?? []).map((task) => [task.id, task]))
    for (const { type, payload } of this.events) if (type === 'taskChanged') copy.set(payload.id, payload)
    return [...copy.values()]
      .filter((task) => task.projectId === projectId)
      .toSorted((a, b) => a.order - b.order || a.createdAt - b.createdAt)
  }

  private async follow(): Promise<void> {
    const turn = (this.asked += 1)
    this.early = []
    this.gap = false
    const missed = this.position && (await this.ask<Resume>('sync.resume', resumeFrom(this.position)))
    const snapshot = !missed || missed.gap ? await this.ask<Position>('sync.snapshot', {}) : undefined
    // Another session has begun, and asks anew.
    if (turn !== this.asked) return
    if (snapshot) {
      this.snapshot = snapshot as unknown as Json
      this.events.length = 0
      this.position = snapshot
    }
    for (const event of missed?.events ?? []) this.apply(event)
    const { epoch, seq } = snapshot ?? missed!
    this.position = { epoch, seq }
    // The next answer has what came after the gap, too.
    if (this.gap) return this.follow()
    for (const event of this.early) this.apply(event)
    this.early = undefined
  }

  private apply(event: BusEvent): void {
    const { position } = this
    if (!position || event.seq <= position.seq) return
    this.events.push(event)
    this.position = { ...position, seq: event.seq }
  }

  private async ask<T>(method: string, params: Json): Promise<T> {
    return (await this.phone.ask(this.desktop, method, params)) as unknown as T
  }
}

function resumeFrom({ epoch, seq }: Position): Json {
  return { epoch, sinceSeq: seq }
}
