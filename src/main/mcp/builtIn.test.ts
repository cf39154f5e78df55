/*
 * Checks that browser tools are told to omit pictures when the model can't see them, however the
 * flag was given before, and that other servers are left alone.
 */
import { expect, it } from 'vitest'
import { builtinBrowserTools, withBrowserImagePolicy } from './builtIn.ts'

const browser = builtinBrowserTools({
  outputDir: '/out',
  temporaryDir: '/tmp',
  script: '/browser.js',
  imageResponses: 'allow',
})

// The flag is missing, lacks its value, or has it as a separate or joined argument; `--x` must
// survive.
it.each([
  [[], ['--image-responses', 'omit']],
  [['--image-responses'], ['--image-responses', 'omit']],
  [
    ['--image-responses', 'allow', '--x'],
    ['--image-responses', 'omit', '--x'],
  ],
  [
    ['--image-responses=allow', '--x'],
    ['--image-responses=omit', '--x'],
  ],
])('a browser server with %j sends no pictures to a model that sees none', (args, expected) => {
  const servers = [
    { ...browser, args },
    { ...browser, name: 'other' },
  ]
  expect(withBrowserImagePolicy(servers, false)).toEqual([{ ...browser, args: expected }, servers[1]])
  // With pictures allowed, the very same array comes back, not a copy.
  expect(withBrowserImagePolicy(servers, true)).toBe(servers)
})
