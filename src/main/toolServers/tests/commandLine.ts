/*
 * Turns a typed argument list into a record with `cwd`, `timeoutSec` and `command`. Options are
 * read from the front until `--` or the first word without a leading dash; what remains becomes
 * the command. Keys that were not given are left out instead of being set to undefined.
 */
import { shellWord } from '../../base/shellQuote.ts'

const OPTIONS: Readonly<Record<string, 'cwd' | 'timeoutSec' | 'command'>> = {
  '--cwd': 'cwd',
  '--timeout': 'timeoutSec',
  '--command': 'command',
}

/** The arguments of `run_tests`, as somebody types them. */
export function parseRunArgs(args: readonly string[]): Readonly<Record<string, unknown>> {
  const options: Record<string, string> = {}
  let words: readonly string[] = []
  for (let index = 0; index < args.length; index += 1) {
    const arg = args[index]!
    // `--cwd=a=b` splits at the first "=" into `--cwd` and `a=b`. Without "=" nothing matches, so
    // the name is the whole argument and `joined` stays undefined.
    const [, name = arg, joined] = /^(--\w+)=(.*)$/s.exec(arg) ?? []
    const option = Object.hasOwn(OPTIONS, name) ? OPTIONS[name] : undefined
    if (arg === '--' || !arg.startsWith('-')) {
      words = args.slice(arg === '--' ? index + 1 : index)
      break
    }
    if (option === undefined) throw new Error(`Unknown option: ${arg}`)
    // Steps onto the value, so that the loop doesn't read it as the next option.
    if (joined === undefined) index += 1
    const value = joined ?? args[index]
    if (value === undefined) throw new Error(`Missing value for ${arg}`)
    options[option] = value
  }
  if (options['command'] !== undefined && words.length > 0) {
    throw new Error('Pass either --command or positional command arguments, not both')
  }
  const { timeoutSec, ...texts } = options
  return {
    ...texts,
    ...(timeoutSec === undefined ? {} : { timeoutSec: Number(timeoutSec) }),
    ...(words.length > 0 ? { command: commandText(words) } : {}),
  }
}

/** A single word may be a whole command line. */
function commandText(words: readonly string[]): string {
  return words.length === 1 ? words[0]! : words.map((word) => shellWord(word, /^[\w./:@%+=,-]+$/)).join(' ')
}
