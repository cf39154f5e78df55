import { ANY_NAME, ANY_TEXT, DYNAMIC_SYNTAX } from '../shellTokens.ts'
import type { CommandTarget } from '../targets.ts'
import { refuse } from '../verdict.ts'
import { beforeOptionEnd } from './simpleCommand.ts'

// Words that the shell completes: by the names of files, or by the value of a variable.

/** No argument makes these write or start anything, not even a file that is named like an option. */
const LOOKING = new Set(['cat', 'cut', 'du', 'echo', 'grep', 'head', 'ls', 'stat', 'tail', 'wc'])

/** These only look at the files that they are given, but have options that write. */
const TAKING_FILES = new Set(['diff', 'eslint', 'find', 'git', 'prettier', 'rg', 'sort', 'tsc', 'vitest'])

/** After "--" these hand on what they are given. */
const HANDING_ON = new Set(['npm', 'npx', 'pnpm', 'yarn'])

export const isOpen = (word: string): boolean => word.includes(ANY_NAME) || word.includes(ANY_TEXT)

/** Refuses a command that more could happen in than its words tell, whatever the shell makes of the open ones. */
export function requireHarmless(name: string, args: readonly string[]): void {
  const open = args.filter(isOpen)
  if (open.length === 0) return
  if (name !== 'echo' && open.some((word) => word.includes(ANY_TEXT))) refuse('Shell expansion cannot be verified')
  if (LOOKING.has(name)) return
  const options = beforeOptionEnd(args)
  // What begins with a folder is neither an option nor the name of a subcommand.
  const isFile = (word: string): boolean => /^[^-\0][^\0]*\//.test(word)
  const harmless = TAKING_FILES.has(name)
    ? (name === 'find' ? args : options).filter(isOpen).every(isFile) && !args.includes('commit')
    : HANDING_ON.has(name) && !options.some(isOpen)
  if (!harmless) refuse(DYNAMIC_SYNTAX)
}

/** What is read by way of a wildcard lies in the folder before it, or where links in there lead. */
export function closeTarget(target: CommandTarget): readonly CommandTarget[] {
  const { path, kind } = target
  // Nothing but a text to print.
  if (path.includes(ANY_TEXT)) return []
  const wildcard = path.indexOf(ANY_NAME)
  if (wildcard === -1) return [target]
  const folder = path.slice(0, path.lastIndexOf('/', wildcard) + 1)
  const names = path.slice(folder.length)
  if (kind !== 'read' || names.split('/').includes('..')) refuse(DYNAMIC_SYNTAX)
  return [{ ...target, path: folder || '.', names }]
}
