/** The address of a server as others may see it: user names, passwords and queries can be credentials. */
export function redactMcpUrl(text: string): string {
  if (!URL.canParse(text)) return '<invalid URL>'
  const { origin, pathname, search, hash, username, password } = new URL(text)
  if (!search && !hash && !username && !password) return text
  return `${origin}${pathname}${search ? '?<redacted>' : ''}`
}
