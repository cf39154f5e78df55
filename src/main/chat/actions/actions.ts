/*
 * Turns a tool call into a checked run of its handler. The input is parsed by the tool's schema
 * and the call checked against the session before the handler runs. A tool that changes nothing
 * returns its result directly; a mutating one is reserved first, and its outcome is published as
 * an action of the session's message.
 */
import { type AssistantToolName, isMutatingTool } from '../../../shared/assistantTools.ts'
import { operationContext } from '../../base/operationContext.ts'
import { addChatAction } from '../../db/chatMessages.ts'
import { type AssistantToolInput, inputSchemas } from '../../toolServers/assistant/inputs.ts'
import { publishMessage } from '../turns/activity.ts'
import { AssistantToolError, type AssistantToolsOptions } from '../turns/assistantTools.ts'
import type { AssistantToolDispatcher } from './bridge.ts'
import { laterTools } from './laterTools.ts'
import { otherTools } from './otherTools.ts'
import { taskTools } from './taskTools.ts'
import { checkCall, reserve, type Subjects, type ToolCall, type Tools } from './toolCall.ts'

const tools: Tools<AssistantToolName> = { ...taskTools, ...laterTools, ...otherTools }

/** Carries out the calls of one turn. What they have changed stands in the turn's log, for the agent that may take over. */
export function createAssistantToolActions(options: AssistantToolsOptions): AssistantToolDispatcher {
  return async (session, tool, sent) => {
    const parsed = inputSchemas[tool].safeParse(sent)
    if (!parsed.success) {
      throw new AssistantToolError('invalid_request', 'Arguments do not match the strict tool schema')
    }
    const input = parsed.data
    const check = (): void => checkCall(session, input)
    check()
    const call: ToolCall = { session, options, check, subjects: subjectsOf(input) }
    // The schema was picked by the same `tool`, so input and handler match, which the types can't
    // express.
    const perform = tools[tool] as (input: AssistantToolInput, call: ToolCall) => object | Promise<object>
    const run = async (): Promise<object> => operationContext.run({ authorize: check }, () => perform(input, call))
    if (!isMutatingTool(tool)) return run()

    // Stands before the `try`: a call refused here has done nothing and leaves no entry in the
    // log.
    reserve(session, tool)
    // `call.subjects` is read only when the entry is written, after the handler has had the same
    // `call` in hand.
    const log = (ok: boolean, summary: string): void =>
      publishMessage(addChatAction(session.messageId, { ts: Date.now(), tool, ok, summary, ...call.subjects }))
    try {
      const result = await run()
      log(true, `${tool} completed`)
      return result
    } catch (error) {
      // A handler may fail halfway, with part of its changes made, hence the advice to look before
      // retrying.
      log(false, `${tool} failed; inspect current state before retrying`)
      throw error
    }
  }
}

function subjectsOf(input: AssistantToolInput): Subjects {
  return {
    ...('taskId' in input ? { taskId: input.taskId } : {}),
    ...('scheduleId' in input ? { scheduleId: input.scheduleId } : {}),
  }
}
