/*
 * Writes a models_cache.json into a fresh folder named by CODEX_HOME and checks what codexModels
 * makes of it, from usable lists to contents it has to replace with the built-in ones.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { useDatabase } from '../../../../tests/support/database.ts'
import { codexModels } from './models.ts'

useDatabase()
let home: string
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'codex-home-'))
  vi.stubEnv('CODEX_HOME', home)
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(home, { recursive: true })
})

// A slug wins over an id, and a model without a display name is labelled with its own identifier,
// so `{ id: 'b' }` reads "b b".
it.each<[string, unknown, readonly string[]]>([
  [
    'the models that Codex has noted',
    {
      models: [
        { slug: 'a', id: 'x', display_name: 'A' },
        { id: 'b' },
        { slug: 'codex-auto-review' },
        { slug: 'c', visibility: 'hide' },
      ],
    },
    ['a A', 'b b'],
  ],
  ['a plain list', [{ slug: 'a' }], ['a a']],
  [
    'the built-in ones for a list without usable models',
    { models: [{ slug: 'auto-review' }, {}] },
    ['gpt-6.1-sol GPT-6.1 Sol'],
  ],
  ['the built-in ones for broken notes', { models: [null] }, ['gpt-6.1-sol GPT-6.1 Sol']],
])('offers %s', (_, cache, expected) => {
  writeFileSync(join(home, 'models_cache.json'), JSON.stringify(cache))
  // Just the head of the list is compared, so a fallback case can name the first built-in model
  // alone.
  expect(
    codexModels()
      .map(({ model, label }) => `${model} ${label}`)
      .slice(0, expected.length),
  ).toEqual(expected)
})
