import { expect, test } from 'vitest'
import { filesToUploads, filterAttachments } from './pendingAttachments.ts'

function file(name: string, { type = '', size = 1 } = {}): File {
  return new File([new Uint8Array(size)], name, { type })
}

const names = (files: readonly File[]): string[] => files.map(({ name }) => name)

test('only files of a known kind and a fair size are taken, ten at a time', () => {
  const mixed = [
    file('notes.markdown'),
    file('tool.exe', { size: 0 }),
    file('empty.png', { size: 0 }),
    file('big.pdf', { size: 12 * 1024 * 1024 }),
    file('plan.pdf'),
  ]
  expect(names(filterAttachments(mixed))).toEqual(['notes.markdown', 'plan.pdf'])
  const many = Array.from({ length: 12 }, (_, index) => file(`${index}.png`))
  expect(filterAttachments(many)).toHaveLength(10)
  expect(names(filterAttachments(many, 8))).toEqual(['0.png', '1.png'])
})

test('uploads keep their order and say what they are', async () => {
  const uploads = await filesToUploads([file('b.markdown', { type: 'text/plain' }), file('a.png', { size: 3 })])
  expect(uploads).toEqual([
    { name: 'b.markdown', mimeType: 'text/markdown', data: new Uint8Array(1) },
    { name: 'a.png', mimeType: 'image/png', data: new Uint8Array(3) },
  ])
})
