import { join } from 'node:path'
import type { Env } from '../../base/env.ts'
import { BROKER_FILES, TOKEN_ENV } from './protocol.ts'

export interface BrokerKey {
  readonly folder: string
  readonly token: string
}

/** What leads the calls of a check to the broker. */
export function withBroker(env: Env, { folder, token }: BrokerKey): Env {
  const list = (own: string, others: string | undefined, separator: string): string =>
    others ? `${own}${separator}${others}` : own
  return {
    ...env,
    NODE_OPTIONS: `${env['NODE_OPTIONS'] ?? ''} ${loadIntercept(folder)}`.trim(),
    PATH: list(join(folder, BROKER_FILES.programs), env['PATH'], ':'),
    [TOKEN_ENV]: list(token, env[TOKEN_ENV], ','),
  }
}

/**
 * The environment of a command that the broker runs. It can't ask the same broker again, and so get rid of the limits that
 * its caller has asked for. Other brokers stay: those limit it by themselves.
 */
export function withoutBroker(env: Env, { folder, token }: BrokerKey): Env {
  const without = (name: string, separator: string, own: string): string =>
    (env[name] ?? '')
      .split(separator)
      .filter((part) => part !== own)
      .join(separator)
  const own = {
    NODE_OPTIONS: (env['NODE_OPTIONS'] ?? '').replace(loadIntercept(folder), '').trim(),
    PATH: without('PATH', ':', join(folder, BROKER_FILES.programs)),
    [TOKEN_ENV]: without(TOKEN_ENV, ',', token),
  }
  const cleaned = Object.entries({ ...env, ...own }).filter(
    ([name, value]) => !name.startsWith('DYLD_') && !(name in own && value === ''),
  )
  return Object.fromEntries(cleaned)
}

function loadIntercept(folder: string): string {
  return `--require "${join(folder, BROKER_FILES.intercept)}"`
}
