import { useCallback, useEffect, useMemo, useState } from 'react'
import { errorText } from '../../../../shared/texts.ts'
import type { Project, RepoStatus } from '../../../../shared/types.ts'
import { toast } from '../../kit/toast.tsx'
import { syncRepositories } from '../../store/projectRecords.ts'
import { useStore } from '../../store/useStore.ts'
import { needsAttention } from './needsAttention.ts'
import { oneReadAtATime, type ReadRequest } from './oneReadAtATime.ts'

const POLL_MS = 10_000
const NONE: readonly string[] = []

export interface Repositories {
  /** Without the hidden ones; null until the first answer. */
  readonly visible: readonly RepoStatus[] | null
  /** Why there is no answer yet. */
  readonly error: string | null
  readonly busy: boolean
  readonly refresh: (request?: ReadRequest) => void
  /** A silent refresh that ends when the new states are there. */
  readonly settle: () => Promise<void>
}

/** The repositories of a project and their states, kept fresh while shown. */
export function useRepositories({ id, settings }: Project): Repositories {
  const [found, setFound] = useState<readonly RepoStatus[] | null>(null)
  const [error, setError] = useState<string | null>(null)
  const [busy, setBusy] = useState(false)

  const ask = useMemo(
    () =>
      oneReadAtATime(async ({ silent = false, rescan = false }) => {
        if (!silent) setBusy(true)
        try {
          const repos = await (rescan ? kivo.repos.rescan(id) : kivo.repos.list(id))
          setFound(repos)
          setError(null)
          if (rescan || !isKnown(id, repos)) await syncRepositories(id)
        } catch (error) {
          setError(errorText(error))
          const title = rescan ? 'Rescan failed' : 'Could not read repositories'
          if (!silent) toast.error(title, { description: errorText(error) })
        }
        setBusy(false)
      }),
    [id],
  )
  const settle = useCallback(() => ask({ silent: true }), [ask])
  const refresh = useCallback((request?: ReadRequest) => void ask(request).catch(console.error), [ask])

  // A synchronisation brings a new list that may say the same: only what it says counts, or refreshes follow on each other.
  const hiddenPaths = (settings.hiddenRepos ?? NONE).join('\0')
  useEffect(() => {
    const refreshSilently = (): void => refresh({ silent: true })
    refresh()
    const timer = setInterval(() => {
      if (!document.hidden) refreshSilently()
    }, POLL_MS)
    addEventListener('focus', refreshSilently)
    return () => {
      clearInterval(timer)
      removeEventListener('focus', refreshSilently)
    }
  }, [refresh, hiddenPaths])

  // The core leaves hidden repositories out; one that was hidden just now goes without waiting for it.
  const visible = useMemo(() => {
    const hidden = hiddenPaths.split('\0')
    return found && found.filter(({ path }) => !hidden.includes(path))
  }, [found, hiddenPaths])

  useEffect(() => {
    if (!visible) return
    const asking = visible.filter(needsAttention).length
    useStore.setState(({ repoAttention }) => ({ repoAttention: { ...repoAttention, [id]: asking } }))
  }, [visible, id])

  return { visible, error, busy, refresh, settle }
}

/** Whether the window's record of the project names the same repositories. */
function isKnown(projectId: string, answered: readonly RepoStatus[]): boolean {
  const { repos = NONE, hiddenRepos = NONE } =
    useStore.getState().projects.find(({ id }) => id === projectId)?.settings ?? {}
  const known = repos.filter((path) => !hiddenRepos.includes(path))
  return known.length === answered.length && answered.every(({ path }) => known.includes(path))
}
