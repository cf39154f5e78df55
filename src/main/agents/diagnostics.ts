export const NETWORK_HINT =
  'Hint: this looks like a network failure. The agent sandbox may be blocking network access, or the host is offline.'

const PACKAGE_MANAGER_WARNING = /npm warn(?:ing)? (?:config|Unknown (?:env|user|project|builtin|global) config)/i
const NETWORK_FAILURE =
  /ENOTFOUND|EAI_AGAIN|ECONNREFUSED|ETIMEDOUT|ECONNRESET|getaddrinfo|sandbox denied|network is unreachable|network access (?:is )?(?:denied|disabled|blocked)/i

function classifyLine(line: string): 'network' | 'pm-config-warning' | undefined {
  if (PACKAGE_MANAGER_WARNING.test(line)) return 'pm-config-warning'
  return NETWORK_FAILURE.test(line) ? 'network' : undefined
}

/** An agent's error text without the noise of package managers, and with a hint where the network failed. */
export function refineErrorMessage(message: string): string {
  const lines = message.split('\n')
  const told = lines.filter((line) => classifyLine(line) !== 'pm-config-warning').join('\n')
  const base = told.trim() || message.trim()
  const networkFailed = lines.some((line) => classifyLine(line) === 'network')
  return networkFailed && !base.includes(NETWORK_HINT) ? `${base}\n${NETWORK_HINT}` : base
}
