/*
 * Searches file contents with rg or, where that is missing, with a program run by the same
 * executable as the core. The tool checks arguments and target, and packs them into one request
 * that serves both ways. Both start their process through search, which bounds its time and output
 * and tells how it ended. What rg prints is checked once more, file by file, since rg knows
 * nothing of the scope; the other program is given the scope in its request.
 */
import { relative, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { agentEnv } from '../../base/env.ts'
import { canonicalPath, targetAt } from '../../base/paths.ts'
import { startProcess } from '../../base/processes.ts'
import type { ToolOutcome } from '../toolOutcome.ts'
import { readCheck, resolveTarget } from './access.ts'
import { passedOver } from './glob.ts'
import { answer, failure } from './outcomes.ts'
import { notRegular } from './regularFiles.ts'
import type { SearchRequest } from './search.ts'
import { type BuiltinTool, count, defineTool, filled } from './workspace.ts'

const DEFAULT_GREP_LIMIT = 100
const MAX_GREP_LIMIT = 500
/**
 * Crossing this many bytes of output ends the process.
 */
const MAX_SEARCH_OUTPUT = 2_097_152
const TIME_LIMIT_MS = 15_000

export const GREP_TOOL: BuiltinTool = {
  definition: defineTool(
    'Grep',
    'Searches file contents for a regular expression.',
    {
      pattern: { type: 'string', description: 'The regular expression' },
      path: { type: 'string', description: 'File or folder to search (default: the workspace root)' },
      glob: { type: 'string', description: 'Only files whose names match, such as "*.ts"' },
      ignore_case: { type: 'boolean', description: 'Ignore upper and lower case' },
      limit: { type: 'integer', description: 'Most matching lines to return (default 100, max 500)' },
    },
    ['pattern'],
  ),
  async run({ cwd, scope }, { pattern, path, glob, ignore_case: ignoreCase, limit }, signal) {
    // The pattern isn't trimmed, because spaces count in a regular expression.
    if (typeof pattern !== 'string' || pattern === '') return failure('Grep requires a non-empty pattern.')
    const place = filled(path)
    const target = place === undefined ? cwd : resolveTarget(cwd, place)
    if (!readCheck(scope)(target)) return failure(`Access denied: ${place ?? '.'}`)
    const found = targetAt(target)
    if (!found) return failure(`Path not found: ${place ?? '.'}`)
    if (!found.isFile() && !found.isDirectory()) return failure(notRegular(place ?? '.'))
    const filter = filled(glob)?.trim()
    const request: SearchRequest = {
      scope,
      target,
      pattern,
      ignoreCase: ignoreCase === true,
      ...(filter === undefined ? {} : { glob: filter }),
      limit: Math.min(count(limit) ?? DEFAULT_GREP_LIMIT, MAX_GREP_LIMIT),
    }
    // Only a missing rg leads to the second way; when rg fails or finds nothing, that is the
    // result.
    return (await searchWithRg(request, signal)) ?? searchAlone(request, signal)
  },
}

/** Undefined where rg is not installed. */
async function searchWithRg(request: SearchRequest, signal: AbortSignal): Promise<ToolOutcome | undefined> {
  const { scope, target, pattern, ignoreCase, glob, limit } = request
  // The file name is asked for because rg leaves it out when it searches a single file, and
  // readableLines needs it. The limit given here holds for each file, so readableLines applies it
  // again to the whole. The "--" keeps a pattern that begins with a dash from being taken for an
  // option.
  const args = [
    '--no-heading',
    '--line-number',
    '--color=never',
    '--with-filename',
    '--max-count',
    String(limit),
    ...(ignoreCase ? ['-i'] : []),
    ...(glob === undefined ? [] : filters(glob)),
    '--',
    pattern,
    target,
  ]
  const { code, output, errors, isMissing, isCut } = await search('rg', args, scope.cwd, signal)
  if (isMissing) return undefined
  // By this code rg tells that it found nothing and met no error.
  if (code === 1) return answer('No matches found.')
  // It ends with 2 also when it has found a lot and only one folder could not be read.
  const isUsable = code === 0 || ((code === 2 || isCut) && output !== '')
  if (!isUsable) return failure(errors.trim() || 'Grep failed.')
  // The last line of cut output may be broken off in the middle, so it is dropped.
  const lines = output.split('\n').slice(0, isCut ? -1 : undefined)
  const found = readableLines(lines, request)
  return answer(found.length > 0 ? found.join('\n') : 'No matches found.')
}

/** Such as "**" would open hidden folders. The last filter that fits a name decides. */
function filters(glob: string): readonly string[] {
  return [glob, ...passedOver(glob).map((name) => `!${name}`)].flatMap((filter) => ['--glob', filter])
}

function readableLines(lines: readonly string[], { scope, limit }: SearchRequest): readonly string[] {
  const mayRead = readCheck(scope)
  // Keeps the canonical path of each file, so that a file with many matches is resolved once.
  const files = new Map<string, string>()
  const canonical = (file: string): string => {
    const known = files.get(file) ?? canonicalPath(resolve(scope.cwd, file))
    files.set(file, known)
    return known
  }
  const found: string[] = []
  for (const line of lines) {
    // Counts only lines that were let through, so matches in unreadable files don't use up the
    // limit.
    if (found.length >= limit) break
    if (line === '') continue
    // Splits at the first number between colons: "a.ts:12:x: 3:4" gives a.ts, 12 and "x: 3:4".
    const [, file, number, text] = /^(.*?):(\d+):([\s\S]*)$/.exec(line) ?? []
    if (file === undefined) found.push(line)
    else if (mayRead(canonical(file))) found.push(`${relative(scope.cwd, canonical(file)) || file}:${number}:${text}`)
  }
  return found
}

async function searchAlone(request: SearchRequest, signal: AbortSignal): Promise<ToolOutcome> {
  const { cwd } = request.scope
  // The build puts the program beside the core; there is none when the core runs from its sources.
  const program = fileURLToPath(new URL('openrouter/search.js', import.meta.url))
  const { code, output } = await search(process.execPath, [program], cwd, signal, JSON.stringify(request))
  // A process that was killed has no exit code 0, so running out of time ends as this failure,
  // too.
  return code === 0 ? (JSON.parse(output) as ToolOutcome) : failure('Grep failed.')
}

interface SearchEnd {
  readonly code: number | null
  readonly output: string
  readonly errors: string
  readonly isMissing: boolean
  /** It was ended because it printed too much. */
  readonly isCut: boolean
}

async function search(
  command: string,
  args: readonly string[],
  cwd: string,
  signal: AbortSignal,
  stdin?: string,
): Promise<SearchEnd> {
  // Needed before the start: a signal that has already been aborted would not call a listener
  // added later.
  signal.throwIfAborted()
  const output: Buffer[] = []
  const errors: Buffer[] = []
  let size = 0
  const running = startProcess(command, args, {
    cwd,
    env: agentEnv(),
    ...(stdin === undefined ? {} : { stdin }),
    onStdout: (chunk) => {
      // The chunk that crosses the limit is still kept, and later ones are dropped. The size
      // therefore ends above the limit, which is how isCut is known.
      if (size > MAX_SEARCH_OUTPUT) return
      output.push(chunk)
      size += chunk.length
      if (size > MAX_SEARCH_OUTPUT) kill()
    },
    onStderr: (chunk) => void errors.push(chunk),
    trailingOutputMs: 200,
    endGroup: true,
  })
  const kill = (): void => running.signal('SIGKILL')
  // Running out of time doesn't set isCut, so what rg had printed until then is not used.
  const timer = setTimeout(kill, TIME_LIMIT_MS)
  signal.addEventListener('abort', kill, { once: true })
  const { code, failure: problem } = await running.end
  clearTimeout(timer)
  // The signal may outlive this search; without this, each search would leave a listener on it.
  signal.removeEventListener('abort', kill)
  return {
    code,
    output: Buffer.concat(output).toString(),
    errors: Buffer.concat(errors).toString(),
    isMissing: (problem as NodeJS.ErrnoException | undefined)?.code === 'ENOENT',
    isCut: size > MAX_SEARCH_OUTPUT,
  }
}
