import { chmodSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeFolder } from '../../../../tests/support/repos.ts'
import { parseSandboxExecArgs } from './callArguments.ts'
import { isStrictlyLoopbackOutbound, parseRequestedProfile } from './requestedProfile.ts'
import { filterSupported } from './systemOperations.ts'

test('reads the arguments as the tool does', () => {
  const parse = (...args: readonly string[]): unknown => parseSandboxExecArgs('sb', args)
  const inline = { ok: true, profile: { inline: '(x)' }, defines: [], command: ['true', '-p'] }
  expect(parse('-p', '(x)', 'true', '-p')).toEqual(inline)
  expect(parse('-p(x)', 'true', '-p')).toEqual(inline)
  expect(parse('-f', 'own.sb', '-D', 'ROOT=/x', '--', '-weird')).toEqual({
    ok: true,
    profile: { file: 'own.sb' },
    defines: ['-D', 'ROOT=/x'],
    command: ['-weird'],
  })
  const refused = [
    [['-x'], 'sb: illegal option -- x\nUsage: '],
    [['-p'], 'sb: option requires an argument -- p\nUsage: '],
    [['-n', 'no-network', 'true'], 'Usage: '],
    [['-p', '', '-D', '=x', 'true'], 'Usage: '],
    [['-p', '', '-p', '', 'true'], 'Usage: '],
    [['-p', ''], 'Usage: '],
  ] as const
  for (const [args, start] of refused) {
    expect(parse(...args)).toMatchObject({
      ok: false,
      exitCode: 64,
      stderr: expect.stringMatching(`^${start}`) as string,
    })
  }
})

test.each([
  [String.raw`(allow file-read* (literal "a\") ;(") (regex #"\.js\") (vnode-type REGULAR-FILE)) ; (define`, undefined],
  [`${'('.repeat(128)}${')'.repeat(128)}`, undefined],
  [`${'('.repeat(129)}${')'.repeat(129)}`, 'profile nesting too deep'],
  ['(define (deny . rules) #t)', "'define' is not allowed"],
  ['(allow default) #| ', "'#|' is not allowed"],
  ["(allow 'default)", "''default' is not allowed"],
  ['(version 1))', 'unbalanced parentheses'],
  ['(version 1', 'unbalanced parentheses'],
  [String.raw`(literal "a\")`, 'unterminated string'],
  ['(version 1) ; windows\r\n(deny default)', undefined],
  // A reader that goes on to the line feed would find the definition outside of any text.
  [';\r"\n(define (deny . rules) #t) ;"', 'carriage return in a comment'],
  [`;${'x'.repeat(1_048_576)}`, 'profile too large'],
])('a requested profile is plain rules: %.60s', (profile, problem) => {
  const parse = (): unknown => parseRequestedProfile(profile)
  if (problem === undefined) expect(parse).not.toThrow()
  else expect(parse).toThrow(new Error(problem))
})

test('knows profiles that open nothing but ports of this computer', () => {
  const isLoopback = (rules: string): boolean => isStrictlyLoopbackOutbound(parseRequestedProfile(rules))
  const outbound = (filter: string): string => `(version 1)(deny default)(allow network-outbound ${filter})`
  expect(isLoopback(outbound('(remote tcp "localhost:3000") (remote ip "localhost:*")'))).toBe(true)
  const others = [
    ...['0', '65536', '03000'].map((port) => outbound(`(remote tcp "localhost:${port}")`)),
    outbound('(remote tcp "127.0.0.1:80")'),
    outbound('(remote unix-socket (path-literal "/x"))'),
    outbound(''),
    '(deny default)(allow network-outbound file-read* (remote tcp "localhost:80"))',
    '(deny default)(allow file-read* (literal "/x") network-outbound)',
    '(deny default)(allow network* (remote tcp "localhost:80"))',
    '(deny default)(deny file-read* (allow network-outbound))',
    '(allow network-outbound (remote tcp "localhost:80"))',
  ]
  expect(others.filter(isLoopback)).toEqual([])
})

test('leaves out only operations that the system does not know', async () => {
  const folder = makeFolder()
  const launcher = join(folder, 'launcher')
  writeFileSync(
    launcher,
    `#!/bin/sh
case "$2" in *newer*) echo "unbound variable: newer" >&2; exit 65;; *broken*) exit 1;; esac`,
  )
  chmodSync(launcher, 0o700)
  expect(await filterSupported(['a', 'newer', 'broken', 'b'], launcher)).toEqual(['a', 'broken', 'b'])
})
