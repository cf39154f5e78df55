import { inspect } from './commandRules/inspect.ts'
import { closeTarget, isOpen } from './commandRules/openWords.ts'
import type { GuardContext } from './context.ts'
import { DYNAMIC_SYNTAX, tokenize, type ShellToken } from './shellTokens.ts'
import type { CommandTarget } from './targets.ts'
import { denyFailure, refuse, type GuardDenial } from './verdict.ts'

type CommandAnalysis = { readonly allow: true; readonly paths: readonly CommandTarget[] } | GuardDenial

/**
 * What a command line touches, read from its words alone; or a denial when they don't tell it.
 * This is no wall: a test run does whatever the tests say. The sandbox around the agent's commands holds those.
 */
export function analyzeCommand(
  command: string,
  context: Pick<GuardContext, 'allowGitCommit'>,
  cwd: string,
): CommandAnalysis {
  try {
    if (command.trim() === '' || !cwd.startsWith('/')) refuse('Missing command or absolute cwd')
    return { allow: true, paths: findTargets(tokenize(command), context.allowGitCommit, cwd) }
  } catch (error) {
    return denyFailure(error, 'Command validation failed')
  }
}

function findTargets(
  tokens: readonly ShellToken[],
  allowGitCommit: boolean,
  startDirectory: string,
): readonly CommandTarget[] {
  const targets: CommandTarget[] = []
  let directory = startDirectory
  let moved = false
  let words: string[] = []
  /** One of the words may stand for other files than it says. */
  let uncertain = false
  /** A simple command has ended, and no word has followed. */
  let ended = false

  /** Tells whether the command has changed the directory. */
  const endCommand = (): boolean => {
    if (words.length === 0) refuse('Empty shell command')
    const found: CommandTarget[] = []
    const next = inspect(words, { cwd: directory, allowGitCommit, targets: found })
    const changed = next !== directory
    if (uncertain && (changed || found.some(({ kind }) => kind !== 'read' && kind !== 'cwd'))) refuse(DYNAMIC_SYNTAX)
    targets.push(...found.flatMap(closeTarget))
    moved ||= changed
    directory = next
    words = []
    uncertain = false
    ended = true
    return changed
  }

  const further = startsWithMove(tokens) ? tokens.slice(1) : tokens
  const namesDirectory = further.some(({ value, operator }) => !operator && (value === 'cd' || value === '-C'))
  for (let index = 0; index < tokens.length; index += 1) {
    const { value, operator, mayMatch = false } = tokens[index]!
    if (!operator) {
      words.push(value)
      uncertain ||= mayMatch
      ended = false
    } else if (/[<>]/.test(value)) {
      index += 1
      const target = redirect(value, tokens[index], directory)
      if (target) targets.push(target)
    } else {
      const changed = endCommand()
      // After "cd a && b; c" nobody knows where c runs: the directory has changed only if everything before went well.
      const goesOn = index < tokens.length - 1
      const isSure = value === '&&' || (value === '|' && !changed && !namesDirectory)
      if (!isSure && (changed || (moved && goesOn))) refuse('Conditional working directory cannot be verified')
      if (value.startsWith('|') && namesDirectory) refuse('Ambiguous working directory')
    }
  }
  if (words.length > 0) {
    endCommand()
  } else {
    const last = tokens.at(-1)
    if (!ended || (last?.operator && last.value !== ';' && last.value !== '\n')) refuse('Incomplete shell command')
  }
  return targets
}

/** "cd folder && …": all that follows runs there or not at all, both ends of a pipe too, as long as only "&&" and "|" join it. */
function startsWithMove([command, , operator]: readonly ShellToken[]): boolean {
  return command?.value === 'cd' && operator?.operator === true && operator.value === '&&'
}

function redirect(operator: string, target: ShellToken | undefined, directory: string): CommandTarget | undefined {
  if (!target || target.operator) return refuse('Missing redirection target')
  // After "<&-" and ">&-" bash closes the descriptor and takes the rest of the word for an argument of the command.
  if (operator.endsWith('&') && !/^(?:\d+|-)$/.test(target.value)) refuse('Unverified file descriptor redirection')
  if (operator.endsWith('>&')) return undefined
  // Nothing is kept there, so nothing can be lost.
  if (target.value === '/dev/null') return undefined
  const writes = operator.includes('>')
  if ((writes && target.mayMatch) || isOpen(target.value)) refuse(DYNAMIC_SYNTAX)
  return { path: target.value, cwd: directory, kind: writes ? 'write' : 'read' }
}
