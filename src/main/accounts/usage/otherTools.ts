import { asRecord, type JsonRecord, listOf, numberOf, present, textOf } from '../../../shared/json.ts'
import type { QuotaGroup, SubscriptionUsage, UsageWindow } from '../../../shared/types.ts'
import {
  AGY_AUTH_ERR,
  AGY_USAGE_ARGS,
  askTool,
  cursorPlan,
  isCursorLoggedIn,
  isMissingTool,
  isSignInFailure,
} from '../credentials.ts'
import { base, clampPercent, NOT_LOGGED_IN, timeOf } from './records.ts'

/** Antigravity tells its usage itself. It serves Claude models too, from a pool of their own. */
export async function fetchGemini(): Promise<SubscriptionUsage> {
  const answer = await askTool('agy', AGY_USAGE_ARGS)
  const start = base('gemini')
  if (answer.failed) {
    if (isMissingTool(answer.result)) return { ...start, message: 'Antigravity CLI (`agy`) not found' }
    const message = isSignInFailure(answer.result) ? NOT_LOGGED_IN : 'Could not read Antigravity usage'
    return { ...start, message }
  }
  if (answer.fields['status'] !== 'SUCCESS') {
    const error = textOf(answer.fields['error']) ?? 'Could not read Antigravity usage'
    return { ...start, message: AGY_AUTH_ERR.test(error) ? NOT_LOGGED_IN : error }
  }
  const usage = readAgyUsage(answer.fields)
  if (!usage.fiveHour && !usage.weekly && !usage.quotaGroups) {
    return { ...start, message: 'No Antigravity usage data available' }
  }
  return { ...start, status: 'ok', ...usage, source: 'api' }
}

/** Cursor Agent tells its login and plan, but not how much is used. */
export async function fetchCursor(): Promise<SubscriptionUsage> {
  const answer = await askTool('cursor-agent', ['status', '--format', 'json'])
  const start = base('cursor')
  if (answer.failed) {
    if (isMissingTool(answer.result)) return { ...start, message: 'Cursor Agent CLI (`cursor-agent`) not found' }
    const message = isSignInFailure(answer.result) ? NOT_LOGGED_IN : 'Could not read Cursor Agent status'
    return { ...start, message }
  }
  if (!isCursorLoggedIn(answer.fields)) return { ...start, message: NOT_LOGGED_IN }
  return {
    ...start,
    status: 'ok',
    ...present({ plan: await cursorPlan() }),
    message: 'Usage percent is not available from Cursor Agent CLI',
    source: 'api',
  }
}

interface AgyUsage {
  readonly fiveHour: UsageWindow | null
  readonly weekly: UsageWindow | null
  readonly quotaGroups?: readonly QuotaGroup[]
}

export function readAgyUsage(answer: JsonRecord): AgyUsage {
  const groups = listOf(asRecord(asRecord(answer['command'])['data'])['groups']).map(asRecord)
  const named = (part: string) => (group: JsonRecord) => (textOf(group['name']) ?? '').toLowerCase().includes(part)
  const claude = groups.find(named('claude'))
  const main = groups.find(named('gemini models')) ?? groups.find((group) => !named('claude')(group))
  const claudeWindows = groupWindows(claude)
  const hasClaude = claudeWindows.fiveHour !== null || claudeWindows.weekly !== null
  return {
    ...groupWindows(main),
    ...(hasClaude ? { quotaGroups: [{ id: 'claude', label: 'Claude (agy)', ...claudeWindows }] } : {}),
  }
}

function groupWindows(group: JsonRecord | undefined): Pick<AgyUsage, 'fiveHour' | 'weekly'> {
  const buckets = listOf(group?.['buckets']).map(asRecord)
  const window = (name: string): UsageWindow | null => {
    const bucket = buckets.find((entry) => entry['window'] === name)
    const left = numberOf(bucket?.['remaining_fraction'])
    if (left === undefined) return null
    const resetsAt = timeOf(bucket?.['reset_time'])
    return {
      usedPercent: clampPercent((1 - left) * 100),
      resetsAt: resetsAt !== null && resetsAt > 0 ? resetsAt : null,
    }
  }
  return { fiveHour: window('5h'), weekly: window('weekly') }
}
