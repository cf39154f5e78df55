import { type Channel, IPC, type KivoApi, REMOTE_ACCESS_VERBS, type RemoteAccessVerb, type Unsubscribe } from './api.ts'

/** Members of `kivo` that are not called like their channels. */
const OTHER_NAMES = {
  'models:list': 'models',
  'usage:get': 'usage',
  'chat:scheduleCreate': 'chat.createSchedule',
  'chat:scheduleUpdate': 'chat.updateSchedule',
  'chat:scheduleRemove': 'chat.removeSchedule',
  'chat:scheduleRun': 'chat.runScheduleNow',
  'openrouter:changed': 'openrouter.onChanged',
  'subscriptions:changed': 'subscriptions.onChanged',
  'workers:changed': 'workers.onChanged',
  'roleDefaults:changed': 'roleDefaults.onChanged',
  'remoteAccess:status': 'remoteAccess.onStatus',
  'remoteAccess:pairing': 'remoteAccess.onPairing',
  'remoteAccess:devices': 'remoteAccess.onDevices',
} as const satisfies Partial<Record<Channel, string>>

type MemberOf<Name extends string> = Name extends keyof typeof OTHER_NAMES
  ? (typeof OTHER_NAMES)[Name]
  : Name extends `ev:${infer Event}`
    ? `on.${Event}`
    : Name extends `${infer Family}:${infer Verb}`
      ? `${Family}.${Verb}`
      : Name

function memberOf(channel: string): string {
  const names: Readonly<Record<string, string>> = OTHER_NAMES
  return names[channel] ?? channel.replace(/^ev:/, 'on.').replace(':', '.')
}

/** The functions of `kivo` by their full names, like "tasks.move". */
export type Member = {
  readonly [Family in keyof KivoApi]: KivoApi[Family] extends (...args: never[]) => unknown
    ? Family
    : `${Family}.${keyof KivoApi[Family] & string}`
}[keyof KivoApi]

type AnyChannel = Channel | `remoteAccess.${RemoteAccessVerb}`

/** The channel of every function of `kivo`: "tasks.move" speaks on "tasks:move", "on.taskChanged" listens to "ev:taskChanged". */
export const CHANNELS: Readonly<Record<Member, string>> = Object.fromEntries(
  [...Object.values(IPC), ...REMOTE_ACCESS_VERBS.map((verb) => `remoteAccess.${verb}`)].map((channel) => [
    memberOf(channel),
    channel,
  ]),
) as { readonly [Name in AnyChannel as MemberOf<Name>]: Name }

/** What a listener of `kivo` gets, as in `Payload<'workers', 'onChanged'>`. */
export type Payload<
  Family extends keyof KivoApi,
  Event extends keyof KivoApi[Family],
> = KivoApi[Family][Event] extends (listener: (payload: infer Value) => void) => Unsubscribe ? Value : never
