/*
 * Draws one role's default model with a picker, and under it the chain of models that would take
 * over. The chain is worked out again on each render from the picked agent, the stored workers and
 * the hosted models, so it follows a change in any of them. The picked agent itself goes up
 * through onChange and comes back as a prop.
 */
import { Fragment } from 'react'
import type { AgentConfig, RoleDefaults } from '../../../../shared/types.ts'
import { ModelPicker } from '../../components/ModelPicker.tsx'
import { useStore } from '../../store/useStore.ts'
import { formatAgent, poolNote, ROLE_REQUIREMENTS, roleFallbacks, type HostedModels } from './fallbackPreview.ts'
import { box } from './parts.tsx'

interface RoleDefaultRowProps {
  readonly role: keyof RoleDefaults
  readonly title: string
  readonly hint: string
  readonly agent: AgentConfig
  /**
   * Decides whether OpenRouter models can show up among the fallbacks at all.
   */
  readonly hosted: HostedModels
  readonly onChange: (agent: AgentConfig) => void
}

/** The model that a role has in new projects, and who stands in for it. */
export function RoleDefaultRow({ role, title, hint, agent, hosted, onChange }: RoleDefaultRowProps) {
  const models = useStore((state) => state.models)
  const workers = useStore((state) => state.workers)
  // The role's own model isn't in this list. Provider and model together serve as React key below,
  // since two providers may use the same model name.
  const fallbacks = roleFallbacks(agent, role, workers, hosted)
  return (
    <section aria-label={title} className={`pt-2 pr-2 pb-2.5 pl-3 ${box}`}>
      <div className="flex items-center gap-2">
        <div className="w-[168px] flex-none">
          {title}
          <small className="block text-cap/[15px] text-faint">{hint}</small>
        </div>
        <ModelPicker
          className="flex-1"
          label={`Default ${role} model`}
          models={models}
          value={agent}
          requires={ROLE_REQUIREMENTS}
          onChange={onChange}
        />
      </div>
      <p className="mt-[7px] pr-1 text-cap/4 text-muted">
        <span className="text-faint">{poolNote(agent, role)} · Fallbacks: </span>
        {fallbacks.map((fallback, index) => (
          <Fragment key={`${fallback.provider}:${fallback.model}`}>
            {index > 0 && ' → '}
            <span title={formatAgent(fallback)} className="inline-block max-w-full truncate align-bottom">
              {formatAgent(fallback)}
            </span>
          </Fragment>
        ))}
      </p>
    </section>
  )
}
