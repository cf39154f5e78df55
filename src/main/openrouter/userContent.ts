import { readFile } from 'node:fs/promises'
import { extname } from 'node:path'
import { entryAt } from '../base/paths.ts'
import type { JsonRecord } from '../../shared/json.ts'
import { imagePart, textPart, type UserContent } from './messages.ts'

const MAX_IMAGES = 10
const MAX_IMAGE_BYTES = 10_485_760

/** The types of pictures that providers take, by a file's ending. */
export const IMAGE_TYPES: Readonly<Record<string, string>> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
}

/** What the user says, with the pictures that belong to it. Fails for a picture that can't be sent. */
export async function loadUserContent(prompt: string, images: readonly string[] = []): Promise<UserContent> {
  if (images.length === 0) return prompt
  if (images.length > MAX_IMAGES) throw new Error('At most 10 images are supported per request.')
  return [textPart(prompt), ...(await Promise.all(images.map(loadImage)))]
}

async function loadImage(path: string): Promise<JsonRecord> {
  const found = entryAt(path)
  if (!found?.isFile()) throw new Error(`Attached image not found: ${path}`)
  if (found.size > MAX_IMAGE_BYTES) throw new Error(`Attached image exceeds 10 MiB: ${path}`)
  const bytes = await readFile(path)
  const type = detectImageMime(path, bytes)
  if (type === null) throw new Error(`Unsupported image format: ${path}`)
  return imagePart(`data:${type};base64,${bytes.toString('base64')}`)
}

/** By what the file holds, else by its name. */
function detectImageMime(path: string, bytes: Buffer): string | null {
  const begins = (text: string, at = 0): boolean => bytes.toString('latin1', at, at + text.length) === text
  if (bytes.length >= 8 && begins('\x89PNG')) return 'image/png'
  if (begins('\xFF\xD8\xFF')) return 'image/jpeg'
  if (bytes.length >= 6 && begins('GIF8')) return 'image/gif'
  if (begins('RIFF') && begins('WEBP', 8)) return 'image/webp'
  return IMAGE_TYPES[extname(path).toLowerCase()] ?? null
}
