import { AgentToolError, type AgentTools, type AgentToolsOptions } from '../turns/agentTools.ts'
import { AgentToolsBridge } from './bridge.ts'

/** The tools of one turn. None of them is carried out yet, and the agent is told so. */
export function createAgentTools(_options: AgentToolsOptions): AgentTools {
  return new AgentToolsBridge((session, tool) => {
    session.authorize()
    return Promise.reject(new AgentToolError('internal', `The tool ${tool} is not available yet.`))
  })
}
