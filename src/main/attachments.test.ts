/*
 * Exercises the attachment store against real files in a temporary folder, from upload through
 * copying to removal. The store keeps its root in module state, so the tests share one root and
 * find there what earlier tests left. The test of an interrupted save points the store at a copy
 * of that root for a while and has to set it back.
 */
import { cpSync, existsSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { setImmediate as nextLoop } from 'node:timers/promises'
import { afterAll, expect, test } from 'vitest'
import { MAX_ATTACHMENT_BYTES } from '../shared/attachmentTypes.ts'
import type { AttachmentUpload } from '../shared/types.ts'
import {
  copyAttachments,
  initAttachments,
  readAsDataUrl,
  removeAttachmentFile,
  removeTaskAttachments,
  saveAttachments,
  validateAttachments,
} from './attachments.ts'

/**
 * The root lies one level down, so that a test can put a file beside it and one removal at the end
 * clears both.
 */
const folder = mkdtempSync(join(tmpdir(), 'attachments-'))
const root = join(folder, 'attachments')
initAttachments(root)
afterAll(() => rmSync(folder, { recursive: true }))

const upload = (name: string, mimeType = '', size = 2): AttachmentUpload => ({
  name,
  mimeType,
  data: Buffer.alloc(size, 'x'),
})

// In "../secret.png" the slash becomes "_" and the leading dots go, which leaves "_secret.png".
// Notes.MD counts as Markdown although its upload says text/plain.
test.each([
  [upload('Notes.MD', 'text/plain'), 'Notes.MD', 'text/markdown', 'md'],
  [upload('plan.markdown'), 'plan.markdown', 'text/markdown', 'markdown'],
  [upload('../secret.png'), '_secret.png', 'image/png', 'png'],
  [upload('', 'application/pdf'), 'attachment.pdf', 'application/pdf', 'pdf'],
])('keeps a file under a name of its own', async (file, name, mimeType, ext) => {
  const [stored] = await saveAttachments('task1', [file], 'followup')
  expect(stored).toMatchObject({ name, mimeType, size: 2 })
  expect(basename(stored!.path)).toBe(`followup-${stored!.id}.${ext}`)
  expect(readAsDataUrl(stored!)).toBe(`data:${mimeType};base64,eHg=`)
})

test.each([
  [Array(11).fill(upload('a.txt')), 'You can attach at most 10 attachments at a time.'],
  [[upload('photo.heic', 'image/heic')], 'photo.heic: unsupported attachment type "image/heic". Use PNG, JPEG, GIF'],
  [[upload('x.bin')], 'x.bin: unsupported attachment type "unknown".'],
  [[upload('a.txt', '', 0)], 'a.txt: the file is empty.'],
  [[upload('a.txt', '', MAX_ATTACHMENT_BYTES + 1)], 'a.txt: the file is larger than 10 MB.'],
])('refuses what can not be attached', async (uploads, message) => {
  await expect(saveAttachments('refused', uploads, 'task')).rejects.toThrow(message)
  // Validation comes before any folder is made, so a refusal leaves none for the owner.
  expect(existsSync(join(root, 'refused'))).toBe(false)
})

test('owners hold files of their own', async () => {
  validateAttachments([upload('a.txt', '', MAX_ATTACHMENT_BYTES)])
  const [kept, gone] = await saveAttachments('chat-p', [upload('a.txt'), upload('b.txt')], 'chat')
  removeAttachmentFile(gone!.path)
  // With no file present the owner's folder isn't created either.
  expect(copyAttachments('nothing', [gone!])).toEqual([])
  expect(copyAttachments('child', [gone!, kept!])).toEqual([
    { ...kept, path: join(root, 'child', basename(kept!.path)) },
  ])
  expect(copyAttachments('chat-p', [kept!])).toEqual([kept])
  removeTaskAttachments('chat-p')
  expect(readdirSync(root)).not.toEqual(expect.arrayContaining(['chat-p', 'nothing']))
  expect(readdirSync(join(root, 'child'))).toEqual([basename(kept!.path)])
})

test('what was being written when the core was killed is gone after the next start', async () => {
  const files = (place: string): readonly string[] =>
    readdirSync(place, { recursive: true, encoding: 'utf8' }).filter((name) => name.endsWith('.txt'))
  const before = files(root).length
  // The small file is written first; the large one after it keeps the save busy while the test
  // looks on.
  const writing = saveAttachments('killed', [upload('a.txt'), upload('b.txt', '', MAX_ATTACHMENT_BYTES)], 'task')
  const killed = join(folder, 'killed')
  while (files(root).length === before) await nextLoop()
  // A synchronous copy taken in the middle of the save stands for the disk as a kill would leave
  // it.
  cpSync(root, killed, { recursive: true })
  await writing
  initAttachments(killed)
  expect(files(killed)).toHaveLength(before)
  // The root is module state: without this the next test would work in the copy.
  initAttachments(root)
})

test('touches nothing outside its folder', async () => {
  const path = join(folder, 'private.txt')
  writeFileSync(path, 'private')
  const stray = { id: 'x', name: 'x', path, mimeType: 'text/plain', size: 7, createdAt: 1 }
  expect(() => readAsDataUrl(stray)).toThrow('Attachment is outside the attachments folder.')
  await expect(saveAttachments('../x', [upload('a.txt')], 'task')).rejects.toThrow('Invalid task id.')
  expect(copyAttachments('task1', [stray])).toEqual([])
  removeAttachmentFile(path)
  removeTaskAttachments('..')
  // Joined to the root, this would be exactly the private file. The owner pattern allows no dots
  // or slashes, so nothing is removed.
  removeTaskAttachments('../private.txt')
  expect(existsSync(path)).toBe(true)
})
