/*
 * Starts deployments for one project and holds their output and status by repository path. Printed
 * data goes into a ref as it arrives and reaches React state at most once a frame, while the start
 * and the end of a deployment are shown at once.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import { errorText } from '../../../../shared/texts.ts'
import type { RepoActionResult, RepoStatus } from '../../../../shared/types.ts'
import { NOTHING_PRINTED, print, printedText, type PrintedText } from './printedText.ts'

export interface DeployState {
  readonly output: PrintedText
  readonly status: 'running' | 'ok' | 'failed'
}

type Deployments = ReadonlyMap<string, DeployState>

const NONE: Deployments = new Map()

/** The deployments that were started here, by repository. */
export function useDeployments(
  projectId: string,
): readonly [Deployments, deploy: (repo: RepoStatus, onEnd: (ok: boolean) => void) => void] {
  const [shown, setShown] = useState(NONE)
  // Runs ahead of shown between two frames. Changes build on this map, so pieces printed within
  // one frame add up.
  const latest = useRef(NONE)

  const change = useCallback((path: string, state: DeployState) => {
    // A new map each time, because React skips an update to the same object.
    latest.current = new Map(latest.current).set(path, state)
  }, [])

  useEffect(() => {
    // A command may print thousands of times a second.
    let frame = 0
    const unsubscribe = kivo.on.deployOutput((event) => {
      const state = latest.current.get(event.repoPath)
      // Data that arrives after the end is dropped, or it would be added to the final message.
      if (event.projectId !== projectId || state?.status !== 'running') return
      change(event.repoPath, { ...state, output: print(state.output, event.data) })
      frame ||= requestAnimationFrame(() => {
        frame = 0
        setShown(latest.current)
      })
    })
    return () => {
      unsubscribe()
      cancelAnimationFrame(frame)
    }
  }, [projectId, change])

  const deploy = useCallback(
    ({ path }: RepoStatus, onEnd: (ok: boolean) => void) => {
      const show = (state: DeployState): void => {
        change(path, state)
        setShown(latest.current)
      }
      const end = ({ ok, message }: RepoActionResult): void => {
        // What was printed meanwhile was a live view; this is the core's own account.
        show({ output: printedText(message), status: ok ? 'ok' : 'failed' })
        onEnd(ok)
      }
      show({ output: NOTHING_PRINTED, status: 'running' })
      // A rejected call ends as a failed deployment too, so onEnd hears of both outcomes.
      kivo.repos.deploy(projectId, path).then(end, (error: unknown) => end({ ok: false, message: errorText(error) }))
    },
    [projectId, change],
  )
  return [shown, deploy]
}
