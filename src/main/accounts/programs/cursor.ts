import { asRecord, type JsonRecord, present, textOf } from '../../../shared/json.ts'
import type { SubscriptionUsage } from '../../../shared/types.ts'
import { base, NOT_LOGGED_IN } from '../usage/records.ts'
import {
  type AccountInfo,
  askProgram,
  isMissingProgram,
  isSignInFailure,
  loginStatusOfFailure,
  type ProgramAccounts,
} from './program.ts'

export const cursorAccounts: ProgramAccounts = {
  login: ['login'],
  logout: ['logout'],
  info: accountInfo,
  usage: fetchUsage,
  singleLogin:
    'Cursor Agent (`cursor-agent`) supports a single system login; multiple isolated accounts are not supported.',
}

async function accountInfo(): Promise<AccountInfo> {
  const answer = await askProgram('cursor-agent', ['status', '--format', 'json'])
  if (answer.failed) return { status: loginStatusOfFailure(answer.result) }
  const email = present({ email: textOf(asRecord(answer.fields['userInfo'])['email']) })
  if (!isLoggedIn(answer.fields)) return { status: 'logged-out', ...email }
  return { status: 'ok', ...email, ...present({ plan: await planOf() }) }
}

/** Cursor Agent tells its login and plan, but not how much is used. */
async function fetchUsage(): Promise<SubscriptionUsage> {
  const answer = await askProgram('cursor-agent', ['status', '--format', 'json'])
  const start = base('cursor')
  if (answer.failed) {
    if (isMissingProgram(answer.result)) return { ...start, message: 'Cursor Agent CLI (`cursor-agent`) not found' }
    const message = isSignInFailure(answer.result) ? NOT_LOGGED_IN : 'Could not read Cursor Agent status'
    return { ...start, message }
  }
  if (!isLoggedIn(answer.fields)) return { ...start, message: NOT_LOGGED_IN }
  return {
    ...start,
    status: 'ok',
    ...present({ plan: await planOf() }),
    message: 'Usage percent is not available from Cursor Agent CLI',
    source: 'api',
  }
}

function isLoggedIn(status: JsonRecord): boolean {
  return status['isAuthenticated'] === true || status['status'] === 'authenticated'
}

async function planOf(): Promise<string | undefined> {
  const about = await askProgram('cursor-agent', ['about', '--format', 'json'])
  return about.failed ? undefined : textOf(about.fields['subscriptionTier'])
}
