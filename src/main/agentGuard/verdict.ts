export interface GuardDenial {
  readonly allow: false
  /** Told to the agent; ends in the hint how it can ask the user. */
  readonly reason: string
}

export type GuardVerdict = { readonly allow: true } | GuardDenial

export function deny(reason: string): GuardDenial {
  return { allow: false, reason: `${reason}. Use kivo_agent.request_approval.` }
}

/** The denial for a check that failed: the message of the failure is its reason. */
export function denyFailure(error: unknown, withoutMessage: string): GuardDenial {
  return deny((error instanceof Error && error.message) || withoutMessage)
}

/** Ends a check. Whoever started the check turns the failure into a denial. */
export function refuse(reason: string): never {
  throw new Error(reason)
}
