export const NETWORK_HINT =
  'Hint: this looks like a network failure. The agent sandbox may be blocking network access, or the host is offline.'

const PACKAGE_MANAGER_WARNING = /npm warn(?:ing)? (?:config|Unknown (?:env|user|project|builtin|global) config)/i
const NETWORK_FAILURE =
  /ENOTFOUND|EAI_AGAIN|ECONNREFUSED|ETIMEDOUT|ECONNRESET|getaddrinfo|sandbox denied|network is unreachable|network access (?:is )?(?:denied|disabled|blocked)/i

/** An agent's error text without the noise of package managers, and with a hint where the network failed. */
export function refineErrorMessage(message: string): string {
  const told = withoutWarnings(message)
  const base = told.trim() || message.trim()
  return NETWORK_FAILURE.test(told) && !base.includes(NETWORK_HINT) ? `${base}\n${NETWORK_HINT}` : base
}

function withoutWarnings(message: string): string {
  // Some agents write millions of lines; taking them apart would hold up the core for seconds.
  if (!PACKAGE_MANAGER_WARNING.test(message)) return message
  const lines = message.split('\n').filter((line) => !PACKAGE_MANAGER_WARNING.test(line))
  return lines.join('\n')
}
