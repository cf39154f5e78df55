import type { AgentFailure } from '../../shared/fallback.ts'
import { present } from '../../shared/json.ts'
import { PROGRAMS } from '../../shared/programs/index.ts'
import type { AgentProvider } from '../../shared/types.ts'
import { NOT_LOGGED_IN } from '../accounts/usage/records.ts'
import { claudeFailures } from './claude/failures.ts'
import { codexFailures } from './codex/failures.ts'
import type { AgentResult } from './contract.ts'
import { parseResetTime } from './resetTime.ts'

/** What programs say when they fail. The first match counts. */
export type FailureWords = readonly (readonly [RegExp, AgentFailure])[]

/** What single programs say, where the general words would miss it or take it for something else. */
const OWN_WORDS: Readonly<Record<AgentProvider, FailureWords>> = {
  claude: claudeFailures,
  codex: codexFailures,
  gemini: [],
  cursor: [],
  openrouter: [],
}

const MISSING_PROGRAM = /Failed to start (\S+): spawn \S+ ENOENT/

const COMMANDS = Object.values(PROGRAMS)
  .map(({ command }) => command)
  .join('|')

const USAGE_LIMIT = anyOf(
  /usage limit/,
  /rate[ _-]?limit/,
  /hit your limit/,
  /limit reached/,
  /limit will reset/,
  /out of (?:credits|tokens)/,
  /quota/,
  /resource[ _-]?exhausted/,
  /\b429\b/,
  /too many requests/,
)

const GENERAL_WORDS: FailureWords = [
  [USAGE_LIMIT, { kind: 'usage limit' }],
  [new RegExp(`\\b(?:${COMMANDS}) is out of date`, 'i'), { kind: 'out of date' }],
  [
    anyOf(
      /not logged in/,
      /not authenticated/,
      /authentication required/,
      /login required/,
      /please log ?in/,
      /unauthenticated/,
    ),
    { kind: 'no login' },
  ],
  [
    anyOf(
      /\benoent\b/,
      new RegExp(`failed to start (?:${COMMANDS}): `),
      new RegExp(`\\b(?:${COMMANDS}) ended without an answer`),
      /execvp\(\) of '[^'"]+' failed:\s*no such file or directory/,
    ),
    { kind: 'unavailable' },
  ],
  // One false match blocks the model in every task until the application is started again: hence the narrow gaps.
  [
    anyOf(
      /model (?:\S+ )?(?:(?:was|is) )?not found/,
      /model [^\n]{0,80}does not exist/,
      /(?:not supported|unsupported)[^\n]{0,60}\bmodel\b/,
      /model (?:\S+ )?is (?:currently )?(?:not available|unavailable|not supported|unsupported)/,
      /model unavailable/,
      /(?:do|does) not have access to[^\n]{0,60}\bmodel\b/,
      /unknown model/,
      /invalid model/,
      /model_not_found/,
      /switch to an included model/,
    ),
    { kind: 'unknown model' },
  ],
]

function anyOf(...patterns: readonly RegExp[]): RegExp {
  return new RegExp(patterns.map(({ source }) => source).join('|'), 'i')
}

/** How long a provider that has too much to do is left alone. */
const BUSY_MS = 5 * 60_000

/**
 * Why a run has failed: as the program itself names it, else by what it says. Each program's words are looked for in its own
 * runs only, and never in what the agent has written: its work can be about limits and logins.
 */
export function refusalOf(
  provider: AgentProvider,
  errorMessage: string,
  named?: AgentFailure,
  now = Date.now(),
): AgentFailure | undefined {
  const words: FailureWords = [[MISSING_PROGRAM, { kind: 'not installed' }], ...OWN_WORDS[provider], ...GENERAL_WORDS]
  const failure = named ?? words.find(([pattern]) => pattern.test(errorMessage))?.[1]
  if (!failure) return undefined
  const { kind, ofModel = kind === 'unknown model' } = failure
  const announced = (): number | null => (ofModel ? null : parseResetTime(errorMessage, now))
  return { until: kind === 'busy' ? now + BUSY_MS : announced(), ...failure, ofModel }
}

/** How a failed run tells of itself. */
export function toldFailure(
  provider: AgentProvider,
  errorMessage: string,
  named?: AgentFailure,
): Pick<AgentResult, 'errorMessage' | 'refusal'> {
  return { errorMessage, ...present({ refusal: refusalOf(provider, errorMessage, named) }) }
}

/** Null for a run that has not failed, was cancelled, or failed in an ordinary way. */
export function failureOf({ cancelled, isError, refusal }: AgentResult): AgentFailure | null {
  return cancelled || !isError ? null : (refusal ?? null)
}

/** What the user reads of a failed run. */
export function failureReason(result: AgentResult): string {
  const { errorMessage = '' } = result
  switch (failureOf(result)?.kind) {
    case 'not installed': {
      const [, command] = MISSING_PROGRAM.exec(errorMessage) ?? []
      return `\`${command}\` was not found. Install an agent tool, log in to it, and try again.`
    }
    case 'no login': {
      // Claude Code names a command that only its own window knows.
      const told = errorMessage.replace(/^Not logged in · Please run \/login$/, '')
      return told === '' ? NOT_LOGGED_IN : `${NOT_LOGGED_IN}\n${told}`
    }
    default:
      return errorMessage || 'unknown error'
  }
}
