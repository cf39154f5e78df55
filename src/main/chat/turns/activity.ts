import { cut } from '../../../shared/texts.ts'
import type { AgentEvent, ChatActivity, ChatMessage } from '../../../shared/types.ts'
import { addChatActivity } from '../../db/chatMessages.ts'
import { emit } from '../../events.ts'

/** For store functions, which give the message only when they have changed it. */
export function publishMessage(message: ChatMessage | undefined): void {
  if (message) emit.chatChanged(message)
}

/** Tells on the reply what its agent is doing, as long as it is being written. Never fails. */
export function addProgress(messageId: string, text: string, kind: ChatActivity['kind'] = 'progress'): void {
  try {
    publishMessage(addChatActivity(messageId, { kind, text, ts: Date.now() }))
  } catch (error) {
    console.error('Could not save the progress of a reply', error)
  }
}

/** Something went wrong that does not change the outcome. Never fails. */
export function warn(messageId: string, text: string): void {
  try {
    publishMessage(addChatActivity(messageId, { kind: 'error', text: cut(text, 4000), ts: Date.now() }, true))
  } catch (error) {
    console.error('Could not save chat warning', error)
  }
}

/** The names of the tools that only hand in the answer. */
const ANSWER_TOOLS: readonly string[] = ['StructuredOutput', 'finish']

/** Tools that change no file of the project, whoever has them. */
const READING_TOOLS: ReadonlySet<string> = new Set(
  ['Read', 'Grep', 'Glob', 'LS', 'TodoWrite', 'WebSearch', 'WebFetch', 'web_search', 'ToolSearch', ...ANSWER_TOOLS].map(
    (name) => name.toLowerCase(),
  ),
)

export function mayWrite(tool: string): boolean {
  const name = tool.replace(/^subagent\./, '')
  return !READING_TOOLS.has(name.toLowerCase()) && !/^kivo_(?:agent|project)\./.test(name)
}

/** What the user is told of an agent's event, if anything. */
export function activityForEvent(event: AgentEvent): Pick<ChatActivity, 'kind' | 'text'> | undefined {
  switch (event.type) {
    case 'tool':
      return ANSWER_TOOLS.includes(event.name) ? undefined : { kind: 'tool', text: 'Using a tool…' }
    case 'tool_result':
      return event.isError
        ? { kind: 'error', text: 'Tool reported an error' }
        : { kind: 'progress', text: 'Tool finished' }
    case 'session':
      return { kind: 'progress', text: 'Reading project context…' }
    case 'thinking':
    case 'text':
      return { kind: 'progress', text: 'Preparing reply…' }
    default:
      return undefined
  }
}
