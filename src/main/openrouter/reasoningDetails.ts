/*
 * Folds each incoming piece into a block that is already in the caller's array, or appends it as a
 * new one. Pieces with a numeric index look for their block by index, the others can join only the
 * newest. The array is the whole state, so the same one has to be passed for all pieces of an
 * answer, in order of arrival.
 */
import { isRecord, listOf, type JsonRecord } from '../../shared/json.ts'

type Block = Record<string, unknown>

const ENCRYPTED = 'reasoning.encrypted'

/**
 * Puts the streamed pieces of reasoning blocks together. The provider wants each block back as it was, in order, or it
 * refuses the next request: so two blocks must not become one, though several providers give them the same index.
 */
export function mergeReasoningDetails(blocks: Block[], incoming: unknown): void {
  for (const piece of listOf(incoming)) {
    if (!isRecord(piece)) continue
    const block = typeof piece['index'] === 'number' ? indexedBlock(blocks, piece) : lastBlock(blocks, piece)
    // A new block is a clone, because later pieces are written into it and must not change the
    // incoming object.
    if (block) extend(block, piece)
    else blocks.push(structuredClone(piece))
  }
}

function indexedBlock(blocks: readonly Block[], { index, type, id, text, summary }: JsonRecord): Block | undefined {
  // The newest match counts, since an index can repeat. A piece without a type fits a block of any
  // type.
  const at = blocks.findLastIndex((block) => block['index'] === index && (type === undefined || block['type'] === type))
  const block = blocks[at]
  if (!block) return undefined
  const isOther = isText(id) && isText(block['id']) && id !== block['id']
  // A signature ends a block: more text then belongs to the next one. A piece that brings just a
  // signature still joins.
  const isComplete = isText(block['signature']) && (isText(text) || isText(summary))
  // Joining a block before an encrypted one would move the new text ahead of it and so change the
  // order.
  const isPast = blocks.slice(at + 1).some((later) => later['type'] === ENCRYPTED)
  return isOther || isComplete || isPast ? undefined : block
}

function lastBlock(blocks: readonly Block[], { type, id }: JsonRecord): Block | undefined {
  const block = blocks.at(-1)
  // Without an index nothing shows that two encrypted pieces belong together, so each becomes its
  // own block.
  if (!block || block['type'] !== type || type === ENCRYPTED) return undefined
  return id === undefined || id === block['id'] ? block : undefined
}

function extend(block: Block, piece: JsonRecord): void {
  for (const field of ['text', 'summary']) {
    const more = piece[field]
    const known = block[field]
    // Text grows by appending: "a" and then "b" give "ab".
    if (typeof more === 'string') block[field] = (typeof known === 'string' ? known : '') + more
  }
  for (const field of ['data', 'signature']) {
    // These are replaced whole, not appended.
    if (typeof piece[field] === 'string') block[field] = piece[field]
  }
  for (const field of ['id', 'format']) {
    // The first value stays.
    if (typeof piece[field] === 'string') block[field] ??= piece[field]
  }
}

function isText(value: unknown): boolean {
  return typeof value === 'string' && value !== ''
}
