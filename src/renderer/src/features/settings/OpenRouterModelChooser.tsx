/*
 * Shows which hosted models are enabled, lets the user tick more from a searchable catalog, and
 * offers the fallback switch. The enabled list belongs to the parent: a tick or a removal builds
 * the whole next list of ids and hands it to onChange, and the rows change once a new catalog
 * comes down as a prop. Kept locally are whether the picker is open, the search text and the
 * compatibility filter. With fallback on, the workers in the store are checked as well, and a note
 * appears if none of them uses an enabled OpenRouter model.
 */
import { Check, Plus, RefreshCw, Search, X } from 'lucide-react'
import { useState } from 'react'
import type { OpenRouterCatalog, OpenRouterConnection } from '../../../../shared/openrouterViews.ts'
import type { ModelOption } from '../../../../shared/types.ts'
import { Button } from '../../kit/Button.tsx'
import { Checkbox } from '../../kit/Checkbox.tsx'
import { Input } from '../../kit/Input.tsx'
import { Label } from '../../kit/Label.tsx'
import { useStore } from '../../store/useStore.ts'
import { callsTools, compact, visibleModels } from './catalogView.ts'
import { openBox } from './parts.tsx'
import type { Action } from './useAction.ts'

interface OpenRouterModelChooserProps {
  readonly catalog: OpenRouterCatalog
  readonly connection: OpenRouterConnection
  /**
   * Name of the action under way. Only 'refresh' matters here, to show the Refresh button as busy;
   * ticking stays possible during other actions.
   */
  readonly doing: Action['doing']
  readonly onRefresh: () => void
  /**
   * Receives the complete next list of ids, not just the one that changed.
   */
  readonly onChange: (enabled: readonly string[]) => void
  readonly onFallback: (on: boolean) => void
}

/** Which hosted models the whole application offers. */
export function OpenRouterModelChooser({
  catalog,
  connection,
  doing,
  onRefresh,
  onChange,
  onFallback,
}: OpenRouterModelChooserProps) {
  const [picking, setPicking] = useState(false)
  const { models, enabled, fallback } = catalog
  // Removing keeps the order of the rest and adding appends at the end: with ['a', 'b'], toggling
  // 'a' gives ['b'] and toggling 'c' gives ['a', 'b', 'c']. The list starts from the catalog of
  // the current render, so the parent has to pass a change back down before the next toggle can
  // build on it.
  const toggle = (id: string): void =>
    onChange(enabled.includes(id) ? enabled.filter((other) => other !== id) : [...enabled, id])
  // The enabled ids lead and the catalog is only looked up for each of them, so a saved model that
  // the catalog doesn't list still gets a row and can be removed. For the same reason the list
  // shows even while the catalog is empty. The fallback checkbox needs at least one enabled model
  // to appear.
  return (
    <section aria-label="Models">
      <Label hint={`${enabled.length} enabled`}>Models</Label>
      <p className="text-sm text-faint">
        Only these models appear in Models & tiers, project agent settings, and chat.
      </p>
      {enabled.length === 0 ? (
        <p className="my-2 text-sm text-muted">No OpenRouter models added yet.</p>
      ) : (
        <ul aria-label="Enabled OpenRouter models" className="mt-[5px] mb-2.5">
          {enabled.map((id) => (
            <EnabledModel
              key={id}
              id={id}
              model={models.find(({ model }) => model === id)}
              onRemove={() => toggle(id)}
            />
          ))}
        </ul>
      )}
      <Button
        size="sm"
        icon={picking ? <Check /> : <Plus />}
        aria-expanded={picking}
        className="aria-expanded:not-hover:bg-transparent"
        onClick={() => setPicking(!picking)}
      >
        {picking ? 'Done' : 'Add models from OpenRouter'}
      </Button>
      {/* Search and filter stay as they were for the next time. */}
      <div hidden={!picking} className={`mt-2 overflow-hidden ${openBox}`}>
        <header className="flex h-[34px] items-center justify-between pr-[3px] pl-3 text-sm text-muted">
          {connection.catalogStatus === 'ready'
            ? 'Model catalog available'
            : 'Catalog/pricing unavailable · saved selections are kept'}
          <Button variant="ghost" size="sm" icon={<RefreshCw />} busy={doing === 'refresh'} onClick={onRefresh}>
            Refresh models
          </Button>
        </header>
        {models.length === 0 ? (
          <p className="px-3 pb-3 text-sm text-faint">Catalog not loaded. Press Refresh models to list models.</p>
        ) : (
          <Catalog models={models} enabled={enabled} onToggle={toggle} />
        )}
      </div>
      {enabled.length > 0 && (
        <div className="mt-3">
          <Checkbox
            checked={fallback}
            onChange={onFallback}
            title="Fallback starts only after the subscription providers (Claude, Codex, Gemini and Cursor) have hit their usage limits or are unavailable. It picks the configured tier, or the nearest one, preferring a more capable tier. Fallback runs are paid and count against the weekly USD limit."
          >
            Use tiered models as fallback when subscription limits run out
          </Checkbox>
          {fallback && <UntieredNote enabled={enabled} />}
        </div>
      )}
    </section>
  )
}

interface EnabledModelProps {
  readonly id: string
  /** Absent: the catalog doesn't list it. */
  readonly model: ModelOption | undefined
  readonly onRemove: () => void
}

/**
 * One enabled model with its remove button. Without a catalog entry the id stands in for the
 * label, and a mark says why no name is known.
 */
