/**
 * Profiles for the macOS sandbox are programs: one could redefine "deny", or open a comment that swallows the rules we put
 * after it. So only plain rules are accepted, of words that are known.
 */
import {
  GATE_DENIED_OPERATIONS,
  GATE_FILE_LOCK_OPERATIONS,
  GATE_FILE_WRITE_OPERATIONS,
  GATE_PROCESS_INFO_OPERATIONS,
} from '../../agentGuard/gateEnforcement.ts'

/** A word, a text or a list. */
type Expression = string | { readonly text: string } | readonly Expression[]

export const MAX_PROFILE_BYTES = 1_048_576
const MAX_DEPTH = 128

const RULES = 'version allow deny default with report no-report send-signal message errno'

const FILTERS = `
  literal subpath prefix regex path require-not require-any require-all require-entitlement entitlement-value vnode-type
  file-mode xattr local remote ip ip4 ip6 tcp tcp4 tcp6 udp udp4 udp6 unix unix-socket path-literal path-regex path-prefix
  socket-domain socket-type socket-protocol control-name target same-sandbox self pid global-name global-name-regex
  global-name-prefix local-name local-name-regex local-name-prefix xpc-service-name xpc-service-name-regex ipc-posix-name
  ipc-posix-name-regex ipc-posix-name-prefix sysctl-name sysctl-name-regex sysctl-name-prefix preference-domain
  signing-identifier process-path iokit-user-client-class iokit-registry-entry-class iokit-property appleevent-destination
  right-name extension extension-class mount-relative-path notification-name param string-append`

/** What the gate itself allows, or groups whose other members it denies by name. The rest is denied again afterwards. */
const HARMLESS_OPERATIONS = `
  file* file-read* file-read-data file-read-metadata file-read-xattr file-map-executable file-test-existence process*
  process-exec process-exec* process-exec-interpreter process-fork process-codesigning network* network-bind
  network-inbound network-outbound signal sysctl* sysctl-read sysctl-write dynamic-code-generation`

const KNOWN_WORDS = new Set([
  ...`${RULES} ${FILTERS} ${HARMLESS_OPERATIONS}`.split(/\s+/),
  ...GATE_FILE_WRITE_OPERATIONS,
  ...GATE_FILE_LOCK_OPERATIONS,
  ...GATE_PROCESS_INFO_OPERATIONS,
  ...GATE_DENIED_OPERATIONS,
])

const CONSTANT =
  /^(?:REGULAR-FILE|DIRECTORY|SYMLINK|BLOCK-DEVICE|CHARACTER-DEVICE|FIFO|SOCKET|TTY|(?:AF|PF|SOCK|IPPROTO|SIG)[A-Z\d_]+)$/

/** The rules of a profile. Throws what is wrong with it. */
export function parseRequestedProfile(profile: string): readonly Expression[] {
  if (Buffer.byteLength(profile) > MAX_PROFILE_BYTES) throw new Error('profile too large')
  if (profile.includes('\0')) throw new Error('invalid null byte')
  const token = /\s+|;[^\r\n]*|[()]|#?"|[^\s()";]+/y
  const open: Expression[][] = [[]]
  for (let match = token.exec(profile); match; match = token.exec(profile)) {
    const [word] = match
    if (word === '(') {
      if (open.length > MAX_DEPTH) throw new Error('profile nesting too deep')
      open.push([])
    } else if (word === ')') {
      const list = open.pop()!
      if (open.length === 0) throw new Error('unbalanced parentheses')
      open.at(-1)!.push(list)
    } else if (word.endsWith('"')) {
      const end = textEnd(profile, token.lastIndex, word === '#"')
      const text = profile.slice(token.lastIndex, end)
      open.at(-1)!.push({ text: word === '#"' ? text : text.replaceAll(/\\([^])/g, '$1') })
      token.lastIndex = end + 1
    } else if (word.startsWith(';')) {
      // Readers differ in whether such a line has ended, and so in what is a comment.
      if (/^\r(?!\n)/.test(profile.slice(token.lastIndex, token.lastIndex + 2))) {
        throw new Error('carriage return in a comment')
      }
    } else if (word.trim() !== '') {
      if (!KNOWN_WORDS.has(word) && !CONSTANT.test(word) && !/^(?:#[tf]|-?\d+)$/.test(word)) {
        throw new Error(`'${word}' is not allowed`)
      }
      open.at(-1)!.push(word)
    }
  }
  if (open.length > 1) throw new Error('unbalanced parentheses')
  return open[0]!
}

/** In a raw text a backslash is a character like any other. */
function textEnd(profile: string, start: number, raw: boolean): number {
  for (let index = start; index < profile.length; index += 1) {
    if (profile[index] === '"') return index
    if (profile[index] === '\\' && !raw) index += 1
  }
  throw new Error('unterminated string')
}

/** Whether the rules deny by default and open nothing but ports of this computer. In doubt they don't. */
export function isStrictlyLoopbackOutbound(rules: readonly Expression[]): boolean {
  const isDefaultDenied = rules.some(
    (rule) => isList(rule) && rule.length === 2 && rule[0] === 'deny' && rule[1] === 'default',
  )
  return isDefaultDenied && rules.every(opensLoopbackOnly)
}

function opensLoopbackOnly(rule: Expression): boolean {
  if (!isList(rule) || typeof rule[0] !== 'string') return false
  const [verb, ...rest] = rule
  if (rest.some(holdsAllow)) return false
  if (verb !== 'allow') return true
  const operations = rest.filter((part) => typeof part === 'string')
  if (operations.includes('default') || operations.includes('network*')) return false
  if (!operations.includes('network-outbound')) return true
  const [operation, ...filters] = rest
  return operation === 'network-outbound' && filters.length > 0 && filters.every(isLocalhostRemoteFilter)
}

function holdsAllow(part: Expression): boolean {
  return part === 'allow' || (isList(part) && part.some(holdsAllow))
}

function isLocalhostRemoteFilter(filter: Expression): boolean {
  if (!isList(filter) || filter.length !== 3) return false
  const [kind, protocol, address] = filter
  if (kind !== 'remote' || typeof protocol !== 'string' || !/^(?:ip|tcp|udp)[46]?$/.test(protocol)) return false
  if (typeof address !== 'object' || isList(address)) return false
  const port = /^localhost:(\*|[1-9]\d{0,4})$/.exec(address.text)?.[1]
  return port === '*' || Number(port) <= 65_535
}

function isList(part: Expression | undefined): part is readonly Expression[] {
  return Array.isArray(part)
}
