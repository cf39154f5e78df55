import type { z } from 'zod'
import { handleRequest, sendToWindows } from '../../platform/shell.ts'
import type { KivoApi } from '../../shared/api.ts'
import { CHANNELS, type Member, type Payload } from '../../shared/channels.ts'
import { authorizeOperation } from '../base/operationContext.ts'
import { asBegunByUser } from '../mcp/secrets.ts'
import { checkInputs, type Inputs } from './inputs.ts'

/** The operation that answers a request of the window, and a check for each of the request's arguments. */
type Served<Request> = Request extends (...args: infer Args) => Promise<infer Answer>
  ? readonly [operation: (...args: Args) => Answer | Promise<Answer>, ...inputs: Inputs<Args>]
  : never

type AnyServed = readonly [operation: (...args: readonly unknown[]) => unknown, ...inputs: readonly z.ZodType[]]

/** The requests of a family by their verbs. Its events and one-way messages are none. */
export type FamilyRequests<Family> = {
  readonly [Verb in keyof Family as Family[Verb] extends (...args: never[]) => Promise<unknown> ? Verb : never]: Served<
    Family[Verb]
  >
}

/** Everything that the window can ask for, as it stands in `kivo`. Remote access opens its own family when it starts. */
export type Requests = {
  readonly [Family in Exclude<keyof KivoApi, 'on' | 'remoteAccess'>]: KivoApi[Family] extends (
    ...args: never[]
  ) => unknown
    ? Served<KivoApi[Family]>
    : FamilyRequests<KivoApi[Family]>
}

export function serveRequests(requests: Requests): void {
  for (const [family, served] of Object.entries(requests)) open(family, served as unknown as Opened)
}

type Opened = AnyServed | { readonly [verb: string]: Opened }

function open(name: string, served: Opened): void {
  if (isServed(served)) serve(name as Member, served)
  else for (const [verb, one] of Object.entries(served)) open(`${name}.${verb}`, one)
}

function isServed(served: Opened): served is AnyServed {
  return Array.isArray(served)
}

/** The operation gets the page's arguments as they came once they fit, and none that nobody has checked. */
function serve(member: Member, [operation, ...inputs]: AnyServed): void {
  const channel = CHANNELS[member]
  handleRequest(channel, (_sender, ...args) => {
    authorizeOperation()
    checkInputs(channel, inputs, args)
    return asBegunByUser(() => operation(...args.slice(0, inputs.length)))
  })
}

/** Gives the listener that hands an event on to every window. */
export function tellWindows<Family extends keyof KivoApi, Event extends keyof KivoApi[Family] & string>(
  family: Family,
  event: Event,
): (payload: Payload<Family, Event>) => void {
  const channel = CHANNELS[`${family}.${event}` as Member]
  return (payload) => sendToWindows(channel, payload)
}
