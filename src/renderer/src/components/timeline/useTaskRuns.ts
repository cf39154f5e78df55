import { useEffect, useState } from 'react'
import { applyChanges, EMPTY_FEED, withLoaded, type FeedChange, type RunFeed } from './runFeed.ts'

interface TaskRuns extends RunFeed {
  /** The stored runs are still on their way. */
  readonly loading: boolean
}

const DRAW_INTERVAL_MS = 50
const NOTHING_YET: TaskRuns = { ...EMPTY_FEED, loading: true }

/** The runs of a task and their events, from the first to what happens right now. */
export function useTaskRuns(taskId: string): TaskRuns {
  const [state, setState] = useState({ taskId, feed: NOTHING_YET })
  useEffect(() => {
    let feed = NOTHING_YET
    return followRuns(taskId, (change) => {
      feed = change(feed)
      setState({ taskId, feed })
    })
  }, [taskId])
  return state.taskId === taskId ? state.feed : NOTHING_YET
}

type Update = (change: (feed: TaskRuns) => TaskRuns) => void

/** Loads and listens at the same time, so that no event falls into a gap. Gives what ends it. */
function followRuns(taskId: string, update: Update): () => void {
  let changes: FeedChange[] = []
  let timer: ReturnType<typeof setTimeout> | undefined
  // Some agents send every few words on their own. Drawing them together leaves time for the user's keys.
  const collect = (change: FeedChange): void => {
    changes.push(change)
    timer ??= setTimeout(flush, DRAW_INTERVAL_MS)
  }
  const flush = (): void => {
    clearTimeout(timer)
    timer = undefined
    const arrived = changes
    changes = []
    if (arrived.length > 0) update((feed) => ({ ...feed, ...applyChanges(feed, arrived) }))
  }
  const stops = [
    kivo.on.runChanged((run) => {
      if (run.taskId === taskId) collect({ run })
    }),
    kivo.on.runEvent((event) => {
      if (event.taskId === taskId) collect({ event })
    }),
  ]

  let wanted = true
  const show = (loaded: RunFeed): void => {
    if (!wanted) return
    flush()
    update((feed) => ({ ...withLoaded(feed, loaded), loading: false }))
  }
  // Without the stored runs the list begins with what happens from now on.
  loadRuns(taskId).then(show, () => show(EMPTY_FEED))

  return () => {
    wanted = false
    clearTimeout(timer)
    for (const stop of stops) stop()
  }
}

async function loadRuns(taskId: string): Promise<RunFeed> {
  const runs = await kivo.tasks.runs(taskId)
  const events = await Promise.all(runs.map(async ({ id }) => [id, await kivo.tasks.events(id)] as const))
  return { runs, events: Object.fromEntries(events) }
}
