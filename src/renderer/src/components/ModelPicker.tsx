/*
 * Offers models in a select, grouped by provider, and warns when the current choice lacks
 * something or is no longer offered. `keyOf` ties the parts together: its string is the value of
 * each option, finds the current model among those offered, and leads from a selected option back
 * to its model. `noteOn` words the warning for the current choice, while `ModelChoice` marks the
 * shortcomings of each hosted model in the list.
 */
import { TriangleAlert } from 'lucide-react'
import { openRouterIssues, type OpenRouterRequirements } from '../../../shared/openrouterIssues.ts'
import { AGENT_RUNTIMES } from '../../../shared/programs/index.ts'
import { AGENT_PROVIDERS } from '../../../shared/settings.ts'
import type { AgentConfig, ModelOption } from '../../../shared/types.ts'
import { cn } from '../lib/cn.ts'
import { ProviderDot } from './ProviderDot.tsx'
import { Select } from '../kit/Select.tsx'

const NO_HOSTED_MODELS = 'OpenRouter (choose models in OpenRouter settings)'

interface ModelPickerProps {
  readonly models: readonly ModelOption[]
  readonly value: AgentConfig
  readonly onChange: (value: AgentConfig) => void
  readonly disabled?: boolean
  readonly label?: string
  /** What the role needs of a hosted model. */
  readonly requires?: OpenRouterRequirements | undefined
  /** For rows of many. */
  readonly small?: boolean
  /** On one line: what is wrong with the choice shows as the title of a mark. */
  readonly oneLine?: boolean
  readonly className?: string
}

/** Chooses the agent of a role. */
export function ModelPicker({
  models,
  value,
  onChange,
  disabled = false,
  label = 'Model',
  requires,
  small = false,
  oneLine = false,
  className,
}: ModelPickerProps) {
  // Undefined when the value is not among the models. It then gets an option of its own below,
  // since the select would otherwise have none that matches its value.
  const current = models.find((option) => keyOf(option) === keyOf(value))
  const note = noteOn(value, current, requires)
  return (
    <div className={cn('min-w-0', className)}>
      <div className="flex items-center gap-2">
        {oneLine && note ? (
          <span role="img" aria-label={note} title={note} className="flex text-waiting">
            <TriangleAlert size={12} />
          </span>
        ) : (
          <ProviderDot provider={value.provider} />
        )}
        <Select
          aria-label={label}
          size={small ? 'sm' : 'md'}
          disabled={disabled}
          value={keyOf(value)}
          onChange={(key) => {
            // The select hands back only a key. That of a choice no longer offered finds no model
            // and changes nothing. The spread keeps whatever else the config holds.
            const chosen = models.find((option) => keyOf(option) === key)
            if (chosen) onChange({ ...value, provider: chosen.provider, model: chosen.model, label: chosen.label })
          }}
        >
          {!current && (
            <option value={keyOf(value)}>
              {value.label || value.model}
              {value.provider === 'openrouter' && ' (not available)'}
            </option>
          )}
          {AGENT_PROVIDERS.map((provider) => {
            // A provider without models still gets its group; for OpenRouter the label then tells
            // where to choose some.
            const offered = models.filter((option) => option.provider === provider)
            const empty = provider === 'openrouter' && offered.length === 0
            return (
              <optgroup key={provider} label={empty ? NO_HOSTED_MODELS : AGENT_RUNTIMES[provider].modelsTitle}>
                {offered.map((option) => (
                  <ModelChoice key={option.model} option={option} current={option === current} requires={requires} />
                ))}
              </optgroup>
            )
          })}
        </Select>
      </div>
      {note && !oneLine && (
        <p role="status" className="mt-1 pl-4 text-cap/[15px] text-waiting">
          {note}
        </p>
      )}
    </div>
  )
}

interface ModelChoiceProps {
  readonly option: ModelOption
  readonly current: boolean
  readonly requires: OpenRouterRequirements | undefined
}

/**
 * Tool calling decides whether a hosted model can be chosen; other issues only mark it. With
 * `['tools']` and structured output required, it reads "· limited" and stays enabled; with `[]` it
 * reads "· no tool calling" and is disabled, unless it is the current choice.
 */
function ModelChoice({ option, current, requires }: ModelChoiceProps) {
  if (option.provider !== 'openrouter') return <option value={keyOf(option)}>{option.label}</option>
  const callsTools = option.openrouter?.supportedParameters.includes('tools') ?? false
  // A role that states no requirements does not ask for structured output.
  const limited = openRouterIssues(option.openrouter, { structuredOutput: requires?.structuredOutput ?? false }).length
  return (
    <option value={keyOf(option)} title={option.model} disabled={!callsTools && !current}>
      {option.label}
      {limited > 0 && (callsTools ? ' · limited' : ' · no tool calling')}
    </option>
  )
}

/**
 * For example `claude:opus`. Label and other fields are left out, so a config still matches its
 * model after a change of label.
 */
function keyOf({ provider, model }: AgentConfig | ModelOption): string {
  return `${provider}:${model}`
}

/**
 * Empty when there is nothing to say, which the picker takes as no warning. Only hosted models get
 * a note; the issues of one still offered are joined into one line of sentences.
 */
function noteOn(value: AgentConfig, current: ModelOption | undefined, requires?: OpenRouterRequirements): string {
  if (value.provider !== 'openrouter') return ''
  if (current) return openRouterIssues(current.openrouter, requires).join(' ')
  return 'OpenRouter no longer offers it, or it is not enabled in Settings → OpenRouter & spending. Choose another model here, or enable it there.'
}
