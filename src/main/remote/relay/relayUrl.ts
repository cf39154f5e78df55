const HERE = ['localhost', '127.0.0.1', '[::1]']

/** Why this can't be the URL of a relay, or null. Unencrypted lines never leave the machine. */
export function relayUrlFault(text: string): 'insecure' | 'invalid' | null {
  if (!URL.canParse(text)) return 'invalid'
  const url = new URL(text)
  if (url.protocol !== 'wss:' && !(url.protocol === 'ws:' && HERE.includes(url.hostname))) return 'insecure'
  const plain = url.pathname === '/v1/ws' && !url.username && !url.password && !url.search && !url.hash
  return plain ? null : 'invalid'
}
