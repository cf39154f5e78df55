/*
 * Checks which addresses count as a network, and how the lines of the session manager become power
 * events. The second test runs on Linux only and puts a script named gdbus in front of the real
 * one on the PATH, which prints fixed lines and ends.
 */
import { chmodSync } from 'node:fs'
import { delimiter } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { makeFolder } from '../../tests/support/repos.ts'
import { isOnline, onPower } from './power.ts'

const loopback = { lo0: [{ address: '127.0.0.1', internal: true }] }
/**
 * The machines in all four cases have these two: an internal address and one beginning with fe80:,
 * neither of which makes them online.
 */
const own = { ...loopback, awdl0: [{ address: 'fe80::1c2b:3aff:fe4d:5e6f', internal: false }] }

test.each([
  ['a Mac without a network', own, false],
  ['one that waits in vain for an address', { ...own, en0: [{ address: '169.254.7.9', internal: false }] }, false],
  ['one with a network', { ...own, en0: [{ address: '192.168.1.20', internal: false }] }, true],
  ['a network without old addresses', { ...own, en0: [{ address: '2001:db8::20', internal: false }] }, true],
])('%s', (_name, interfaces, online) => {
  expect(isOnline(interfaces)).toBe(online)
})

/** As the real program prints them. */
const SIGNALS = `
The name org.freedesktop.login1 is owned by :1.2
/org/freedesktop/login1/session/_32: org.freedesktop.DBus.Properties.PropertiesChanged ('org.freedesktop.login1.Session', {'LockedHint': <true>}, @as [])
/org/freedesktop/login1/session/_32: org.freedesktop.DBus.Properties.PropertiesChanged ('org.freedesktop.login1.Session', {'LockedHint': <false>}, @as [])
/org/freedesktop/login1: org.freedesktop.login1.Manager.PrepareForSleep (true,)
/org/freedesktop/login1: org.freedesktop.login1.Manager.PrepareForSleep (false,)
/org/freedesktop/login1: org.freedesktop.login1.Manager.PrepareForSleep (true,)
`

test.runIf(process.platform === 'linux')('the session manager tells of sleep, and its own end ends one', async () => {
  const folder = makeFolder({ gdbus: `#!/bin/sh\ncat <<'END'${SIGNALS}END\n` })
  chmodSync(`${folder}/gdbus`, 0o700)
  vi.stubEnv('PATH', `${folder}${delimiter}${process.env['PATH']}`)
  onTestFinished(() => void vi.unstubAllEnvs())
  const heard: string[] = []
  const end = onPower((event) => heard.push(event))
  // Six lines give four events, for the name line and the locking are ignored. The fifth, the last
  // wake, comes from the script's own end, which closes the monitor while the computer still
  // counts as asleep.
  await expect.poll(() => heard).toEqual(['unlock', 'sleep', 'wake', 'sleep', 'wake'])
  end()
})
