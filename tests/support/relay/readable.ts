import type { Json } from '../../../src/main/remote/relay/protocol.ts'
import type { TestPhone } from './phone.ts'

/** All texts that the phone hears from now on. Mere names are left out: the relay has to know some of them. */
export function textsHeard(phone: TestPhone): ReadonlySet<string> {
  const texts = new Set<string>()
  const note = (value: Json): void => {
    if (typeof value === 'string' && /[^\w.-]/.test(value)) texts.add(value)
    else if (value !== null && typeof value === 'object') Object.values(value).forEach(note)
  }
  phone.on('message', ({ message }) => note(message as unknown as Json))
  return texts
}

/** Whether somebody who sees `all` could read the text in it, also when it was put into other letters. */
export function isReadable(text: string, all: string): boolean {
  const bytes = Buffer.from(text)
  const quoted = JSON.stringify(text).slice(1, -1)
  // Where a text begins within three bytes decides what it looks like.
  const base64 = [0, 1, 2].map((before) =>
    Buffer.concat([Buffer.alloc(before), bytes])
      .toString('base64url')
      .slice(before && before + 1, Math.floor(((before + bytes.length) * 8) / 6)),
  )
  const otherLetters = base64.map((form) => form.replaceAll('-', '+').replaceAll('_', '/'))
  const forms = [text, quoted, JSON.stringify(quoted).slice(1, -1), bytes.toString('hex'), ...base64, ...otherLetters]
  return forms.some((form) => all.includes(form))
}
