/*
 * Answers two requests of an agent: the text of one file, and a list of the project's documents.
 * Both resolve a named path through resolveSafe first and work on the real path it gives, then
 * show paths by their label, which also names the resource that pages belong to. The text read
 * last is kept in module state between calls, while the list is walked anew each time.
 */
import { type Dirent, readdirSync, statSync } from 'node:fs'
import { join, relative, sep } from 'node:path'
import type { JsonRecord } from '../../../shared/json.ts'
import { inside } from '../../base/paths.ts'
import { page } from '../pages.ts'
import type { ProjectToolsContext } from './context.ts'
import { isBinary, MAX_FILE_BYTES, readIfExists } from '../../base/files.ts'
import { pageOfLines } from './lineWindow.ts'
import { label, resolveSafe, roots } from './paths.ts'
import { fail, text, type ToolResult } from './results.ts'

export const MAX_DOCS = 300

const MAX_DEPTH = 10
const DOC_SKIP = new Set([
  'node_modules',
  '.git',
  '.kivo',
  'build',
  'out',
  'dist',
  'vendor',
  'Pods',
  '.venv',
  'coverage',
  '.next',
  'target',
])

export function readFileTool(context: ProjectToolsContext, args: JsonRecord): ToolResult {
  const { path: named, offset, limit, cursor } = args
  if (typeof named !== 'string') return fail('Pass "path": a file path relative to the project folder.')
  const found = resolveSafe(context, named, 'file')
  if ('error' in found) return fail(found.error)
  const { size } = statSync(found.path)
  // The size is checked before any text is loaded, so a file over the limit is never read into
  // memory.
  if (size > MAX_FILE_BYTES) return fail(`"${named}" is too large (${size} bytes); use native file tools.`)
  const body = readText(found.path)
  if (body === undefined) return fail(`"${named}" is a binary file; only text files can be read.`)
  const shown = label(context, found.path)
  return pageOfLines({ resource: `read_file:${shown}`, title: `File: ${shown}`, body, offset, limit, cursor })
}

/**
 * Holds a single file, which suits paging: each page needs the whole text again, and reading
 * another file replaces it.
 */
let latest: { readonly state: string; readonly body: string } | undefined

/** The text of a file, read anew only when its size or times have changed; undefined for a binary file. */
function readText(path: string): string | undefined {
  // Taken before the text is read: if the file is written in between, the kept state is the older
  // one and the next call reads again.
  const { ino, size, mtimeNs, ctimeNs } = statSync(path, { bigint: true })
  // A path cannot hold a zero character, so the joined parts cannot run into each other.
  const state = [path, ino, size, mtimeNs, ctimeNs].join('\0')
  if (latest?.state === state) return latest.body
  if (isBinary(path)) return undefined
  const body = readIfExists(path)
  if (body === null) throw new Error('File became unreadable')
  latest = { state, body }
  return body
}

/** Everything in folders named "docs", and the text files elsewhere. */
export function listDocs(context: ProjectToolsContext, named: unknown, cursor: unknown): ToolResult {
  const { project, hidden } = roots(context)
  let start = project
  if (typeof named === 'string' && !['', '.'].includes(named.trim())) {
    const repo = named.trim().replace(/\/+$/, '')
    // Asked before the path is resolved, so that the answer names the project setting as the
    // reason.
    if (context.hiddenRepos.includes(repo)) {
      return fail(`Repository "${repo}" is hidden in the project settings: it is not readable.`)
    }
    const found = resolveSafe(context, named, 'dir')
    if ('error' in found) return fail(found.error)
    start = found.path
  }

  const isHidden = (folder: string): boolean => hidden.some((root) => inside(root, folder))
  const lines: string[] = []
  let complete = true
  for (const path of documents(start, relative(project, start).split(sep).some(isDocs), isHidden)) {
    // Only a path beyond the limit proves that the list is cut: with exactly 300 documents it
    // stays complete, and the 301st ends the walk.
    complete = lines.length < MAX_DOCS
    if (!complete) break
    lines.push(`- ${label(context, path)}`)
  }
  const shown = label(context, start)
  if (lines.length === 0) return text(`No docs found under ${shown}.`)
  const more = `more than ${MAX_DOCS} entries; pass a narrower path`
  const body = complete ? lines : [...lines, `…(${more})`]
  return page(`list_docs:${shown}`, body.join('\n'), cursor, complete ? {} : { omissions: [more] })
}

function isDocs(name: string): boolean {
  return name.toLowerCase() === 'docs'
}

const byName = new Intl.Collator()

/** A folder's own files come before those of its folders. Links are passed over. */
function* documents(
  folder: string,
  documentation: boolean,
  isHidden: (folder: string) => boolean,
  depth = 0,
): Generator<string> {
  const entries = readFolder(folder).toSorted((a, b) => byName.compare(a.name, b.name))
  for (const entry of entries) {
    if (entry.isFile() && (documentation || /\.(md|mdx|txt)$/i.test(entry.name))) yield join(folder, entry.name)
  }
  // The starting folder has depth 0, so files ten folders below it are still listed.
  if (depth === MAX_DEPTH) return
  for (const entry of entries) {
    const path = join(folder, entry.name)
    // This tests subfolders only. A folder such as "dist" is passed over on the way down but is
    // listed when the agent names it as the start.
    if (!entry.isDirectory() || entry.name.startsWith('.') || DOC_SKIP.has(entry.name) || isHidden(path)) continue
    yield* documents(path, documentation || isDocs(entry.name), isHidden, depth + 1)
  }
}

function readFolder(folder: string): readonly Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true })
  } catch {
    // A folder that cannot be read counts as empty, so the rest of the list still comes out.
    return []
  }
}
