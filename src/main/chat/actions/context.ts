import { fileURLToPath } from 'node:url'
import { isProgram } from '../../agentGuard/script.ts'
import { makePrivateFile, type PrivateFile } from '../../base/privateTemp.ts'
import { type AssistantToolsContext, contextSchema } from '../../toolServers/assistant/context.ts'

/** Hands a lease to the tool server. The token stands nowhere else: not in its environment, not on its command line. */
export function prepareAssistantToolsContext(context: AssistantToolsContext): PrivateFile {
  return makePrivateFile('agent-tools', 'context.json', JSON.stringify(contextSchema.parse(context)))
}

/** The server's program. The build puts it beside the core; there is none when the core runs from its sources. */
export function assistantToolsScript(): string | null {
  const path = fileURLToPath(new URL('toolServers/assistant.js', import.meta.url))
  return isProgram(path) ? path : null
}
