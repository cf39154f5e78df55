/*
 * Draws ids from random bytes, one lowercase letter or digit per byte.
 */
import { randomBytes } from 'node:crypto'

const ID_ALPHABET = '0123456789abcdefghijklmnopqrstuvwxyz'

export function newId(length: number): string {
  return Array.from(randomBytes(length), (byte) => ID_ALPHABET.charAt(byte % ID_ALPHABET.length)).join('')
}
