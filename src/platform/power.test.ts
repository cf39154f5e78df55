import { expect, test } from 'vitest'
import { isOnline } from './power.ts'

const loopback = { lo0: [{ address: '127.0.0.1', internal: true }] }
const own = { ...loopback, awdl0: [{ address: 'fe80::1c2b:3aff:fe4d:5e6f', internal: false }] }

test.each([
  ['a Mac without a network', own, false],
  ['one that waits in vain for an address', { ...own, en0: [{ address: '169.254.7.9', internal: false }] }, false],
  ['one with a network', { ...own, en0: [{ address: '192.168.1.20', internal: false }] }, true],
  ['a network without old addresses', { ...own, en0: [{ address: '2001:db8::20', internal: false }] }, true],
])('%s', (_name, interfaces, online) => {
  expect(isOnline(interfaces)).toBe(online)
})
