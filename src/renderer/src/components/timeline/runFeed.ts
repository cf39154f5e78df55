import type { LiveRunEvent, Run, RunEvent } from '../../../../shared/types.ts'

/** What the agents of one task have done so far. */
export interface RunFeed {
  /** In the order they began. */
  readonly runs: readonly Run[]
  /** By run, in the order they were stored. */
  readonly events: Readonly<Record<string, readonly RunEvent[]>>
}

export const EMPTY_FEED: RunFeed = { runs: [], events: {} }

/** Something announced while the feed is shown. */
export type FeedChange = { readonly run: Run } | { readonly event: LiveRunEvent }

/** The feed after several announcements. Lists that none of them touches stay the same. */
export function applyChanges({ runs, events }: RunFeed, changes: readonly FeedChange[]): RunFeed {
  const nextRuns = [...runs]
  const nextEvents = { ...events }
  const added = new Map<string, RunEvent[]>()
  for (const change of changes) {
    if ('event' in change) {
      const list = added.get(change.event.runId)
      if (list) list.push(change.event)
      else added.set(change.event.runId, [change.event])
    } else {
      const at = nextRuns.findIndex(({ id }) => id === change.run.id)
      nextRuns[at < 0 ? nextRuns.length : at] = change.run
    }
  }
  for (const [runId, list] of added) nextEvents[runId] = mergeEvents(nextEvents[runId] ?? [], list)
  return { runs: nextRuns, events: nextEvents }
}

/**
 * Puts the stored lists under what has been announced since they were asked for. An announcement is never older than
 * an answer that arrives after it.
 */
export function withLoaded(live: RunFeed, loaded: RunFeed): RunFeed {
  const announced = new Map(live.runs.map((run) => [run.id, run]))
  const known = new Set(loaded.runs.map(({ id }) => id))
  const events = { ...live.events }
  for (const [runId, stored] of Object.entries(loaded.events)) events[runId] = mergeEvents(stored, events[runId] ?? [])
  return {
    runs: [...loaded.runs.map((run) => announced.get(run.id) ?? run), ...live.runs.filter(({ id }) => !known.has(id))],
    events,
  }
}

/** Ids rise in the order of storage, and nearly always the later list simply follows. */
function mergeEvents(earlier: readonly RunEvent[], later: readonly RunEvent[]): readonly RunEvent[] {
  const end = earlier.at(-1)?.id ?? -Infinity
  if (later.every(({ id }, at) => id > (later[at - 1]?.id ?? end))) return [...earlier, ...later]
  const byId = new Map([...earlier, ...later].map((record) => [record.id, record]))
  return [...byId.values()].toSorted((a, b) => a.id - b.id)
}
