import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { asRecord, type JsonRecord, present, textOf } from '../../shared/json.ts'
import type { ModelOption } from '../../shared/types.ts'
import { enabledCatalogModels } from '../openrouter/settings.ts'
import { codexDefaultHome } from '../accounts/credentials.ts'
import { accountConfigDir, activeAccountId } from '../accounts/store.ts'

const CLAUDE_MODELS: readonly ModelOption[] = [
  { provider: 'claude', model: 'claude-fable-5-2', label: 'Fable 5.2', description: 'Most capable, slowest' },
  { provider: 'claude', model: 'claude-opus-5-5', label: 'Opus 5.5', description: 'Planning, review, hard work' },
  { provider: 'claude', model: 'claude-sonnet-5-5', label: 'Sonnet 5.5', description: 'Everyday coding' },
  { provider: 'claude', model: 'claude-haiku-5-5', label: 'Haiku 5.5', description: 'Fast, for trivial tasks' },
]

/** For a Codex that has not written its own list yet. */
const CODEX_FALLBACK: readonly ModelOption[] = [
  { provider: 'codex', model: 'gpt-6.1-sol', label: 'GPT-6.1 Sol' },
  { provider: 'codex', model: 'gpt-6.1-terra', label: 'GPT-6.1 Terra' },
  { provider: 'codex', model: 'gpt-6-luna', label: 'GPT-6 Luna' },
]

const GEMINI_MODELS: readonly ModelOption[] = [
  {
    provider: 'gemini',
    model: 'gemini-4-neon-xhigh',
    label: 'Gemini 4 Neon (XHigh)',
    description: 'Most capable, deep reasoning',
  },
  {
    provider: 'gemini',
    model: 'gemini-4-neon-high',
    label: 'Gemini 4 Neon (High)',
    description: 'Planning, review, hard work',
  },
  {
    provider: 'gemini',
    model: 'gemini-4-neon-medium',
    label: 'Gemini 4 Neon (Medium)',
    description: 'Everyday coding',
  },
  {
    provider: 'gemini',
    model: 'gemini-4-hydrogen-high',
    label: 'Gemini 4 Hydrogen (High)',
    description: 'Strong alternative for hard work',
  },
  {
    provider: 'gemini',
    model: 'gemini-3.8-flash-high',
    label: 'Gemini 3.8 Flash (High)',
    description: 'Fast everyday coding',
  },
  {
    provider: 'gemini',
    model: 'gemini-3.8-flash-low',
    label: 'Gemini 3.8 Flash (Low)',
    description: 'Fastest, for trivial tasks',
  },
  agyClaude('claude-opus-5-5-high', 'Claude Opus 5.5 High (agy)', 'hard work'),
  agyClaude('claude-opus-5-5-medium', 'Claude Opus 5.5 Medium (agy)', 'planning and review'),
  agyClaude('claude-opus-5-5-low', 'Claude Opus 5.5 Low (agy)', 'lighter reasoning'),
  agyClaude('claude-sonnet-5-5-high', 'Claude Sonnet 5.5 High (agy)', 'harder coding'),
  agyClaude('claude-sonnet-5-5-medium', 'Claude Sonnet 5.5 Medium (agy)', 'everyday coding'),
  agyClaude('claude-sonnet-5-5-low', 'Claude Sonnet 5.5 Low (agy)', 'quick coding'),
]

function agyClaude(model: string, label: string, use: string): ModelOption {
  return { provider: 'gemini', model, label, description: `Claude via Antigravity, separate quota; ${use}` }
}

const CURSOR_MODELS: readonly ModelOption[] = [
  { provider: 'cursor', model: 'composer-2.5', label: 'Composer 2.5', description: 'Most capable Cursor coding model' },
  { provider: 'cursor', model: 'composer-2.5-fast', label: 'Composer 2.5 Fast', description: 'Fast everyday coding' },
  { provider: 'cursor', model: 'grok-4.7-high', label: 'Grok 4.7 (High)', description: 'Planning, review, hard work' },
  { provider: 'cursor', model: 'grok-4.7-medium', label: 'Grok 4.7 (Medium)', description: 'Everyday coding' },
  { provider: 'cursor', model: 'grok-4.7-low', label: 'Grok 4.7 (Low)', description: 'Fast, for trivial tasks' },
  { provider: 'cursor', model: 'auto', label: 'Auto', description: 'Cursor picks the model' },
]

/** Every model that the user can choose. */
export function listModels(): readonly ModelOption[] {
  return [...CLAUDE_MODELS, ...codexModels(), ...GEMINI_MODELS, ...CURSOR_MODELS, ...enabledCatalogModels()]
}

/** The models that Codex itself has noted for the active account; read afresh, as the plan may have changed. */
export function codexModels(): readonly ModelOption[] {
  const home = accountConfigDir(activeAccountId('codex')) ?? codexDefaultHome()
  const file = [home, codexDefaultHome()].map((folder) => join(folder, 'models_cache.json')).find(existsSync)
  if (file === undefined) return CODEX_FALLBACK
  try {
    const models = parseCodexModels(JSON.parse(readFileSync(file, 'utf8')))
    return models.length === 0 ? CODEX_FALLBACK : models
  } catch {
    return CODEX_FALLBACK
  }
}

function parseCodexModels(cache: unknown): readonly ModelOption[] {
  const entries = Array.isArray(cache) ? cache : asRecord(cache)['models']
  if (!Array.isArray(entries)) return []
  return (entries as readonly JsonRecord[])
    .filter(({ visibility }) => visibility !== 'hide')
    .map(({ slug, id, display_name: name, description }): ModelOption => {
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
