import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { asRecord, isRecord, listOf } from '../../src/shared/json.ts'

/** What the model says: a text, or a call of one of the agent's tools. */
type Words = string | { readonly tool: string; readonly input: object }

/** Or the user's five-hour limit is reached, for as many seconds, or the conversation is refused as it stands. */
export type ModelTurn = Words | { readonly usedUpFor: number } | { readonly objection: string }

export interface ModelRequest {
  /** How often the model has spoken in this conversation. */
  readonly turn: number
  /** The instructions and everything that was said. */
  readonly said: string
  /** The schema of the answer, where the agent must give one. */
  readonly schema: object | undefined
}

/** Claude Code asks for a structured answer as the input of this tool. */
const ANSWERING_TOOL = 'StructuredOutput'

/** Plays the model behind Claude Code: the public Messages interface, streamed. Gives its address. */
export async function playClaudeModel(answer: (request: ModelRequest) => ModelTurn): Promise<string> {
  let count = 0
  const server = createServer((request, response) => {
    respond(request, response).catch(() => response.destroy())
  })
  const respond = async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    const body = asRecord(JSON.parse((await text(request)) || '{}'))
    if (request.method !== 'POST' || !request.url?.startsWith('/v1/messages?'))
      return void response.writeHead(404).end()
    const messages = listOf(body['messages']).map(asRecord)
    const tools = listOf(body['tools']).map(asRecord)
    const schema = tools.find(({ name }) => name === ANSWERING_TOOL)?.['input_schema']
    const said = [body['system'], messages].map(textIn).join('\n')
    const turn = messages.filter(({ role }) => role === 'assistant').length
    // Before a command runs, the tool asks the model whether it may.
    const isSafetyCheck = tools.length === 0 && said.includes('<block>yes</block>')
    const told = isSafetyCheck
      ? '<block>no</block>'
      : answer({ turn, said, schema: isRecord(schema) ? schema : undefined })
    if (typeof told === 'object' && 'usedUpFor' in told) return refuse(response, told.usedUpFor)
    if (typeof told === 'object' && 'objection' in told) return object(response, told.objection)
    count += 1
    const message = {
      id: `msg_${count}`,
      type: 'message',
      role: 'assistant',
      model: body['model'],
      content: [blockOf(told, `toolu_${count}`)],
      stop_reason: typeof told === 'string' ? 'end_turn' : 'tool_use',
      stop_sequence: null,
      usage: { input_tokens: 100, output_tokens: 20 },
    }
    if (body['stream']) stream(response, message)
    else response.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify(message))
  }
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  server.unref()
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

/** The answer to a schema: given once, and then the conversation ends. */
export function structuredTurn({ turn }: ModelRequest, input: object): ModelTurn {
  return turn === 0 ? { tool: ANSWERING_TOOL, input } : 'Done.'
}

function textIn(value: unknown): string {
  if (typeof value === 'string') return value
  if (Array.isArray(value)) return value.map(textIn).join('\n')
  const { text: own, content } = asRecord(value)
  return textIn(own ?? content ?? '')
}

function refuse(response: ServerResponse, seconds: number): void {
  const limit = 'anthropic-ratelimit-unified'
  response.writeHead(429, {
    'content-type': 'application/json',
    'x-should-retry': 'false',
    [`${limit}-status`]: 'rejected',
    [`${limit}-representative-claim`]: 'five_hour',
    [`${limit}-reset`]: Math.floor(Date.now() / 1000) + seconds,
  })
  response.end(JSON.stringify({ type: 'error', error: { type: 'rate_limit_error', message: 'Rate limited' } }))
}

function object(response: ServerResponse, message: string): void {
  response.writeHead(400, { 'content-type': 'application/json' })
  response.end(JSON.stringify({ type: 'error', error: { type: 'invalid_request_error', message } }))
}

type Block =
  | { readonly type: 'text'; readonly text: string }
  | { readonly type: 'tool_use'; readonly id: string; readonly name: string; readonly input: object }

function blockOf(told: Words, id: string): Block {
  if (typeof told === 'string') return { type: 'text', text: told }
  return { type: 'tool_use', id, name: told.tool, input: told.input }
}

/** An empty message first, then what belongs into it. */
function stream(
  response: ServerResponse,
  message: { readonly content: readonly Block[]; readonly stop_reason: string; readonly usage: object },
): void {
  const send = (type: string, fields: object = {}): void =>
    void response.write(`event: ${type}\ndata: ${JSON.stringify({ type, ...fields })}\n\n`)
  response.writeHead(200, { 'content-type': 'text/event-stream' })
  send('message_start', { message: { ...message, content: [], stop_reason: null } })
  for (const [index, block] of message.content.entries()) {
    const isText = block.type === 'text'
    send('content_block_start', { index, content_block: isText ? { ...block, text: '' } : { ...block, input: {} } })
    const delta = isText
      ? { type: 'text_delta', text: block.text }
      : { type: 'input_json_delta', partial_json: JSON.stringify(block.input) }
    send('content_block_delta', { index, delta })
    send('content_block_stop', { index })
  }
  send('message_delta', { delta: { stop_reason: message.stop_reason, stop_sequence: null }, usage: message.usage })
  send('message_stop')
  response.end()
}
