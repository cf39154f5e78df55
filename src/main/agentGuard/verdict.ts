export interface GuardDenial {
  readonly allow: false
  /** Told to the agent; ends in the hint what it can do now. */
  readonly reason: string
}

export type GuardVerdict = { readonly allow: true } | GuardDenial

const HINT = '. Use kivo_agent.request_approval.'

export function deny(reason: string): GuardDenial {
  return { allow: false, reason: `${reason}${HINT}` }
}

/** The denial for an agent that has no tool to ask with. */
export function withoutAsking({ reason }: GuardDenial): GuardDenial {
  const hint = '. Go on without it. If the work needs it, ask for it in your answer.'
  return { allow: false, reason: `${reason.slice(0, -HINT.length)}${hint}` }
}

/** Some agent programs show the reason alone, where it would tell nobody what was refused. */
export function nameCommand({ reason }: GuardDenial, command: string): GuardDenial {
  const line = Array.from(command.replace(/\s+/g, ' ').trim())
  const shown = line.length > 200 ? `${line.slice(0, 200).join('')}…` : line.join('')
  return deny(`${reason.slice(0, -HINT.length)}: ${shown}`)
}

/** The denial for a check that failed: the message of the failure is its reason. */
export function denyFailure(error: unknown, withoutMessage: string): GuardDenial {
  return deny((error instanceof Error && error.message) || withoutMessage)
}

/** Ends a check. Whoever started the check turns the failure into a denial. */
export function refuse(reason: string): never {
  throw new Error(reason)
}