function EnabledModel({ id, model, onRemove }: EnabledModelProps) {
  return (
    <li className="flex h-7 items-center gap-2 border-b border-line">
      <span className="truncate">{model?.label ?? id}</span>
      <span className="machine min-w-0 shrink-99 truncate text-cap/4 text-faint">{id}</span>
      {!model && <span className="-ml-1 flex-none text-sm text-waiting">· not in catalog</span>}
      <Button
        variant="ghost"
        size="icon-sm"
        title={`Remove ${id}`}
        icon={<X />}
        className="-mr-1.5 ml-auto h-6"
        onClick={onRemove}
      />
    </li>
  )
}

interface CatalogProps {
  readonly models: readonly ModelOption[]
  readonly enabled: readonly string[]
  /**
   * Gets the id of the model whether it is being ticked or unticked; the parent works out which
   * from the enabled list.
   */
  readonly onToggle: (id: string) => void
}

function Catalog({ models, enabled, onToggle }: CatalogProps) {
  // Query and filter live as long as this component is mounted. Closing the picker only hides it,
  // but a catalog that turns empty replaces it with a message, and both start afresh afterwards.
  const [query, setQuery] = useState('')
  const [onlyCompatible, setOnlyCompatible] = useState(true)
  // Worked out on each render instead of being stored, so a new query, filter, catalog or enabled
  // list can't leave an outdated result behind.
  const visible = visibleModels(models, enabled, { query, onlyCompatible })
  return (
    <>
      <div className="flex items-center gap-3.5 px-3 pb-2 text-sm">
        <span className="relative flex-1">
          <Search size={12} className="absolute top-[7px] left-[9px] text-faint" aria-hidden />
          <Input
            aria-label="Search OpenRouter models"
            placeholder="Search by name or ID"
            value={query}
            onChange={(event) => setQuery(event.target.value)}
            className="h-(--h-sm) pl-7 text-sm"
          />
        </span>
        <Checkbox checked={onlyCompatible} onChange={setOnlyCompatible}>
          Show only compatible (tool calling)
        </Checkbox>
      </div>
      <ul aria-label="OpenRouter catalog" className="max-h-64 overflow-y-auto border-t border-line py-1">
        {visible.length === 0 && <li className="px-3 py-1.5 text-sm text-faint">No matching models.</li>}
        {visible.map((model) => (
          <CatalogRow
            key={model.model}
            model={model}
            on={enabled.includes(model.model)}
            onToggle={() => onToggle(model.model)}
          />
        ))}
      </ul>
    </>
  )
}

interface CatalogRowProps {
  readonly model: ModelOption
  readonly on: boolean
  readonly onToggle: () => void
}

function CatalogRow({ model, on, onToggle }: CatalogRowProps) {
  const { model: id, label, openrouter } = model
  // Only ticking is blocked, never unticking. A model without tool calling is disabled while it is
  // off, but if it is already enabled the row stays usable, as otherwise it could not be taken out
  // here.
  const blocked = !on && !callsTools(model)
  // Three slots in a fixed order, one for each narrow grid column. A tag that doesn't apply is
  // false or undefined and renders as an empty span, which still fills its column; a model with
  // tools and image input gives 'tools', false, 'image in'. Filtering the gaps out would shift
  // later tags to the left, and the index would no longer do as a key.
  const tags = [
    callsTools(model) && 'tools',
    openrouter?.supportedParameters.includes('structured_outputs') && 'structured',
    openrouter?.inputModalities.includes('image') && 'image in',
  ]
  // The inner grid has five columns: name with id, the three tags, and the context length. The
  // last stays blank if there are no OpenRouter details or the length is 0.
  return (
    <li>
      <Checkbox
        checked={on}
        onChange={onToggle}
        disabled={blocked}
        title={blocked ? 'No tool calling, which the coding runtime requires.' : id}
        className="grid h-[30px] grid-cols-[14px_minmax(0,1fr)] gap-x-2.5 px-3 hover:bg-hover"
      >
        <span className="grid grid-cols-[minmax(0,1fr)_28px_56px_46px_52px] items-center gap-2.5">
          <span className="flex min-w-0 items-baseline gap-2">
            <span className="truncate">{label}</span>
            <span className="machine min-w-0 shrink-99 truncate text-cap/4 text-faint">{id}</span>
          </span>
          {tags.map((tag, column) => (
            <span key={column} className="text-cap text-faint">
              {tag}
            </span>
          ))}
          <span className="text-right text-cap text-faint tabular-nums">
            {openrouter && openrouter.contextLength > 0 && `${compact(openrouter.contextLength)} ctx`}
          </span>
        </span>
      </Checkbox>
    </li>
  )
}

function UntieredNote({ enabled }: { readonly enabled: readonly string[] }) {
  // A worker counts only if its provider is OpenRouter and its model is still enabled, so one that
  // points at a removed model does not silence the note. The selector returns a plain boolean,
  // which stays equal across store updates until the answer itself changes.
  const tiered = useStore(({ workers }) =>
    workers.some(({ provider, model }) => provider === 'openrouter' && enabled.includes(model)),
  )
  if (tiered) return null
  // The link opens the global settings and picks the workers tab in one store update, so the two
  // can't be seen out of step.
  return (
    <p className="mt-1 pl-[22px] text-sm text-faint">
      No enabled OpenRouter model is assigned to a tier in{' '}
      <button
        type="button"
        className="rounded-xs text-accent underline-offset-2 hover:underline"
        onClick={() => useStore.getState().set({ globalSettingsOpen: true, globalSettingsTab: 'workers' })}
      >
        Models & tiers
      </button>
      , so there is nothing to fall back to.
    </p>
  )
}
