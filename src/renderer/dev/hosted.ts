/*
 * Plays the hosted-model part of the API with three values held in a closure: connection, budget
 * and catalogue. Setters replace the value they touch with a new object, and the getters return
 * whatever is current. Saving or removing a key also emits on the changed channel, after the
 * assignment, so a listener that reads again sees the new connection. Budget and catalogue
 * settings are reported through the return value alone.
 */
import type { KivoApi } from '../../shared/api.ts'
import type { OpenRouterBudget, OpenRouterCatalog, OpenRouterConnection } from '../../shared/openrouterViews.ts'
import type { ModelOption } from '../../shared/types.ts'
import { channel } from './channel.ts'

const HOUR = 3_600_000

/**
 * Sorts the abilities into two places: 'image' adds an input modality, and the rest become
 * supported parameters. 'tools' with 'image' gives text and image input and ['tools']; with no
 * abilities the model takes text and supports no parameters.
 */
function model(id: string, label: string, contextLength: number, ...abilities: readonly string[]): ModelOption {
  return {
    provider: 'openrouter',
    model: id,
    label,
    openrouter: {
      contextLength,
      maxCompletionTokens: null,
      inputModalities: abilities.includes('image') ? ['text', 'image'] : ['text'],
      outputModalities: ['text'],
      supportedParameters: abilities.filter((ability) => ability !== 'image'),
      pricing: {},
    },
  }
}

const MODELS: readonly ModelOption[] = [
  model('gannet/coder-3', 'Gannet Coder 3', 262_144, 'tools', 'structured_outputs'),
  model('gannet/coder-3-mini', 'Gannet Coder 3 Mini', 131_072, 'tools', 'structured_outputs'),
  model('lowtide/large-2', 'Lowtide Large 2', 1_048_576, 'tools', 'structured_outputs', 'image'),
  model('lowtide/small-2', 'Lowtide Small 2', 65_536, 'tools'),
  model('saltmarsh/mixture-8', 'Mixture 8', 524_288, 'tools', 'structured_outputs', 'image'),
  model('saltmarsh/mixture-8-flash', 'Mixture 8 Flash', 524_288, 'tools', 'structured_outputs', 'image'),
  model('skerry/poet', 'Skerry Poet', 8_192),
  model('skerry/vision-1.5', 'Skerry Vision', 131_072, 'tools', 'image'),
  model('skerry/writer-2', 'Skerry Writer', 32_768, 'tools', 'structured_outputs'),
]

/** Hosted models with a key and some spending, or before the first key. */
export function fakeOpenRouter(newcomer: boolean): KivoApi['openrouter'] {
  const changed = channel<void>()
  let connection: OpenRouterConnection = newcomer
    ? { hasKey: false, secureStorage: true, status: 'missing', catalogStatus: 'unavailable' }
    : { hasKey: true, secureStorage: true, status: 'ok', catalogStatus: 'ready' }
  // The figures must agree: 20 - 6.20431 - 0.184 = 13.61169, and 82 hours back plus 86 ahead make
  // a week of 168. The reset is then rounded up to a full hour.
  let budget: OpenRouterBudget = {
    limitUsd: newcomer ? null : 20,
    spentUsd: newcomer ? 0 : 6.20431,
    reservedUsd: newcomer ? 0 : 0.184,
    remainingUsd: newcomer ? null : 13.61169,
    weekStartsAt: Date.now() - 82 * HOUR,
    resetsAt: Math.ceil((Date.now() + 86 * HOUR) / HOUR) * HOUR,
    pendingRequests: newcomer ? 0 : 2,
    priorReservedUsd: 0,
  }
  // The enabled id lowtide/pebble-12b is not in MODELS, so the views also meet a chosen model that
  // has no catalogue entry.
  let catalog: OpenRouterCatalog = {
    models: newcomer ? [] : MODELS,
    enabled: newcomer ? [] : ['saltmarsh/mixture-8', 'gannet/coder-3', 'lowtide/pebble-12b'],
    tiers: {},
    fallback: true,
    migratedModels: newcomer ? [] : ['saltmarsh/mixture-8'],
  }
  return {
    connection: async () => connection,
    budget: async () => budget,
    catalog: async () => catalog,
    saveKey: async () => {
      // The key's text is not read. The status stays 'untested' until test sets it to 'ok', and
      // the catalogue fills at once, which takes a newcomer out of the empty state.
      connection = { hasKey: true, secureStorage: true, status: 'untested', catalogStatus: 'ready' }
      catalog = { ...catalog, models: MODELS }
      changed.emit()
      return connection
    },
    removeKey: async () => {
      connection = { ...connection, hasKey: false, status: 'missing' }
      changed.emit()
      return connection
    },
    test: async () => {
      connection = { ...connection, status: 'ok' }
      return connection
    },
    setBudget: async ({ limitUsd }) => {
      // A null limit means no limit, so nothing can remain of it. Otherwise the rest stops at
      // zero: a limit of 5 against 6.20431 spent and 0.184 reserved gives 0, not -1.38831.
      const remainingUsd = limitUsd === null ? null : Math.max(0, limitUsd - budget.spentUsd - budget.reservedUsd)
      budget = { ...budget, limitUsd, remainingUsd }
      return budget
    },
    refreshModels: async () => MODELS,
    setEnabledModels: async ({ models: enabled }) => {
      catalog = { ...catalog, enabled }
      return { enabled }
    },
    setFallbackEnabled: async ({ enabled: fallback }) => {
      catalog = { ...catalog, fallback }
      return { fallback }
    },
    onChanged: changed.subscribe,
  }
}
