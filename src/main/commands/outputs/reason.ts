import { plainText } from './extractors.ts'
import { failedName, isAside, tellsReason } from './lineVerdict.ts'

/** The line that says most: what has failed and why, then why alone, then what alone. */
export function failureReason(printed: string): string {
  const lines = plainText(printed)
    .split('\n')
    .flatMap((line) => line.trim() || [])
  const telling = lines.filter((line) => !isAside(line))
  const failed = telling.filter((line) => failedName(line) !== '')
  const reason =
    failed.find((line) => line.includes(' - ')) ??
    telling.find(tellsReason) ??
    failed[0] ??
    telling.find((line) => /fail|fatal|error/i.test(line)) ??
    telling.at(-1) ??
    ''
  // A heading says what follows.
  const below = lines.slice(lines.indexOf(reason))
  return below.slice(0, below.findIndex((line) => !line.endsWith(':')) + 1).join(' ')
}
