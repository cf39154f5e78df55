import { asRecord, extractJson, isRecord } from '../../../shared/json.ts'
import type { ChatMode } from '../../../shared/types.ts'
import type { AgentResult } from '../../agents/contract.ts'
import type { TaskRequest } from '../../db/chatTurns.ts'

/** What an agent of the chat answers. */
export interface ChatResponse {
  /** Markdown. */
  readonly reply: string
  /** What the user wants on the board. */
  readonly tasks: readonly TaskRequest[]
}

const MAX_REPLY = 100_000
const MAX_TASKS = 20
const MAX_TITLE = 200
const MAX_DESCRIPTION = 20_000

const TEXT = { type: 'string' }

/** The limits are not in here: some agent tools refuse schemas that name any. */
export const CHAT_RESPONSE_SCHEMA = {
  type: 'object',
  additionalProperties: false,
  required: ['reply', 'tasks'],
  properties: {
    reply: TEXT,
    tasks: {
      type: 'array',
      items: {
        type: 'object',
        additionalProperties: false,
        required: ['title', 'description'],
        properties: { title: TEXT, description: TEXT },
      },
    },
  },
} as const

/**
 * What an agent has answered. In Agent mode its work is done by then, and nobody should ask for it again because the report
 * came in prose. Elsewhere prose could claim tasks that nobody has made.
 */
export function readReply({ structured, finalText }: AgentResult, mode: ChatMode): ChatResponse {
  const value = structured ?? extractJson(finalText)
  if (mode !== 'agent') return validateChatResponse(value, mode)
  const report = asRecord(value)
  if (typeof report['reply'] === 'string') return validateChatResponse({ tasks: [], ...report }, mode)
  if (finalText.trim() === '') throw new Error(NO_REPORT)
  return validateChatResponse({ reply: finalText.slice(0, MAX_REPLY), tasks: [] }, mode)
}

const NO_REPORT = 'The agent ended without a report. Look at what it has done before you ask again.'

/** Takes an answer only when all of it can be used. */
function validateChatResponse(value: unknown, mode: ChatMode): ChatResponse {
  if (!hasExactly(value, ['reply', 'tasks'])) throw invalid('chat response')
  const { reply, tasks } = value
  if (typeof reply !== 'string' || reply.trim() === '' || reply.length > MAX_REPLY) throw invalid('chat response')
  if (!Array.isArray(tasks) || tasks.length > MAX_TASKS) throw invalid('chat response')
  if (mode === 'agent' && tasks.length > 0) {
    throw new Error(
      'Agent responses must have tasks:[]; create tasks only through kivo_agent. No response tasks were created.',
    )
  }
  return { reply: reply.trim(), tasks: tasks.map(taskRequest) }
}

function taskRequest(value: unknown): TaskRequest {
  if (!hasExactly(value, ['title', 'description'])) throw invalid('task request')
  const { title, description } = value
  if (typeof title !== 'string' || title.trim() === '' || title.trim().length > MAX_TITLE) throw invalid('task request')
  if (typeof description !== 'string' || description.length > MAX_DESCRIPTION) throw invalid('task request')
  return { title: title.trim(), description: description.trim() }
}

function hasExactly<Key extends string>(value: unknown, keys: readonly Key[]): value is Readonly<Record<Key, unknown>> {
  return isRecord(value) && Object.keys(value).length === keys.length && keys.every((key) => Object.hasOwn(value, key))
}

function invalid(what: string): Error {
  return new Error(`The agent returned an invalid ${what}. No tasks were created. Please try again.`)
}
