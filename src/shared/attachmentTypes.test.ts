/*
 * Pins how a file name and a declared type together settle the type an attachment is kept as, and
 * when the name alone makes it a picture.
 */
import { expect, test } from 'vitest'
import { isImageAttachment, normalizeAttachmentMimeType } from './attachmentTypes.ts'

// The PDF name declared as image/png stays image/png, because a supported declared type beats the
// ending.
test.each([
  ['notes.md', 'text/plain', 'text/markdown'],
  ['notes.txt', 'Text/Plain; charset=utf-8', 'text/plain'],
  ['PHOTO.JPG', '', 'image/jpeg'],
  ['photo.heic', 'application/octet-stream', null],
  ['drawing.svg', 'image/svg+xml', null],
  ['report.pdf', 'image/png', 'image/png'],
  ['readme', 'text/x-markdown', 'text/markdown'],
  ['archive.tar.gz', undefined, null],
])('%s declared as %j is kept as %j', (name, declared, expected) => {
  expect(normalizeAttachmentMimeType(name, declared)).toBe(expected)
})

test('a picture is known by its name only when no type was declared', () => {
  expect(isImageAttachment({ name: 'a.png', mimeType: '' })).toBe(true)
  expect(isImageAttachment({ name: 'a.png', mimeType: 'text/plain' })).toBe(false)
})
