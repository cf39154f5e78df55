import { homedir } from 'node:os'
import { join } from 'node:path'
import { asRecord, isRecord, type JsonRecord, present, textOf } from '../../../shared/json.ts'
import { type AccountInfo, readJson } from './program.ts'

export function codexDefaultHome(): string {
  return process.env['CODEX_HOME'] || join(homedir(), '.codex')
}

export function codexHome(accountDir?: string): string {
  return accountDir ?? codexDefaultHome()
}

export async function codexAccountInfo(accountDir?: string): Promise<AccountInfo> {
  let login: JsonRecord
  try {
    login = asRecord(await readJson(join(codexHome(accountDir), 'auth.json')))
  } catch (error) {
    return { status: (error as NodeJS.ErrnoException).code === 'ENOENT' ? 'logged-out' : 'unknown' }
  }
  const tokens = asRecord(login['tokens'])
  if (textOf(tokens['access_token']) || textOf(tokens['refresh_token']))
    return { status: 'ok', ...codexIdentity(login) }
  return textOf(login['OPENAI_API_KEY']) ? { status: 'ok', plan: 'API key' } : { status: 'logged-out' }
}

/** The e-mail and plan that a Codex login names. Only shown, never relied on: the signature is not checked. */
function codexIdentity(login: unknown): { readonly email?: string; readonly plan?: string } {
  const claims = decodeJwtPayload(asRecord(asRecord(login)['tokens'])['id_token'])
  if (!claims) return {}
  const account = Object.values(claims)
    .map(asRecord)
    .find((claim) => 'chatgpt_plan_type' in claim)
  return present({ email: textOf(claims['email']), plan: textOf(account?.['chatgpt_plan_type']) })
}

function decodeJwtPayload(token: unknown): JsonRecord | null {
  if (typeof token !== 'string') return null
  try {
    const payload: unknown = JSON.parse(Buffer.from(token.split('.')[1] ?? '', 'base64url').toString('utf8'))
    return isRecord(payload) ? payload : null
  } catch {
    return null
  }
}
