import { groupBy } from '../../base/grouped.ts'
import type { VerifyResult } from '../types.ts'

// What the checks could not say of a task, in words for the user.

const MOST_NAMED = 3

/** Folders by their names, of which the first tell enough. */
export function named(folders: readonly string[]): string {
  const first = folders.slice(0, MOST_NAMED).map((name) => `\`${name}\``)
  const more = folders.length - first.length
  return [...first, ...(more > 0 ? [`${more} more`] : [])].join(', ').replace(/, ([^,]*)$/, ' and $1')
}

/** With what it has run that can be older than the task. */
export function agedNote({ lent, outdated }: VerifyResult, owner = 'you have'): string | undefined {
  const notes = [lent && `${named(lent)} as ${owner} it`, outdated && `${named(outdated)} outdated`].filter(Boolean)
  return notes.length > 0 ? `with ${notes.join(' and ')}` : undefined
}

export function leftOutNote({ leftOut }: VerifyResult): string {
  return leftOut === undefined ? '' : ` · without ${named(leftOut)}, too large to be lent`
}

/** Where no check has told anything of the task: why each has not. */
export function silenceOf(checks: readonly VerifyResult[]): string | undefined {
  const reasons = checks.flatMap((check) => reasonOfSilence(check) ?? [])
  return checks.length > 0 && reasons.length === checks.length
    ? `no check has passed: ${reasons.join('; ')}`
    : undefined
}

function reasonOfSilence({ command, status, unchecked }: VerifyResult): string | undefined {
  if (status === 'skipped') return `\`${command}\` was skipped`
  if (status === 'timeout') return `\`${command}\` ran out of time`
  return unchecked ? `\`${command}\` fails without this task, too` : undefined
}

/** Why some have not passed. The user is to know it also where a reviewer takes a failure for none of the task's. */
export function openChecks(checks: readonly VerifyResult[]): string | undefined {
  const reasons = checks.flatMap((check) => {
    const fails = check.status === 'failed' || check.status === 'not_reached'
    return fails ? `\`${check.command}\` fails` : (reasonOfSilence(check) ?? [])
  })
  return silenceOf(checks) ?? (reasons.join('; ') || undefined)
}

/** What is to be known before the task lands. */
export function doubtAbout(checks: readonly VerifyResult[]): string | undefined {
  const passed = groupBy(checks, (check) => (check.status === 'passed' ? agedNote(check) : undefined))
  const aged = [...passed].map(([note, some]) => {
    const areAll = some.length > 1 && some.length === checks.length
    return note && `${areAll ? 'all checks' : named(some.map(({ command }) => command))} passed ${note}`
  })
  return [openChecks(checks), ...aged].filter(Boolean).join('; ') || undefined
}
