/*
 * Three tools with which a model reads, writes and edits single files. Each turns its loosely
 * typed arguments into a path, asks whether that path may be read or written, looks at what stands
 * there, and only then opens it through readRegular or writeRegular. Expected obstacles come back
 * as a failure outcome with a message; an error thrown while the file is opened is not caught here
 * and goes on to the caller. Nothing is kept from one call to the next.
 */
import { type Stats } from 'node:fs'
import { extname } from 'node:path'
import { targetAt } from '../../base/paths.ts'
import { MAX_FILE_BYTES } from '../../base/files.ts'
import type { ToolOutcome } from '../toolOutcome.ts'
import { IMAGE_TYPES } from '../userContent.ts'
import { readCheck, resolveTarget } from './access.ts'
import { answer, failure } from './outcomes.ts'
import { notRegular, readRegular, writeRegular } from './regularFiles.ts'
import { type BuiltinTool, count, defineTool, filled, shownPath, writableTarget } from './workspace.ts'

const DEFAULT_READ_LINES = 500
/**
 * A larger limit is cut down to this without an error; the header line of the answer shows the
 * range that was really given.
 */
const MAX_READ_LINES = 2000
/**
 * 2 MiB, measured on the whole file: a small offset and limit don't make a larger file readable.
 */
const MAX_READ_FILE_BYTES = 2_097_152
const MAX_IMAGE_FILE_BYTES = 10_485_760

const FILE_PATH = { type: 'string', description: 'Path of the file, absolute or relative to the workspace' } as const

export const READ_TOOL: BuiltinTool = {
  definition: defineTool(
    'Read',
    'Reads a text file with line numbers, or looks at an image file if the model has vision.',
    {
      file_path: FILE_PATH,
      offset: { type: 'integer', description: 'First line to return, counted from 1 (default 1)' },
      limit: { type: 'integer', description: 'Most lines to return (default 500)' },
    },
    ['file_path'],
  ),
  async run({ cwd, scope, allowImages }, { file_path: given, offset, limit }) {
    const path = filled(given)
    if (path === undefined) return failure('Read requires a non-empty file_path.')
    const target = resolveTarget(cwd, path)
    if (!readCheck(scope)(target)) return failure(`Access denied: cannot read ${path}`)
    const found = targetAt(target)
    if (!found) return failure(`File not found: ${path}`)
    if (found.isDirectory()) return failure(`Path is a directory: ${path}`)
    if (!found.isFile()) return failure(notRegular(path))

    // The extension alone decides, in upper or lower case; the content isn't looked at.
    const mime = IMAGE_TYPES[extname(target).toLowerCase()]
    if (mime !== undefined) return readImage(path, target, mime, found, allowImages)
    // The size known so far spares a read that can't succeed. readRegular counts again, since the
    // file may have grown or report no true size. An empty file gives an empty Buffer, which is
    // truthy, so only null counts as too large.
    const bytes = found.size > MAX_READ_FILE_BYTES ? null : await readRegular(target, MAX_READ_FILE_BYTES)
    if (!bytes) return failure(`File is too large (${found.size} bytes). Use Grep or specify a narrower file.`)
    return answer(numberedLines(bytes.toString(), count(offset) ?? 1, count(limit) ?? DEFAULT_READ_LINES))
  },
}

async function readImage(
  path: string,
  target: string,
  mime: string,
  { size }: Stats,
  allowImages: boolean,
): Promise<ToolOutcome> {
  // An answer and no failure: the model still learns that the file exists and how large it is.
  if (!allowImages) return answer(`Image file ${path} (${size} bytes). Selected model cannot read image inputs.`)
  const bytes = size > MAX_IMAGE_FILE_BYTES ? null : await readRegular(target, MAX_IMAGE_FILE_BYTES)
  if (!bytes) return failure(`Image file exceeds ${MAX_IMAGE_FILE_BYTES} bytes.`)
  return {
    ...answer(`Read image ${path} (${mime}, ${bytes.length} bytes).`),
    images: [`data:${mime};base64,${bytes.toString('base64')}`],
  }
}

function numberedLines(text: string, offset: number, limit: number): string {
  // A newline at the end begins one more, empty line: "a\nb\n" counts as 3. Even an empty file has
  // 1 line, so the default offset is never past the end.
  const lines = text.split('\n')
  if (offset > lines.length) return `(file has ${lines.length} lines; offset ${offset} is past EOF)`
  const shown = lines.slice(offset - 1, offset - 1 + Math.min(limit, MAX_READ_LINES))
  const numbered = shown.map((line, at) => `${offset + at}: ${line}`)
  return [`Showing lines ${offset}-${offset + shown.length - 1} of ${lines.length}`, ...numbered].join('\n')
}

