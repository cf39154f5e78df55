/*
 * Builds `kivo` from the table of channels: dotted names become groups of functions, and each
 * function hands its arguments to one of the connection's three ways.
 */
import type { KivoApi } from '../shared/api.ts'
import { CHANNELS } from '../shared/channels.ts'
import type { Connection } from './connection.ts'

type Call = (...args: readonly never[]) => unknown

const ONE_WAY: ReadonlySet<string> = new Set([CHANNELS['terminal.write'], CHANNELS['terminal.resize']])

/** Every function of `kivo` is one channel; its types stand in `KivoApi`. */
export function createApi({ request, send, listen }: Connection): KivoApi {
  const callOn = (name: string, channel: string): Call => {
    // The group `on`, and members like `onChanged`.
    if (/\bon[.A-Z]/.test(name)) return (listener) => listen(channel, listener)
    // Its caller gets no promise, so it learns nothing of a failure.
    if (ONE_WAY.has(channel)) return (...args) => send(channel, args)
    return (...args) => request(channel, args)
  }
  const api: Record<string, object> = {}
  for (const [name, channel] of Object.entries(CHANNELS)) {
    const [family, verb] = name.split('.') as [string, string?]
    const call = callOn(name, channel)
    // `models` has no verb and is itself the function; `tasks.update` becomes `update` in the
    // group `tasks`.
    if (verb === undefined) api[family] = call
    else Object.assign((api[family] ??= {}), { [verb]: call })
  }
  return api as unknown as KivoApi
}
