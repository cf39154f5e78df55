import { isRecord, parseJson } from '../../shared/json.ts'
import type { AgentListener } from '../agents/contract.ts'
import { clip, MAX_INPUT, summarizeToolInput } from '../agents/toolText.ts'
import type { Answer } from './answer.ts'
import type { OpenRouterMcpHub } from './mcpHub.ts'
import { type ChatMessage, imagePart, textPart, toolMessage, userMessage } from './messages.ts'
import type { ToolCall } from './toolCalls.ts'
import type { ToolOutcome } from './toolOutcome.ts'
import type { BuiltinToolSuite } from './tools/suite.ts'

/** All that a run can call. */
export interface RunTools {
  readonly suite: BuiltinToolSuite
  readonly hub: OpenRouterMcpHub
  /** The model can look at pictures that tools return. */
  readonly allowImages: boolean
}

interface BatchEnd {
  /** The results as the model gets them; each call has one. None when the run was stopped before the first call. */
  readonly messages: readonly ChatMessage[]
  readonly cancelled: boolean
}

const MAX_IMAGES = 10

const CUT_CALL =
  'Your answer was cut at its token limit in the midst of this call, so nothing was done. Do less in one call: write a long file in parts, its beginning first, and add the rest piece by piece.'

/** Runs the calls of one answer, one after the other, for a later one can build on what an earlier one has done. */
export async function runToolCalls(
  { toolCalls: calls, finishReason }: Pick<Answer, 'toolCalls' | 'finishReason'>,
  tools: RunTools,
  emit: AgentListener,
  signal: AbortSignal,
): Promise<BatchEnd> {
  const messages: ChatMessage[] = []
  const images: string[] = []
  for (const call of calls) {
    if (signal.aborted) break
    const isCut = finishReason === 'length' && call === calls.at(-1)
    const outcome = await runToolCall(call, isCut, tools, emit, signal)
    messages.push(toolMessage(call.id, outcome.output))
    if (tools.allowImages) images.push(...(outcome.images ?? []))
  }
  const open = calls.slice(messages.length)
  const cancelled = open.length > 0
  if (messages.length === 0) return { messages, cancelled }
  messages.push(...open.map(({ id }) => toolMessage(id, 'Tool execution was cancelled before completion.')))
  if (images.length > 0) {
    const newest = images.slice(-MAX_IMAGES).map(imagePart)
    messages.push(userMessage([textPart('Attached image(s) returned by the previous tool call:'), ...newest]))
  }
  return { messages, cancelled }
}

async function runToolCall(
  { function: { name, arguments: text } }: ToolCall,
  /** The answer has ended with it because of its length. */
  isCut: boolean,
  { suite, hub }: RunTools,
  emit: AgentListener,
  signal: AbortSignal,
): Promise<ToolOutcome> {
  const shownName = hub.getBinding(name)?.displayName ?? name
  const args = text.trim() === '' && !isCut ? {} : parseJson(text)
  const input = args === undefined ? clip(text, MAX_INPUT) : summarizeToolInput(shownName, args)
  emit({ type: 'tool', name: shownName, input })

  const call = (): Promise<ToolOutcome> | ToolOutcome => {
    if (args === undefined) return { output: isCut ? CUT_CALL : 'Invalid JSON tool arguments.', isError: true }
    if (suite.has(name)) return suite.execute(name, args, signal)
    if (hub.getBinding(name)) return hub.call(name, isRecord(args) ? args : {}, signal)
    return { output: `Unknown tool: ${name}`, isError: true }
  }
  const outcome = await call()
  emit({ type: 'tool_result', output: clip(outcome.output), isError: outcome.isError })
  return outcome
}
