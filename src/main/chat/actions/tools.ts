import type { AgentTools, AgentToolsOptions } from '../turns/assistantTools.ts'
import { createAgentToolActions } from './actions.ts'
import { AgentToolsBridge } from './bridge.ts'

/** The way of one turn's agents to the board. */
export function createAgentTools(options: AgentToolsOptions): AgentTools {
  return new AgentToolsBridge(createAgentToolActions(options))
}
