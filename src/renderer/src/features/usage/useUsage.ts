import { useCallback, useEffect, useRef, useState } from 'react'
import type { SubscriptionUsageReport, UsageRequest } from '../../../../shared/types.ts'

const POLL_MS = 300_000
const COUNTDOWN_MS = 60_000
const FOCUS_GAP_MS = 60_000
const AFTER_RUN_MS = 3_000

export interface Usage {
  /** Absent until it has been loaded once. */
  readonly data?: SubscriptionUsageReport
  readonly loading: boolean
  readonly reload: () => void
}

/** The usage of all subscriptions, asked for again whenever it may have changed. */
export function useUsage(): Usage {
  const [data, setData] = useState<SubscriptionUsageReport>()
  const [loading, setLoading] = useState(true)
  const [, setTick] = useState(0)
  const lastLoad = useRef(0)
  const asked = useRef(0)
  const shown = useRef(0)

  const request = useCallback((options?: UsageRequest) => {
    lastLoad.current = Date.now()
    const turn = ++asked.current
    const show = (report: SubscriptionUsageReport): void => {
      // A late answer can be about the account that was active before.
      if (turn < shown.current) return
      shown.current = turn
      setData(report)
    }
    kivo
      .usage(options)
      // What was loaded last stays on show; the next occasion tries again.
      .then(show, () => undefined)
      .finally(() => turn === asked.current && setLoading(false))
  }, [])
  const load = useCallback(
    (options?: UsageRequest) => {
      setLoading(true)
      request(options)
    },
    [request],
  )

  useEffect(() => {
    let afterRun: ReturnType<typeof setTimeout> | undefined
    const onFocus = (): void => {
      if (Date.now() - lastLoad.current >= FOCUS_GAP_MS) load()
    }
    const stops = [
      kivo.subscriptions.onChanged(() => load()),
      // Runs that end together are counted with one request.
      kivo.on.runChanged((run) => {
        if (run.status === 'running' || run.endedAt === null) return
        clearTimeout(afterRun)
        afterRun = setTimeout(() => load({ force: true }), AFTER_RUN_MS)
      }),
    ]
    request()
    const poll = setInterval(() => {
      // Some agent programs have to be started for it.
      if (!document.hidden) load()
    }, POLL_MS)
    const countdown = setInterval(() => setTick((tick) => tick + 1), COUNTDOWN_MS)
    addEventListener('focus', onFocus)
    return () => {
      clearTimeout(afterRun)
      clearInterval(poll)
      clearInterval(countdown)
      removeEventListener('focus', onFocus)
      for (const stop of stops) stop()
    }
  }, [load, request])

  return { ...(data && { data }), loading, reload: useCallback(() => load({ force: true, pressed: true }), [load]) }
}
