/*
 * Tests the inbox in which pictures wait for the commands that name them by digest and size.
 * Pictures are put in with accept and read with take, while news lets a command wait for those
 * still on their way. Each phone has its own shelf, with limits on number, bytes and age. Fake
 * timers stand in for the minutes that this would take.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { transferHash } from './relay/chunks.ts'
import { type NamedPicture, UploadInbox, UploadReference } from './uploads.ts'

const PNG = 'image/png'
/**
 * The fill decides the digest, so equal fill and size mean the same picture.
 */
const picture = (fill: number, size = 3): Uint8Array => new Uint8Array(size).fill(fill)
const naming = (...pictures: readonly Uint8Array[]): readonly NamedPicture[] =>
  pictures.map((data) => ({ name: 'a', mimeType: PNG, data: new UploadReference(transferHash(data), data.length) }))
const MISSING = 'Attachment upload did not arrive. Try again.'

let inbox: UploadInbox
beforeEach(() => {
  vi.useFakeTimers()
  inbox = new UploadInbox()
})
afterEach(() => void vi.useRealTimers())

test('a command takes the pictures that its phone has sent, and leaves them to others', () => {
  for (const fill of [1, 2]) inbox.accept('p', PNG, picture(fill))
  inbox.accept('p', 'text/plain', picture(3))
  inbox.accept('other phone', PNG, picture(4))
  // Taken twice, since taking must not use a picture up.
  for (let i = 0; i < 2; i += 1) {
    const taken = inbox.take('p', naming(picture(1), picture(2)))
    expect(taken).toEqual([1, 2].map((fill) => ({ name: 'a', mimeType: PNG, data: picture(fill) })))
  }
  // The first was refused for its type, the second lies with another phone. One missing picture
  // fails the whole command, even though the other is there.
  for (const fill of [3, 4]) expect(() => inbox.take('p', naming(picture(1), picture(fill)))).toThrow(MISSING)
  const [{ data, ...named }] = naming(picture(1)) as [NamedPicture]
  const wrong = { ...named, data: new UploadReference(data.sha256, 4) }
  expect(() => inbox.take('p', [wrong])).toThrow('Attachment size does not match the upload.')
})

test('a command waits for half a minute after the last sign of a picture, unless it comes again', async () => {
  const first = inbox.news('p', 'command')
  const second = inbox.news('p', 'command')
  expect(await first).toBe('repeated')
  await vi.advanceTimersByTimeAsync(29_000)
  // Starts the half minute afresh. Without it the wait would end at 30 seconds, before the picture
  // that comes at 58.
  inbox.expectMore('p')
  await vi.advanceTimersByTimeAsync(29_000)
  inbox.accept('other phone', PNG, picture(1))
  inbox.accept('p', PNG, picture(1))
  expect(await second).toBe('picture')
  const late = inbox.news('p', 'command')
  await vi.advanceTimersByTimeAsync(30_000)
  expect(await late).toBe('none')
  const removed = inbox.news('p', 'command')
  // A waiting command must get an answer, or its promise would stay open.
  inbox.clear('p')
  expect(await removed).toBe('none')
})

test('a phone has room for so much, and for five minutes', async () => {
  const has = (data: Uint8Array): boolean => {
    try {
      return inbox.take('p', naming(data)).length > 0
    } catch {
      return false
    }
  }
  // Seven make 70,000,000 bytes against a limit of 62,914,560, so the oldest goes and the other
  // six fit.
  const large = Array.from({ length: 7 }, (_, fill) => picture(fill, 10_000_000))
  for (const data of large) inbox.accept('p', PNG, data)
  expect([has(large[0]!), has(large[1]!)]).toEqual([false, true])
  // Twenty is the most a phone may keep, so these push out the large ones, the oldest first.
  for (let fill = 0; fill < 20; fill += 1) inbox.accept('p', PNG, picture(fill))
  expect([has(large[6]!), has(picture(0))]).toEqual([false, true])
  await vi.advanceTimersByTimeAsync(200_000)
  // Sending a picture again renews its five minutes. At 300 seconds the untouched one is gone, and
  // this one has 200 left.
  inbox.accept('p', PNG, picture(1))
  await vi.advanceTimersByTimeAsync(100_000)
  expect([has(picture(0)), has(picture(1))]).toEqual([false, true])
  inbox.clear()
  expect([has(picture(1)), vi.getTimerCount()]).toEqual([false, 0])
})
