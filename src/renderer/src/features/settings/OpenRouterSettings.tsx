/*
 * Lays out the OpenRouter settings: key, model choice, weekly budget and spending. The changes
 * made here go through perform, which runs the work, sets the notice and reloads the data, so the
 * sections share one error and one notice. Model and fallback choices are also laid over the
 * loaded catalog until their action has ended.
 */
import { ChevronRight } from 'lucide-react'
import { useState } from 'react'
import type { OpenRouterCatalog } from '../../../../shared/openrouterViews.ts'
import { cn } from '../../lib/cn.ts'
import { useOpenRouter } from '../../store/useOpenrouter.ts'
import { OpenRouterKey } from './OpenRouterKey.tsx'
import { OpenRouterModelChooser } from './OpenRouterModelChooser.tsx'
import { OpenRouterSpend } from './OpenRouterSpend.tsx'
import { ActionError } from './parts.tsx'
import { KeyPageLink } from './KeyPageLink.tsx'
import { type Perform, useAction } from './useAction.ts'
import { WeeklyBudget } from './WeeklyBudget.tsx'

/** The one connection to hosted models, and what may be spent on them. */
export function OpenRouterSettings() {
  const { connection, budget, reload, ...loaded } = useOpenRouter({ withCatalog: true })
  const { doing, error, run } = useAction()
  const [notice, setNotice] = useState('')
  // What the user has ticked shows at once, not only when the core has it.
  const [ticked, setTicked] = useState<Partial<OpenRouterCatalog>>({})
  // The overlay wins key by key: with { fallback: true } in ticked, only fallback differs, while
  // models and enabled still come from the loaded catalog.
  const catalog = { ...loaded.catalog, ...ticked }
  const perform: Perform = (name, work, told = '') =>
    run(
      name,
      async () => {
        // Clears the message of the previous action, so an old success can't stand beside a new
        // error.
        setNotice('')
        try {
          await work()
          // Reached only if the work succeeded. It comes before the reload, so the message doesn't
          // wait for fresh data.
          setNotice(told)
          // Awaited before the overlay is dropped below; otherwise the rows could jump back to the
          // old values until the new ones arrive.
          await reload()
        } finally {
          // Runs after a failure too, so a change that was refused gives way to the loaded values
          // again.
          setTicked({})
        }
      },
      'OpenRouter settings could not be updated.',
    )
  const enable = (enabled: readonly string[]): void => {
    // The overlay is laid only if perform returns true. Without that check a turned-down action
    // would leave a tick standing that no finally block of its own clears.
    if (perform('models', () => kivo.openrouter.setEnabledModels({ models: enabled }))) setTicked({ enabled })
  }
  const switchFallback = (fallback: boolean): void => {
    // Follows the same order as enable: start the action first, then show the new value while it
    // is pending.
    if (perform('fallback', () => kivo.openrouter.setFallbackEnabled({ enabled: fallback }))) setTicked({ fallback })
  }
  // Without a key those that are still enabled can be taken out.
  const hasModels = connection?.hasKey || catalog.enabled.length > 0
  // The key box spans both columns when the model chooser is shown, because the chooser then takes
  // the left column beside the budget. Without the chooser the key box itself fills that place.
  // The budget column is pinned to the second column and so stays right even before the connection
  // is known.
  return (
    <>
      <p className="text-sm text-muted">One connection and weekly USD budget shared by all projects.</p>
      <ActionError className="mt-2">{error}</ActionError>
      {notice !== '' && (
        <p role="status" className="mt-2 text-sm text-running">
          {notice}
        </p>
      )}
      {/* What the browser refuses never becomes an action. */}
      <div className="mt-3 grid grid-cols-[minmax(0,1fr)_300px] gap-x-5 gap-y-[18px]" onInvalid={() => setNotice('')}>
        {connection && (
          <OpenRouterKey
            connection={connection}
            doing={doing}
            perform={perform}
            className={cn(hasModels && 'col-span-2')}
          />
        )}
        {connection && hasModels && (
          <OpenRouterModelChooser
            catalog={catalog}
            connection={connection}
            doing={doing}
            onRefresh={() => perform('refresh', kivo.openrouter.refreshModels)}
            onChange={enable}
            onFallback={switchFallback}
          />
        )}
        <div className="col-start-2 border-l border-line pl-5">
          {budget && (
            <>
              <WeeklyBudget budget={budget} doing={doing} perform={perform} />
              <OpenRouterSpend budget={budget} />
            </>
          )}
          <About />
        </div>
      </div>
    </>
  )
}

/**
 * Folding is left to the native details element, so no React state is needed; the arrow turns
 * through the group-open style.
 */
function About() {
  return (
    <details className="group mt-4 text-sm text-muted">
      <summary className="-ml-1 flex w-fit list-none items-center gap-[5px] rounded-xs hover:text-fg">
        <ChevronRight size={12} className="transition-[rotate] duration-(--t-fast) group-open:rotate-90" aria-hidden />
        About OpenRouter in kIVO
      </summary>
      <div className="mt-2 grid gap-2 text-cap/4 text-faint select-text">
        <p>
          Includes task roles, chat, titles, retries and follow-up rounds across every project. Weeks start Monday at
          00:00 UTC. Subscription quotas and API-equivalent estimates are separate.
        </p>
        <p>
          Runs directly against the OpenRouter Chat Completions API with kIVO’s built-in tool runtime (no Codex CLI
          required). Models need tool calling; planning, review and chat also need structured output. Native image
          generation and paid web search are unavailable. Unbounded pricing is refused before spending.
        </p>
        <p>
          <KeyPageLink>OpenRouter keys · optional additional key-side limit</KeyPageLink>
        </p>
      </div>
    </details>
  )
}
