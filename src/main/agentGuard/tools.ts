import { isAbsolute, resolve } from 'node:path'
import { isRecord, type JsonRecord } from '../../shared/json.ts'
import { isFolder } from '../base/paths.ts'
import { analyzeCommand } from './commands.ts'
import type { GuardContext } from './context.ts'
import { pathGuard } from './paths.ts'
import { type AccessKind, type CommandTarget, REGENERABLE_DIRS, within } from './targets.ts'
import { deny, denyFailure, nameCommand, withoutAsking, type GuardVerdict } from './verdict.ts'

/** No command that someone means names so many paths, and looking each up takes time. */
const TARGET_LIMIT = 2000

const BASH_INPUT_KEYS = ['command', 'description', 'timeout', 'run_in_background', 'dangerouslyDisableSandbox']

/** Judges a tool call, as an agent program announces it. Never throws. */
export function checkGuardTool(event: unknown, context: GuardContext): GuardVerdict {
  const verdict = judgeSafely(event, context)
  return verdict.allow || (context.canAsk ?? true) ? verdict : withoutAsking(verdict)
}

function judgeSafely(event: unknown, context: GuardContext): GuardVerdict {
  try {
    return judgeTool(event, context)
  } catch (error) {
    return denyFailure(error, 'Tool validation failed')
  }
}

function judgeTool(event: unknown, context: GuardContext): GuardVerdict {
  if (!isRecord(event)) return deny('Invalid hook input')
  const { hook_event_name: eventName, cwd, tool_name: tool, tool_input: input } = event
  if (eventName !== 'PreToolUse' || typeof cwd !== 'string' || !isAbsolute(cwd)) {
    return deny('Invalid hook event or cwd')
  }
  if (!isRecord(input)) return deny('Invalid tool input')
  switch (tool) {
    case 'Bash':
      return judgeBash(input, context, cwd)
    case 'Edit':
    case 'Write':
    case 'MultiEdit':
    case 'NotebookEdit': {
      const path = tool === 'NotebookEdit' ? input['notebook_path'] : input['file_path']
      return typeof path === 'string' ? judgeFile(path, context, cwd, 'write') : deny('Missing write target')
    }
    case 'Read':
    case 'Glob':
    case 'Grep': {
      const path = input['file_path'] ?? input['path'] ?? cwd
      if (typeof path !== 'string') return deny('Invalid read target')
      const verdict = judgeFile(path, context, cwd, 'read')
      const { pattern } = input
      return verdict.allow && tool === 'Glob' && typeof pattern === 'string'
        ? judgeGlob(pattern, context, resolve(cwd, path))
        : verdict
    }
    case 'WebSearch':
    case 'WebFetch':
    case 'TodoWrite':
      return { allow: true }
    default:
      return deny('Tool is not covered by the agent guard')
  }
}

/** Agent programs put the home folder in place of a "~" and drop blanks around a path, so these lead elsewhere than they say. */
function judgeFile(path: string, context: GuardContext, cwd: string, kind: AccessKind): GuardVerdict {
  return /^[\s~]|\s$/.test(path) ? deny('Invalid tool path') : pathGuard(context)([{ path, cwd, kind }])
}

/** A pattern can lead out of the folder that it is looked for in: by its fixed beginning, or by what stands behind that. */
function judgeGlob(pattern: string, context: GuardContext, folder: string): GuardVerdict {
  const wild = pattern.search(/[*?[{(!@+\\]/)
  const fixed = wild === -1 ? pattern : pattern.slice(0, pattern.lastIndexOf('/', wild) + 1)
  const rest = pattern.slice(fixed.length)
  if (/(?:^|[/{,(|])\.\.(?:$|[/},)|])|[{,(|]\s*[/~]|\\/.test(rest)) return deny('Invalid tool path')
  return fixed === '' ? { allow: true } : judgeFile(fixed, context, folder, 'read')
}

function judgeBash(input: JsonRecord, context: GuardContext, cwd: string): GuardVerdict {
  const { command, dangerouslyDisableSandbox } = input
  if (typeof command !== 'string' || dangerouslyDisableSandbox === true) {
    return deny('Invalid or unsandboxed Bash request')
  }
  const unknown = Object.keys(input).find((key) => !BASH_INPUT_KEYS.includes(key))
  if (unknown !== undefined) {
    return deny(`Bash parameter is not allowed in guarded runs: ${Array.from(unknown).slice(0, 40).join('')}`)
  }
  const verdict = checkGuardCommand(command, context, cwd)
  return verdict.allow ? verdict : nameCommand(verdict, command)
}

/** Judges a shell command that starts in `cwd`. Never throws. */
function checkGuardCommand(command: string, context: GuardContext, cwd: string): GuardVerdict {
  const check = pathGuard(context)
  const start: CommandTarget = { path: cwd, cwd, kind: 'cwd' }
  const started = check([start])
  if (!started.allow) return started
  const analysis = analyzeCommand(command, context, cwd)
  if (!analysis.allow) return analysis
  if (analysis.paths.length > TARGET_LIMIT) return deny('Too many paths in one command')
  // The command may change what kind of folder it starts in.
  const verdict = check([...analysis.paths, start])
  const missing = verdict.allow ? analysis.paths.find(isMissing)?.path : undefined
  return missing === undefined ? verdict : deny(`There is no such folder yet, so write it as ./${missing}`)
}

/** Some users let "cd" take a name without a folder for a variable or a user: "cd HOME" leads to the home folder then. */
function isMissing({ path, cwd, isBare }: CommandTarget, index: number, all: readonly CommandTarget[]): boolean {
  const place = resolve(cwd, path)
  // A build may be about to make it.
  if (!isBare || isFolder(place) || REGENERABLE_DIRS.includes(path.split('/', 1)[0]!)) return false
  const isMade = (target: CommandTarget): boolean =>
    ['make-directory', 'write-directory'].includes(target.kind) && within(place, resolve(target.cwd, target.path))
  return !all.slice(0, index).some(isMade)
}
