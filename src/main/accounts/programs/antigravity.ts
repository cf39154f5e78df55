import { asRecord, type JsonRecord, listOf, numberOf, textOf } from '../../../shared/json.ts'
import type { QuotaGroup, SubscriptionUsage, UsageWindow } from '../../../shared/types.ts'
import { base, clampPercent, NOT_LOGGED_IN, timeOf } from '../usage/records.ts'
import {
  type AccountInfo,
  askProgram,
  isMissingProgram,
  isSignInFailure,
  loginStatusOfFailure,
  type ProgramAccounts,
  SIGN_IN_FAILURE,
} from './program.ts'

export const antigravityAccounts: ProgramAccounts = {
  login: [],
  logout: ['-p', '/logout'],
  info: accountInfo,
  usage: fetchGemini,
  singleLogin: 'Antigravity CLI (`agy`) supports a single system login; multiple isolated accounts are not supported.',
}

const USAGE_ARGS = ['-p', '/usage', '--output-format', 'json']

async function accountInfo(): Promise<AccountInfo> {
  const answer = await askProgram('agy', USAGE_ARGS)
  if (answer.failed) return { status: loginStatusOfFailure(answer.result) }
  if (answer.fields['status'] === 'SUCCESS') return { status: 'ok' }
  return { status: SIGN_IN_FAILURE.test(textOf(answer.fields['error']) ?? '') ? 'logged-out' : 'unknown' }
}

/** Antigravity tells its usage itself. It serves Claude models too, from a pool of their own. */
async function fetchGemini(): Promise<SubscriptionUsage> {
  const answer = await askProgram('agy', USAGE_ARGS)
  const start = base('gemini')
  if (answer.failed) {
    if (isMissingProgram(answer.result)) return { ...start, message: 'Antigravity CLI (`agy`) not found' }
    const message = isSignInFailure(answer.result) ? NOT_LOGGED_IN : 'Could not read Antigravity usage'
    return { ...start, message }
  }
  if (answer.fields['status'] !== 'SUCCESS') {
    const error = textOf(answer.fields['error']) ?? 'Could not read Antigravity usage'
    return { ...start, message: SIGN_IN_FAILURE.test(error) ? NOT_LOGGED_IN : error }
  }
  const usage = readAgyUsage(answer.fields)
  if (!usage.fiveHour && !usage.weekly && !usage.quotaGroups) {
    return { ...start, message: 'No Antigravity usage data available' }
  }
  return { ...start, status: 'ok', ...usage, source: 'api' }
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