export const WRITE_TOOL: BuiltinTool = {
  definition: defineTool(
    'Write',
    'Creates or overwrites a UTF-8 text file inside the workspace, with its parent folders when needed.',
    { file_path: FILE_PATH, content: { type: 'string', description: 'The full content of the file' } },
    ['file_path', 'content'],
  ),
  async run(workspace, { file_path: given, content }) {
    const path = filled(given)
    if (path === undefined) return failure('Write requires a non-empty file_path.')
    // An empty string passes, and leaves an empty file.
    if (typeof content !== 'string') return failure('Write requires a string content.')
    const target = writableTarget(workspace, path)
    if (target === undefined) return failure(`Write denied: ${path} is outside workspace root.`)
    const found = targetAt(target)
    // Nothing found is fine here, as the file is then created; a folder or a pipe is refused.
    if (found && !found.isFile()) return failure(notRegular(path))
    const bytes = Buffer.from(content)
    await writeRegular(target, bytes)
    return answer(`Wrote ${bytes.length} bytes to ${shownPath(workspace, target, path)}`)
  },
}

export const EDIT_TOOL: BuiltinTool = {
  definition: defineTool(
    'Edit',
    'Replaces an exact string in an existing file inside the workspace.',
    {
      file_path: FILE_PATH,
      old_string: { type: 'string', description: 'The exact text to replace' },
      new_string: { type: 'string', description: 'Its replacement' },
      replace_all: { type: 'boolean', description: 'Replace every occurrence instead of requiring a unique match' },
    },
    ['file_path', 'old_string', 'new_string'],
  ),
  async run(workspace, { file_path: given, old_string: old, new_string: replacement, replace_all: all }) {
    const path = filled(given)
    if (path === undefined) return failure('Edit requires a non-empty file_path.')
    // An empty old_string must not reach splitBytes: it would be found at the same place again and
    // again, and the loop there would not end.
    if (typeof old !== 'string' || old === '') return failure('Edit requires a non-empty old_string.')
    // An empty new_string is allowed and deletes the match.
    if (typeof replacement !== 'string') return failure('Edit requires a string new_string.')
    const target = writableTarget(workspace, path)
    if (target === undefined) return failure(`Edit denied: ${path} is outside workspace root.`)
    const found = targetAt(target)
    if (!found || found.isDirectory()) return failure(`File not found: ${path}`)
    if (!found.isFile()) return failure(notRegular(path))

    // As bytes: what isn't UTF-8 elsewhere in the file stays what it is.
    const bytes = found.size > MAX_FILE_BYTES ? null : await readRegular(target, MAX_FILE_BYTES)
    if (!bytes) return failure(`File is too large (${found.size} bytes). Change it with a command.`)
    const pieces = splitBytes(bytes, Buffer.from(old))
    const matches = pieces.length - 1
    if (matches === 0) return failure('Edit failed: old_string not found in file.')
    // Only a literal true replaces several matches; a string such as "true" does not.
    if (matches > 1 && all !== true) {
      return failure(`Edit failed: old_string matched ${matches} times. Provide more context or set replace_all: true.`)
    }
    const filler = Buffer.from(replacement)
    // Puts the replacement between the pieces: "a-b-c" split at "-" gives a, b, c, and with "+"
    // becomes a, +, b, +, c. The replacement goes in as it is, so "$&" has no special meaning as
    // it would in String.replace.
    await writeRegular(target, Buffer.concat(pieces.flatMap((piece, at) => (at === 0 ? [piece] : [filler, piece]))))
    const done = matches === 1 ? '1 replacement' : `${matches} replacements`
    return answer(`Edited ${shownPath(workspace, target, path)} (${done}).`)
  },
}

/**
 * Cuts at each match from left to right, without overlaps, and returns one piece more than there
 * are matches: "aaa" cut at "aa" gives "" and "a", so one match. The pieces are views into the
 * given buffer, not copies, so that buffer must stay unchanged until they are joined.
 */
function splitBytes(bytes: Buffer, separator: Buffer): readonly Buffer[] {
  const pieces: Buffer[] = []
  let start = 0
  for (let at = bytes.indexOf(separator); at !== -1; at = bytes.indexOf(separator, start)) {
    pieces.push(bytes.subarray(start, at))
    start = at + separator.length
  }
  return [...pieces, bytes.subarray(start)]
}
