import { type JsonRecord, stringOf } from '../../../shared/json.ts'
import type { Env } from '../../base/env.ts'

/** No run begins before the last of its tool servers has answered, or half a minute is over. */
const LONG_WAIT_MS = 20_000

/** The servers for which a run has waited so long in vain, until they answer again. */
const silent = new Set<string>()

/** Learns from the servers of a run how far they have come when it begins to work. */
export function noteServers(servers: readonly JsonRecord[], waitedMs: number): void {
  for (const server of servers) {
    const name = stringOf(server['name'])
    if (server['status'] === 'connected') silent.delete(name)
    else if (waitedMs > LONG_WAIT_MS && server['status'] !== 'needs-auth') silent.add(name)
  }
}

/** Who is late, such as a server that has to be downloaded, still joins the run while the agent works. */
export function serverWait(): Env {
  return silent.size > 0 ? { CLAUDE_CODE_MCP_STARTUP_WAIT_MS: '5000' } : {}
}
