/*
 * Lists the files below a folder whose paths fit a pattern. The tool checks the folder, then
 * findFiles compiles the pattern once and walks depth first, in name order within each folder. All
 * levels of the walk share one list of paths, one count of visits and one deadline. The first
 * limit that is met ends the walk, and becomes the notice that there may be more.
 */
import type { Dirent } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { isFolder } from '../../base/paths.ts'
import { readCheck, resolveTarget } from './access.ts'
import { globMatcher, namedFolders, passedOver } from './glob.ts'
import { failure, searchAnswer } from './outcomes.ts'
import { type BuiltinTool, defineTool, filled } from './workspace.ts'

const MAX_GLOB_MATCHES = 500
/**
 * Counts folders, links and files that don't fit, too, not only matches.
 */
const MAX_GLOB_VISITED = 20_000
/** Some disks, and some patterns, are so slow that nobody would wait for the end. */
const TIME_LIMIT_MS = 15_000
/** How long the walk may keep the core from its other work at a time. */
const TURN_MS = 15

const byName = new Intl.Collator()

export const GLOB_TOOL: BuiltinTool = {
  definition: defineTool(
    'Glob',
    'Finds files inside the workspace whose paths match a pattern, such as "**/*.ts".',
    {
      pattern: { type: 'string', description: 'The pattern, with "*", "**" and "?"' },
      path: { type: 'string', description: 'Folder to look in (default: the workspace root)' },
    },
    ['pattern'],
  ),
  async run({ cwd, scope, guard }, { pattern: given, path }, signal) {
    const pattern = filled(given)?.trim()
    if (pattern === undefined) return failure('Glob requires a non-empty pattern.')
    const folder = filled(path)
    const base = folder === undefined ? cwd : resolveTarget(cwd, folder)
    const mayRead = readCheck(scope)
    if (!mayRead(base)) return failure(`Access denied: ${folder ?? '.'}`)
    if (!isFolder(base)) return failure(`Directory not found: ${folder ?? '.'}`)

    // Without a guard only the folder itself has been checked, not each path below it.
    const { paths, isCapped } = await findFiles(base, pattern, guard ? mayRead : () => true, signal)
    return searchAnswer(paths, 'No files matched.', isCapped)
  },
}

interface FoundFiles {
  /** From the folder on, in the order of the walk. */
  readonly paths: readonly string[]
  /**
   * True when a limit ended the walk, so that even an empty list doesn't prove that nothing fits.
   */
  readonly isCapped: boolean
}

async function findFiles(
  base: string,
  pattern: string,
  mayRead: (path: string) => boolean,
  signal: AbortSignal,
): Promise<FoundFiles> {
  const matches = globMatcher(pattern)
  // Without a slash the pattern is also tried on the bare name: "*.ts" finds src/a.ts, which it
  // doesn't fit as a whole path.
  const isNamePattern = !pattern.includes('/')
  const named = namedFolders(pattern)
  const skipped = passedOver(pattern)
  const deadline = Date.now() + TIME_LIMIT_MS
  const paths: string[] = []
  let visited = 0
  let turnEnds = Date.now() + TURN_MS

  /** Tells whether it came to its end. */
  const walk = async (folder: string, depth = 0): Promise<boolean> => {
    for (const entry of await entriesOf(join(base, folder))) {
      if (depth < named.length && entry.name !== named[depth]) continue
      if (paths.length >= MAX_GLOB_MATCHES || visited >= MAX_GLOB_VISITED || Date.now() > deadline) return false
      if (Date.now() > turnEnds) {
        // Lets waiting events be handled. The walk looks at the signal only here, so an abort
        // takes effect at the next pause.
        await setImmediate()
        signal.throwIfAborted()
        turnEnds = Date.now() + TURN_MS
      }
      visited += 1
      const path = folder === '' ? entry.name : `${folder}/${entry.name}`
      // Links are not followed, so the walk can't run in circles.
      if (entry.isSymbolicLink() || (entry.isDirectory() && skipped.includes(entry.name))) continue
      if (!mayRead(join(base, path))) continue
      if (entry.isDirectory()) {
        // A limit met further down must end the levels above as well.
        if (!(await walk(path, depth + 1))) return false
      } else if (matches(path) || (isNamePattern && matches(entry.name))) {
        paths.push(path)
      }
    }
    return true
  }
  const isWhole = await walk('')
  return { paths, isCapped: !isWhole }
}

/** Nothing for a folder that can't be listed. */
async function entriesOf(folder: string): Promise<readonly Dirent[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  return entries.sort((one, other) => byName.compare(one.name, other.name))
}
