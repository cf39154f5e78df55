import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { transferHash } from './relay/chunks.ts'
import { UploadInbox } from './uploads.ts'

const PNG = 'image/png'
const picture = (fill: number, size = 3): Uint8Array => new Uint8Array(size).fill(fill)
const naming = (...pictures: readonly Uint8Array[]) => ({
  title: 'T',
  images: pictures.map((data) => ({ name: 'a', upload: { sha256: transferHash(data), size: data.length } })),
})
const MISSING = 'Attachment upload did not arrive. Try again.'

let inbox: UploadInbox
beforeEach(() => {
  vi.useFakeTimers()
  inbox = new UploadInbox()
})
afterEach(() => void vi.useRealTimers())

test('a command gets its pictures, whichever of them comes first', async () => {
  inbox.accept('p', PNG, picture(1))
  const command = inbox.resolveParams('p', naming(picture(1), picture(2)))
  await vi.advanceTimersByTimeAsync(29_000)
  inbox.accept('other phone', PNG, picture(2))
  inbox.accept('p', PNG, picture(2))
  const images = [picture(1), picture(2)].map((data) => ({ name: 'a', data }))
  expect(await command).toEqual({ title: 'T', images })
  expect(await inbox.resolveParams('p', naming(picture(1)))).toMatchObject({ images: [{ data: picture(1) }] })
})

test.each<[string, () => unknown, string]>([
  ['never comes', () => vi.advanceTimersByTimeAsync(30_000), MISSING],
  ['was sent by a phone that is dropped', () => inbox.clear('p'), MISSING],
  ['is no picture', () => (inbox.accept('p', 'text/plain', picture(2)), vi.advanceTimersByTimeAsync(30_000)), MISSING],
])('a picture that %s ends its command', async (_what, happens, message) => {
  inbox.accept('p', PNG, picture(1))
  const refused = expect(inbox.resolveParams('p', naming(picture(1), picture(2)))).rejects.toThrow(message)
  await happens()
  await refused
  expect(vi.getTimerCount()).toBe(0)
})

test('a wrong reference is refused at once, and frees whoever waits beside it', async () => {
  inbox.accept('p', PNG, picture(1))
  const [right, wrong] = naming(picture(2), picture(1)).images
  const sized = { images: [right, { ...wrong, upload: { ...wrong!.upload, size: 4 } }] }
  await expect(inbox.resolveParams('p', sized)).rejects.toThrow('Attachment size does not match the upload.')
  const malformed = { images: [right, { upload: { sha256: 'x', size: 3 } }] }
  await expect(inbox.resolveParams('p', malformed)).rejects.toThrow('Invalid attachment upload reference.')
  expect(vi.getTimerCount()).toBe(0)
})

test('a phone has room for so much, and for five minutes', async () => {
  const large = Array.from({ length: 7 }, (_, fill) => picture(fill, 10_000_000))
  for (const data of large) inbox.accept('p', PNG, data)
  const take = async (data: Uint8Array): Promise<boolean> => {
    const taken = inbox.resolveParams('p', naming(data), 1)
    taken.catch(() => undefined)
    await vi.advanceTimersByTimeAsync(1)
    return taken.then(
      () => true,
      () => false,
    )
  }
  expect([await take(large[0]!), await take(large[1]!)]).toEqual([false, true])
  for (let fill = 0; fill < 20; fill += 1) inbox.accept('p', PNG, picture(fill))
  expect([await take(large[6]!), await take(picture(0))]).toEqual([false, true])
  await vi.advanceTimersByTimeAsync(300_000)
  expect(await take(picture(0))).toBe(false)
})

test('what names no upload is left alone', async () => {
  for (const params of [null, [], { images: 'x' }, { images: [{ name: 'a' }] }, { images: Array(11).fill({}) }]) {
    expect(await inbox.resolveParams('p', params)).toBe(params)
  }
})
