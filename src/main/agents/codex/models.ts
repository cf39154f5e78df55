/*
 * Offers the models from the cache file that Codex keeps in its home. The lookup goes from the
 * active account's folder to the default home, then through one parser that accepts two shapes of
 * the file. Whatever leaves no usable model ends in the built-in list.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { asRecord, type JsonRecord, present, textOf } from '../../../shared/json.ts'
import { builtInModels } from '../../../shared/programs/index.ts'
import type { ModelOption } from '../../../shared/types.ts'
import { codexDefaultHome } from '../../accounts/programs/codexLogin.ts'
import { accountConfigDir, activeAccountId } from '../../accounts/store.ts'

/** For a Codex that has not written its own list yet. */
const FALLBACK = builtInModels('codex')

/** The models that Codex itself has noted for the active account; read afresh, as the plan may have changed. */
export function codexModels(): readonly ModelOption[] {
  const home = accountConfigDir(activeAccountId('codex')) ?? codexDefaultHome()
  // The account's own folder comes first. Without one, both entries are the default home, and the
  // second look changes nothing.
  const file = [home, codexDefaultHome()].map((folder) => join(folder, 'models_cache.json')).find(existsSync)
  if (file === undefined) return FALLBACK
  try {
    const models = parseCodexModels(JSON.parse(readFileSync(file, 'utf8')))
    return models.length === 0 ? FALLBACK : models
  } catch {
    // Catches a file that can't be read, broken JSON, and also an entry of null, on which the
    // destructuring in the parser throws.
    return FALLBACK
  }
}

function parseCodexModels(cache: unknown): readonly ModelOption[] {
  const entries = Array.isArray(cache) ? cache : asRecord(cache)['models']
  if (!Array.isArray(entries)) return []
  return (entries as readonly JsonRecord[])
    .filter(({ visibility }) => visibility !== 'hide')
    .map(({ slug, id, display_name: name, description }): ModelOption => {
      // An entry with neither slug nor id gets an empty model here and is dropped by the last
      // filter.
      const model = textOf(slug) ?? textOf(id) ?? ''
      return {
        provider: 'codex',
        model,
        label: textOf(name) ?? model,
        ...present({ description: textOf(description) }),
      }
    })
    .filter(({ model }) => model !== '' && !model.includes('auto-review'))
}
