import type { AssistantTools, AssistantToolsOptions } from '../turns/assistantTools.ts'
import { createAssistantToolActions } from './actions.ts'
import { AssistantToolsBridge } from './bridge.ts'

/** The way of one turn's agents to the board. */
export function createAssistantTools(options: AssistantToolsOptions): AssistantTools {
  return new AssistantToolsBridge(createAssistantToolActions(options))
}
