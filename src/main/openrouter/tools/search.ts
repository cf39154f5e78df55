import { closeSync, constants, fstatSync, openSync, readdirSync, readFileSync } from 'node:fs'
import { basename, join, relative } from 'node:path'
import type { ToolOutcome } from '../toolOutcome.ts'
import { isFolder } from '../../base/paths.ts'
import { readCheck, type ReadScope } from './access.ts'
import { globMatcher, PASSED_OVER } from './glob.ts'
import { answer, failure, searchAnswer } from './outcomes.ts'

export interface SearchRequest {
  readonly scope: ReadScope
  /** The canonical file or folder to search. */
  readonly target: string
  readonly pattern: string
  readonly ignoreCase: boolean
  /** Only files whose path or name fits. */
  readonly glob?: string
  /** The most lines. */
  readonly limit: number
}

/** The largest file that is searched. */
const MAX_FILE_BYTES = 2_097_152
const MAX_VISITED = 20_000
const BINARY_PROBE_BYTES = 8192
/** More than the answer can hold, and less than the memory can. */
const MAX_FOUND_CHARS = 67_108_864

/** Looks for a pattern where rg is not installed. It takes as long as the pattern makes it, so it runs in a process of its own. */
export function searchFiles({ scope, target, pattern, ignoreCase, glob, limit }: SearchRequest): ToolOutcome {
  let expression: RegExp
  try {
    expression = new RegExp(pattern, ignoreCase ? 'i' : '')
  } catch (error) {
    return failure(`Invalid regex pattern: ${(error as Error).message}`)
  }
  const mayRead = readCheck(scope)
  const fits = glob === undefined ? () => true : globMatcher(glob)
  const found: string[] = []
  let chars = 0
  const { files, isCapped } = isFolder(target) ? filesBelow(target) : { files: [target], isCapped: false }
  for (const file of files) {
    const path = relative(scope.cwd, file)
    if (!mayRead(file) || !(fits(path) || fits(basename(file)))) continue
    for (const [at, line] of linesOf(file).entries()) {
      if (!expression.test(line)) continue
      found.push(`${path}:${at + 1}:${line}`)
      chars += line.length
      if (found.length >= limit || chars > MAX_FOUND_CHARS) return answer(found.join('\n'))
    }
  }
  return searchAnswer(found, 'No matches found.', isCapped)
}

function filesBelow(root: string): { readonly files: readonly string[]; readonly isCapped: boolean } {
  const files: string[] = []
  let visited = 0
  /** Tells whether it came to its end. */
  const walk = (folder: string): boolean =>
    entriesOf(folder).every((entry) => {
      if (visited >= MAX_VISITED) return false
      visited += 1
      const path = join(folder, entry.name)
      if (PASSED_OVER.includes(entry.name) || entry.isSymbolicLink()) return true
      if (entry.isDirectory()) return walk(path)
      files.push(path)
      return true
    })
  const isWhole = walk(root)
  return { files, isCapped: !isWhole }
}

function entriesOf(folder: string): ReturnType<typeof readEntries> {
  try {
    return readEntries(folder)
  } catch {
    return []
  }
}

const readEntries = (folder: string) => readdirSync(folder, { withFileTypes: true })

/** None for what is no text, too large or no file at all. */
function linesOf(path: string): readonly string[] {
  let file: number | undefined
  try {
    file = openSync(path, constants.O_RDONLY | constants.O_NONBLOCK)
    const found = fstatSync(file)
    if (!found.isFile() || found.size > MAX_FILE_BYTES) return []
    const bytes = readFileSync(file)
    return bytes.subarray(0, BINARY_PROBE_BYTES).includes(0) ? [] : bytes.toString().split('\n')
  } catch {
    return []
  } finally {
    if (file !== undefined) closeSync(file)
  }
}
