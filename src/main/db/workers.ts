import { isRecord } from '../../shared/json.ts'
import { openRouterIssues } from '../../shared/openrouterIssues.ts'
import { DEFAULT_SETTINGS, TIERS } from '../../shared/settings.ts'
import { isAgentConfig } from '../../shared/settingsSchema.ts'
import type { AgentConfig, ModelOption, RoleDefaults, Tier } from '../../shared/types.ts'
import { setting, writeSetting } from './settings.ts'
import { changeNotice } from '../base/changeNotice.ts'
import { transaction } from './open.ts'

const MAX_WORKERS = 1000

type Roster = readonly AgentConfig[]

const rosterChange = changeNotice<Roster>()
const roleDefaultsChange = changeNotice<RoleDefaults>()

/** Tells the whole roster after every save. */
export const onWorkersChanged = rosterChange.subscribe
export const onRoleDefaultsChanged = roleDefaultsChange.subscribe

/** The whole roster as its editor shows it: the saved or default one, then the hosted models taken over from older settings. */
export function getGlobalWorkers(): Roster {
  const roster = savedWorkers() ?? DEFAULT_SETTINGS.agents.workers
  const listed = hostedModels(roster)
  return [...roster, ...migratedWorkers().filter((entry) => !listed.has(entry.model))]
}

/** The roster of a run. A project's own list counts until a roster has been saved for all projects. */
export function resolveWorkers(projectWorkers: Roster): Roster {
  const saved = savedWorkers()
  if (saved) return saved
  return projectWorkers.length > 0 ? projectWorkers : DEFAULT_SETTINGS.agents.workers
}

export function setGlobalWorkers(input: unknown): Roster {
  if (!isRoster(input) || input.length === 0) {
    throw new Error('Invalid worker configuration. At least one valid model is required.')
  }
  migrateLegacyOpenRouterTiers()
  const { explicit, migrated } = partitionMigratedOnSave(input, migratedWorkers())
  transaction(() => {
    writeSetting('agents.workers', explicit)
    writeSetting('openrouter.migratedWorkers', migrated)
    writeSetting('openrouter.modelTiersMigrated', true)
  })
  const roster = getGlobalWorkers()
  rosterChange.notify(roster)
  return roster
}

/** Models of the roster that the user has not yet given a place of their own. */
export function getMigratedOpenRouterModels(): readonly string[] {
  migrateLegacyOpenRouterTiers()
  return migratedWorkers().map((entry) => entry.model)
}

/** Each role falls back to its built-in agent on its own. */
export function getGlobalRoleDefaults(): RoleDefaults {
  const stored = storedValue('agents.roleDefaults')
  const { orchestrator, reviewer } = isRecord(stored) ? stored : {}
  return {
    orchestrator: isAgentConfig(orchestrator) ? orchestrator : DEFAULT_SETTINGS.agents.orchestrator,
    reviewer: isAgentConfig(reviewer) ? reviewer : DEFAULT_SETTINGS.agents.reviewer,
  }
}

export function setGlobalRoleDefaults(input: unknown): RoleDefaults {
  if (!isRoleDefaults(input)) {
    throw new Error('Invalid role defaults. Choose valid models for orchestrator and reviewer.')
  }
  writeSetting('agents.roleDefaults', input)
  roleDefaultsChange.notify(input)
  return input
}

/**
 * An entry taken over from older settings stays behind all subscription models until the user moves it:
 * to another tier, before an entry that was above it, or past another one of its kind.
 */
function partitionMigratedOnSave(
  roster: Roster,
  migrated: Roster,
): { readonly explicit: Roster; readonly migrated: Roster } {
  const unmoved = new Set(TIERS.flatMap((tier) => unmovedModels(roster, migrated, tier.id)))
  const explicit = roster.filter((entry) => entry.provider !== 'openrouter' || !unmoved.has(entry.model))
  // A saved roster is never empty.
  if (explicit.length === 0) return { explicit: roster, migrated: [] }
  return { explicit, migrated: migrated.filter((entry) => unmoved.has(entry.model)) }
}

