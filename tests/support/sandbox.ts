type Expression = string | readonly Expression[]

/** What a process attempts: an operation on a file, or on a connection to "host:port" or to a socket's path. */
export interface Attempt {
  readonly operation: string
  readonly path?: string
  readonly local?: string
  readonly remote?: string
  readonly sameSandbox?: boolean
}

/**
 * Decides as the macOS sandbox does: the last rule that matches holds, but one for an operation's own name holds against
 * every rule for its group.
 */
export function allows(profile: string, attempt: Attempt): boolean {
  let allowed = false
  let byName = false
  for (const [verdict, ...rest] of parse(profile)) {
    const words = rest.filter((part) => typeof part === 'string')
    const filters = rest.filter((part) => typeof part !== 'string' && part[0] !== 'with')
    const named = words.includes(attempt.operation)
    const covered = named || words.some((word) => word === 'default' || coversGroup(word, attempt.operation))
    if (verdict === 'version' || !covered || (byName && !named)) continue
    if (filters.length > 0 && !filters.some((filter) => matches(filter, attempt))) continue
    allowed = verdict === 'allow'
    byName = named
  }
  return allowed
}

function coversGroup(word: string, operation: string): boolean {
  return word.endsWith('*') && operation.startsWith(word.slice(0, -1))
}

function matches(filter: Expression, attempt: Attempt): boolean {
  const [kind, ...rest] = filter as readonly Expression[]
  const text = typeof rest.at(-1) === 'string' ? (JSON.parse(rest.at(-1) as string) as string) : ''
  const path = attempt.path ?? ''
  switch (kind) {
    case 'literal':
    case 'path-literal':
      return path === text
    case 'subpath':
      return path === text || path.startsWith(`${text}/`)
    case 'regex':
      return new RegExp(text).test(path)
    case 'require-any':
      return rest.some((part) => matches(part, attempt))
    case 'require-all':
      return rest.every((part) => matches(part, attempt))
    case 'require-not':
      return !matches(rest[0]!, attempt)
    case 'target':
      return attempt.sameSandbox === true
    case 'local':
    case 'remote': {
      const address = attempt[kind]
      if (address === undefined) return false
      if (rest[0] === 'unix-socket') return matches(rest[1]!, { ...attempt, path: address })
      return address === text || (text.endsWith(':*') && address.startsWith(text.slice(0, -1)))
    }
    default:
      throw new Error(`Unknown filter ${String(kind)}`)
  }
}

function parse(profile: string): readonly (readonly Expression[])[] {
  const tokens = profile.replaceAll(/^;;.*$/gm, '').match(/"(?:[^"\\]|\\.)*"|[()]|[^\s()"]+/g) ?? []
  const stack: Expression[][] = [[]]
  for (const token of tokens) {
    if (token === '(') stack.push([])
    else if (token === ')') stack.at(-2)!.push(stack.pop()!)
    // The only bare word in a place for texts.
    else stack.at(-1)!.push(token === 'same-sandbox' ? '"same-sandbox"' : token)
  }
  return stack[0] as (readonly Expression[])[]
}
