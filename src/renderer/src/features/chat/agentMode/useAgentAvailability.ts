import { useEffect, useState } from 'react'
import type { Project } from '../../../../../shared/types.ts'

type AgentModeAvailability = Awaited<ReturnType<typeof kivo.chat.agentAvailability>>

/**
 * Whether any agent of the project's chat may run in Agent mode. Null while nobody asks or knows. The last answer
 * stays until the next one has come.
 */
export function useAgentAvailability(project: Project, active: boolean): AgentModeAvailability | null {
  const [availability, setAvailability] = useState<AgentModeAvailability | null>(null)
  const { chatAgent = null, agents } = project.settings
  const settings = JSON.stringify([chatAgent, agents])
  useEffect(() => {
    if (!active) return
    let newest = 0
    const ask = (): void => {
      const request = ++newest
      const take = (answer: AgentModeAvailability | null): void => {
        if (request === newest) setAvailability(answer)
      }
      kivo.chat.agentAvailability(project.id).then(take, () => take(null))
    }
    ask()
    const stops = [kivo.openrouter.onChanged(ask), kivo.workers.onChanged(ask)]
    return () => {
      newest++
      for (const stop of stops) stop()
    }
  }, [project.id, settings, active])
  return active ? availability : null
}
