export { dateAndTime, timeOfDay } from '../../../shared/localTime.ts'

import { plainOutput } from './plainOutput.ts'

const MINUTE = 60_000

/** The age of a time. Every step rounds what the step before gave. */
export function timeAgo(time: number): string {
  const seconds = Math.round((Date.now() - time) / 1000)
  if (seconds < 45) return 'just now'
  const minutes = Math.round(seconds / 60)
  if (minutes < 60) return `${minutes}m ago`
  const hours = Math.round(minutes / 60)
  return hours < 24 ? `${hours}h ago` : `${Math.round(hours / 24)}d ago`
}

export function duration(start: number, end: number = Date.now()): string {
  const seconds = Math.max(0, Math.round((end - start) / 1000))
  return seconds < 60 ? `${seconds}s` : `${Math.floor(seconds / 60)}m ${seconds % 60}s`
}

/** How long until a time to come. */
export function resetIn(time: number): string {
  const minutes = Math.floor((time - Date.now()) / MINUTE)
  if (minutes <= 0) return 'now'
  if (minutes < 60) return `in ${minutes}m`
  const hours = Math.floor(minutes / 60)
  return hours < 24 ? `in ${hours}h ${minutes % 60}m` : `in ${Math.floor(hours / 24)}d ${hours % 24}h`
}

/** What a key hint begins with, written right before the key: "⌘K", "CtrlK". */
export const mod = /mac/i.test(globalThis.navigator?.platform ?? '') ? '⌘' : 'Ctrl'

/** A folder with the user's home folder as "~". */
export function shortPath(path: string): string {
  return path.replace(/^\/(Users|home)\/[^/]+/, '~')
}

/** Failures of these steps name the step and its folder first. */
const FAILED_STEP =
  /^(?:(?:Prepare|Restore|Remove) worktree|(?:Resolve task|Dispatch|Prepare) repository|Read applied diff|Git operation) .*?(?:failed|refused) in .+?: (.)/

/** What went wrong, for places with room for its first words only. */
export function reasonFirst(text: string): string {
  return plainOutput(text).replace(FAILED_STEP, (_, first: string) => first.toUpperCase())
}
