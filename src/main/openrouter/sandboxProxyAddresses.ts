import { BlockList, isIP } from 'node:net'

const CLOSED_IPV4: readonly (readonly [network: string, prefix: number])[] = [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  // Shared by the customers of a provider.
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.168.0.0', 16],
  // Multicast, and all that is reserved above it.
  ['224.0.0.0', 3],
]

const CLOSED_IPV6: readonly (readonly [network: string, prefix: number])[] = [
  ['::', 128],
  ['::1', 128],
  // Local to a site, to a link, and multicast.
  ['fc00::', 7],
  ['fe80::', 10],
  ['ff00::', 8],
]

const closed = new BlockList()
for (const [network, prefix] of CLOSED_IPV4) {
  // This covers addresses such as ::ffff:127.0.0.1, too.
  closed.addSubnet(network, prefix, 'ipv4')
  // A gateway leads these to the IPv4 address at their end.
  closed.addSubnet(`64:ff9b::${network}`, 96 + prefix, 'ipv6')
}
for (const [network, prefix] of CLOSED_IPV6) closed.addSubnet(network, prefix, 'ipv6')

/** Whether an address leads anywhere but to the public internet. */
export function isDisallowedIp(text: string): boolean {
  const address = text.replace(/%.*$/, '').trim()
  const version = isIP(address)
  return version === 0 || closed.check(address, version === 4 ? 'ipv4' : 'ipv6')
}
