/*
 * Tests the event bus through its public functions: replay by number, separation of listeners, and
 * holding back during a unit of work. The bus is module state, so numbers and replayed events
 * carry over from one test to the next. Tests therefore count from `currentSeq()` and end their
 * subscriptions.
 */
import { expect, test, vi } from 'vitest'
import { operationContext } from './base/operationContext.ts'
import { type BusEvent, currentSeq, emit, epoch, eventsSince, holdEvents, subscribe } from './events.ts'

const removed = (id: string): void => emit.taskRemoved(id, 'p')

test('replays the last 2000 events and admits a gap beyond them', () => {
  const first = currentSeq() + 1
  for (let i = 0; i < 2000; i++) removed(`t${i}`)
  expect(eventsSince(first - 1)).toMatchObject({ gap: false, events: { length: 2000 } })
  // Takes a number but no place in the replay buffer. The next event evicts `first`, so asking
  // since `first` still gives 2000 events, while `first - 1` now lies before the evicted one.
  emit.terminalData('x', 'not replayed')
  removed('one more')
  expect(eventsSince(first)).toMatchObject({ gap: false, events: { length: 2000 } })
  expect(eventsSince(currentSeq())).toMatchObject({ gap: false, events: [] })
  for (const since of [first - 1, currentSeq() + 1, -1, 1.5, 'x']) expect(eventsSince(since).gap).toBe(true)
  expect(eventsSince(first, 'another process')).toEqual({ epoch, seq: currentSeq(), gap: true })
})

test('a listener that fails or scribbles on its event disturbs nobody', () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => undefined)
  const seen: BusEvent[] = []
  // The first listener changes its payload and throws; the second listener and the replay must
  // still show id `t`.
  const ends = [
    subscribe((event) => {
      ;(event.payload as { id: string }).id = 'scribble'
      throw new Error('broken')
    }),
    subscribe((event) => seen.push(event)),
  ]
  removed('t')
  for (const end of ends) end()
  removed('unheard')
  expect(seen.map((event) => event.payload)).toEqual([{ id: 't', projectId: 'p' }])
  expect(eventsSince(currentSeq() - 2)).toMatchObject({ events: [{ payload: { id: 't' } }, {}] })
  expect(log).toHaveBeenCalledWith('Event listener failed', expect.any(Error))
  log.mockRestore()
})

test('a listener that leaves while it is told does not cost the next one its event', () => {
  const seen: BusEvent[] = []
  // `leave` can be named inside its own callback because that runs only on the first event, after
  // the assignment.
  const leave = subscribe(() => leave())
  const end = subscribe((event) => seen.push(event))
  removed('t')
  end()
  expect(seen).toHaveLength(1)
})

test('one unsubscribe ends one registration, also of a function that is registered twice', () => {
  let calls = 0
  const listener = (): void => {
    calls++
  }
  // Ending the first registration twice must not use up the second, hence one call.
  const end = subscribe(listener)
  const endSecond = subscribe(listener)
  end()
  end()
  removed('t')
  expect(calls).toBe(1)
  endSecond()
})

test('events of a unit of work are published after it, or not at all', () => {
  const seen: string[] = []
  const end = subscribe((event) => seen.push(event.type))
  holdEvents(() => {
    holdEvents(() => removed('a'))
    // The error is caught inside the outer unit, which goes on: only `inner` is cut from the
    // waiting events, while `a` stays.
    expect(() =>
      holdEvents(() => {
        removed('inner')
        throw new Error('inner part rolled back')
      }),
    ).toThrow()
    emit.projectRemoved('p')
    expect(seen).toEqual([])
  })
  expect(() =>
    holdEvents(() => {
      removed('b')
      throw new Error('rolled back')
    }),
  ).toThrow('rolled back')
  end()
  expect(seen).toEqual(['taskRemoved', 'projectRemoved'])
})

test('what a listener begins does not run with the rights of whoever has caused the event', () => {
  const scopes: unknown[] = []
  const end = subscribe(() => scopes.push(operationContext.current()))
  // The event is delivered synchronously inside this scope, yet the listener must find no current
  // one.
  operationContext.run({ authorize: () => undefined }, () => removed('t'))
  end()
  expect(scopes).toEqual([undefined])
})