function unmovedModels(roster: Roster, migrated: Roster, tier: Tier): readonly string[] {
  const places = new Map(migrated.filter(isOf(tier)).map((entry, place) => [entry.model, place]))
  const isInPlace = ({ provider, model }: AgentConfig): boolean =>
    provider === 'openrouter' &&
    places.has(model) &&
    roster.filter((entry) => entry.provider === 'openrouter' && entry.model === model).length === 1
  const entries = roster.filter(isOf(tier))
  const trailing = entries.slice(entries.findLastIndex((entry) => !isInPlace(entry)) + 1).map((entry) => entry.model)
  const inOrder = trailing.every((model, i) => i === 0 || places.get(model)! > places.get(trailing[i - 1]!)!)
  return inOrder ? trailing : []
}

function isOf(tier: Tier): (entry: AgentConfig) => boolean {
  return (entry) => (entry.tier ?? 'standard') === tier
}

function savedWorkers(): Roster | undefined {
  migrateLegacyOpenRouterTiers()
  return storedRoster()
}

function storedRoster(): Roster | undefined {
  const stored = storedValue('agents.workers')
  return isRoster(stored) && stored.length > 0 ? stored : undefined
}

function migratedWorkers(): Roster {
  const stored = storedValue('openrouter.migratedWorkers')
  return isRoster(stored) ? stored.filter((entry) => entry.provider === 'openrouter') : []
}

/** Hosted models once had their tiers in a map of their own. Whatever fails here is tried again at the next read. */
function migrateLegacyOpenRouterTiers(): void {
  if (storedValue('openrouter.modelTiersMigrated', true) === true) return
  const tiers = storedValue('openrouter.modelTiers')
  if (tiers === null) return
  try {
    const migrated = migratedWorkers()
    const known = hostedModels([...(storedRoster() ?? []), ...migrated])
    const additions = isRecord(tiers) ? legacyWorkers(tiers, known) : []
    transaction(() => {
      if (additions.length > 0) {
        writeSetting('openrouter.migratedWorkers', [...migrated, ...additions].slice(0, MAX_WORKERS))
      }
      writeSetting('openrouter.modelTiersMigrated', true)
    })
  } catch (error) {
    console.error('The tiers of hosted models could not be taken over', error)
  }
}

/** The enabled and capable models of the old map that the roster does not know yet, in the order of enabling. */
function legacyWorkers(tiers: Readonly<Record<string, unknown>>, known: ReadonlySet<string>): Roster {
  const enabled = storedValue('openrouter.enabledModels')
  const catalog = storedValue('openrouter.catalog')
  const models =
    isRecord(catalog) && Array.isArray(catalog['models']) ? (catalog['models'] as Partial<ModelOption>[]) : []
  return [...new Set<unknown>(Array.isArray(enabled) ? enabled : [])].flatMap((model) => {
    if (typeof model !== 'string' || known.has(model) || !Object.hasOwn(tiers, model)) return []
    const listed = models.find((option) => option.model === model)
    if (listed && openRouterIssues(listed.openrouter).length > 0) return []
    const entry = { provider: 'openrouter', model, label: listed?.label ?? model, tier: tiers[model] }
    return isAgentConfig(entry) ? [entry] : []
  })
}

function hostedModels(roster: Roster): ReadonlySet<string> {
  return new Set(roster.filter((entry) => entry.provider === 'openrouter').map((entry) => entry.model))
}

function isRoster(value: unknown): value is Roster {
  return Array.isArray(value) && value.length <= MAX_WORKERS && value.every(isAgentConfig)
}

function isRoleDefaults(value: unknown): value is RoleDefaults {
  return (
    isRecord(value) &&
    Object.keys(value).length === 2 &&
    isAgentConfig(value['orchestrator']) &&
    isAgentConfig(value['reviewer'])
  )
}

/** A stored value that can't be read counts as never stored: agents must stay choosable. */
function storedValue(key: string, whenUnreadable: unknown = null): unknown {
  try {
    return setting<unknown>(key, null)
  } catch {
    return whenUnreadable
  }
}
