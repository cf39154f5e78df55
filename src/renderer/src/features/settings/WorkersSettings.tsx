/*
 * Puts together the settings page for role defaults and complexity tiers. Both come from the
 * store, and each edit below is handed up as a complete value: a tier card gives the whole roster,
 * a role row its agent. The page sends these to the store's setters through run, which also yields
 * the error shown at the top. OpenRouter's connection and catalog are loaded beside them, for the
 * fallback previews and the migrated marks.
 */
import { useEffect } from 'react'
import { DEFAULT_SETTINGS, TIERS } from '../../../../shared/settings.ts'
import type { AgentConfig, RoleDefaults } from '../../../../shared/types.ts'
import { Button } from '../../kit/Button.tsx'
import { Label } from '../../kit/Label.tsx'
import { useOpenRouter } from '../../store/useOpenrouter.ts'
import { useStore } from '../../store/useStore.ts'
import { ActionError } from './parts.tsx'
import { RoleDefaultRow } from './RoleDefaultRow.tsx'
import type { Roster } from './rosterEdits.ts'
import { TierCard } from './TierCard.tsx'
import { useAction } from './useAction.ts'

/**
 * The role names are keys of the stored defaults; as const keeps them as literals, so that they
 * can index roleDefaults.
 */
const ROLES = [
  { role: 'orchestrator', title: 'Orchestrator', hint: 'Plans tasks and picks a worker' },
  { role: 'reviewer', title: 'Reviewer', hint: 'Reviews every worker round' },
] as const

/** Which models work on what. Every change is saved at once. */
export function WorkersSettings() {
  const workers = useStore((state) => state.workers)
  const roleDefaults = useStore((state) => state.roleDefaults)
  // Read once without subscribing, as only the setters are needed here.
  const { setWorkers, setRoleDefaults } = useStore.getState()
  // Until the connection is known, hasKey counts as false below and the rows preview no OpenRouter
  // fallbacks.
  const { connection, catalog, reload } = useOpenRouter({ withCatalog: true })
  // Only "reset" is compared with doing, so ordinary saves show no busy button.
  const { doing, error, run } = useAction()
  // A save can settle entries that were taken over from older settings.
  useEffect(() => void reload().catch(() => undefined), [workers, reload])

  // Takes the full roster, never the models of one tier alone: what is missing from it would be
  // lost.
  const save = (roster: Roster): void => {
    run('save', () => setWorkers(roster), 'Could not update models & fallback tiers.')
  }
  // Spreads the stored defaults first, so that choosing a reviewer leaves the orchestrator as it
  // was.
  const choose = (role: keyof RoleDefaults, agent: AgentConfig): void => {
    run('save', () => setRoleDefaults({ ...roleDefaults, [role]: agent }), 'Could not update default role models.')
  }
  // Puts back both roles and the roster together, under one key and one error message.
  const reset = (): void => {
    const { orchestrator, reviewer, workers: roster } = DEFAULT_SETTINGS.agents
    run(
      'reset',
      () => Promise.all([setRoleDefaults({ orchestrator, reviewer }), setWorkers(roster)]),
      'Could not reset defaults.',
    )
  }
  return (
    <>
      <div className="flex items-start gap-8">
        <p className="flex-1 text-sm text-muted">
          Shared across all projects. Choose default Orchestrator and Reviewer models for new projects, and organize
          models by complexity tier and priority — if #1 hits its usage limit, the next model in that tier is tried.
        </p>
        <Button size="sm" busy={doing === 'reset'} onClick={reset}>
          Reset defaults
        </Button>
      </div>
      <ActionError className="mt-2">{error}</ActionError>
      <Label className="mt-4 mb-2" hint="Applied to new projects · existing projects keep their overrides">
        Project role defaults
      </Label>
      <div className="grid grid-cols-2 gap-2">
        {ROLES.map(({ role, title, hint }) => (
          <RoleDefaultRow
            key={role}
            role={role}
            title={title}
            hint={hint}
            agent={roleDefaults[role]}
            hosted={{ hasKey: connection?.hasKey ?? false, catalog }}
            onChange={(agent) => choose(role, agent)}
          />
        ))}
      </div>
      <Label className="mt-6 mb-2" hint="Workers & role fallbacks">
        Complexity tiers
      </Label>
      <div className="grid grid-cols-2 gap-2">
        {TIERS.toReversed().map((tier) => (
          <TierCard
            key={tier.id}
            tier={tier.id}
            hint={tier.hint}
            roster={workers}
            migratedModels={catalog.migratedModels}
            onChange={save}
          />
        ))}
      </div>
      <p className="mt-4 text-sm text-faint">
        If all models configured in a tier hit their limits, kivo automatically falls back through any remaining
        subscription providers (Claude → Codex → Gemini → Cursor) and enabled OpenRouter fallback models.
      </p>
    </>
  )
}
