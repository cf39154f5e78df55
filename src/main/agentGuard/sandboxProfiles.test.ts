import { existsSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { makeHome } from '../../../tests/support/repos.ts'
import { allows, type Attempt } from '../../../tests/support/sandbox.ts'
import { canonicalPath } from '../base/paths.ts'
import { gateEnforcementRules } from './gateEnforcement.ts'
import { projectSandboxProfile } from './sandboxProfiles.ts'
import { sbplString, tempSandboxRules } from './tempRoots.ts'

const temp = canonicalPath(tmpdir())
const project = makeHome()
// Whoever runs the tests may have a home below the temporary folder, where everybody may write.
process.env['HOME'] = makeHome()
const scratch = join(temp, 'kivo-private-1/kivo-gate')
const socket = join(temp, 'kivo-private-1/broker')

const write = (path: string): Attempt => ({ operation: 'file-write-create', path })
const connect = (remote: string): Attempt => ({ operation: 'network-outbound', remote })
const listen = (local: string): Attempt => ({ operation: 'network-inbound', local })

/** Each attempt, and whether a check and a command without a network of its own may do it. */
const ATTEMPTS: readonly (readonly [attempt: Attempt, check: boolean, command: boolean])[] = [
  [write(join(project, 'a')), true, true],
  [write(`${project}-other/a`), false, false],
  [write('/etc/hosts'), false, false],
  [write(join(homedir(), 'a')), false, false],
  [write('/dev/null'), true, true],
  [write(join(temp, 'a/b')), true, true],
  [write(join(temp, 'kivo-private-1/a')), false, false],
  [write(join(temp, 'kivo-npm-cache/a')), true, true],
  [write(join(scratch, 'a')), true, false],
  [connect('localhost:80'), true, false],
  [connect('localhost:9222'), false, false],
  [connect('example.org:80'), false, false],
  [connect(socket), true, false],
  [connect(join(scratch, 's')), true, false],
  [listen('localhost:80'), true, false],
  [{ operation: 'signal', sameSandbox: true }, true, true],
  [{ operation: 'signal', sameSandbox: false }, false, false],
  [{ operation: 'mach-lookup' }, false, false],
]

test.each([
  ['a check', { scratchDir: scratch, brokerSocket: socket, loopback: true }],
  ['a command', undefined],
])('the profile holds %s, also when it asks for a sandbox that allows everything', (_name, options) => {
  vi.stubEnv('KIVO_DEBUG_PORT', '9222')
  const profile = projectSandboxProfile(project, options)
  const generous = ['file-write-create', 'network-outbound', 'network-inbound', 'signal', 'mach-lookup']
  const requested = ['(version 1)', '(allow default)', ...generous.map((name) => `(allow ${name})`)]
  const enforced = [...requested, ...gateEnforcementRules(project, options)].join('\n')
  for (const [attempt, check, command] of ATTEMPTS) {
    const expected = options ? check : command
    expect([attempt, allows(profile, attempt), allows(enforced, attempt)]).toEqual([attempt, expected, expected])
  }
  expect(allows(profile, { operation: 'file-read-data', path: '/etc/hosts' })).toBe(true)
  vi.unstubAllEnvs()
})

test('enforcement keeps the one port that a check has opened for itself', () => {
  const requested = '(version 1)\n(deny default)\n(allow network-outbound (remote ip "localhost:80"))'
  const options = { loopback: true, outboundAlreadyLoopbackOnly: true }
  const enforced = [requested, ...gateEnforcementRules(project, options)].join('\n')
  expect([connect('localhost:80'), connect('localhost:81')].map((attempt) => allows(enforced, attempt))).toEqual([
    true,
    false,
  ])
})

test('rules for temporary folders are made only for usable ones', () => {
  expect(tempSandboxRules(['/', 'relative'])).toEqual([])
  expect(tempSandboxRules([project])).toEqual([`(allow file-write* (subpath "${project}"))`])
  expect(() => sbplString('/a\nb')).toThrow('Invalid sandbox path')
  vi.stubEnv('TMPDIR', join(project, 'a.b'))
  expect(existsSync(tmpdir())).toBe(false)
  expect(tempSandboxRules([project])[1]).toBe(
    `(deny file-write* (regex "^${project.replaceAll('.', '\\\\.')}/a\\\\.b/kivo-"))`,
  )
  vi.unstubAllEnvs()
})
