/*
 * Narrows a model catalog by text and tool support, and shortens large counts for display.
 */
import type { ModelOption } from '../../../../shared/types.ts'

/**
 * A model without OpenRouter details counts as unable to call tools.
 */
export function callsTools({ openrouter }: ModelOption): boolean {
  return openrouter?.supportedParameters.includes('tools') ?? false
}

interface CatalogFilter {
  readonly query: string
  /** Leaves out what can't work for agents, unless it is enabled all the same. */
  readonly onlyCompatible: boolean
}

export function visibleModels(
  models: readonly ModelOption[],
  enabled: readonly string[],
  { query, onlyCompatible }: CatalogFilter,
): readonly ModelOption[] {
  // An empty query is contained in every text, so it filters nothing out.
  const wanted = query.trim().toLowerCase()
  return models.filter(
    (option) =>
      (!onlyCompatible || callsTools(option) || enabled.includes(option.model)) &&
      [option.label, option.model].some((text) => text.toLowerCase().includes(wanted)),
  )
}

/** 131072 as "131k", 1500000 as "1.5M". */
export function compact(count: number): string {
  // Number drops a trailing zero: 2000000 becomes "2.0" and then "2M".
  if (count >= 1_000_000) return `${Number((count / 1_000_000).toFixed(1))}M`
  return count >= 1000 ? `${Math.round(count / 1000)}k` : String(count)
}
