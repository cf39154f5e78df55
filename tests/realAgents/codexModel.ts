import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { asRecord, isRecord, listOf } from '../../src/shared/json.ts'

/** What the model says: a text, or a call of one of the agent's tools, which can belong to a tool server; or why it fails. */
export type CodexTurn =
  | string
  | { readonly tool: string; readonly server?: string; readonly input: object }
  | { readonly code: string; readonly message: string }

export interface CodexRequest {
  /** How often the model has spoken in this conversation. */
  readonly turn: number
  /** The schema of the answer, where the agent must give one. */
  readonly schema: object | undefined
}

/** Plays the model behind Codex: the public Responses interface, streamed. Gives its address. */
export async function playCodexModel(answer: (request: CodexRequest) => CodexTurn): Promise<string> {
  let count = 0
  const respond = async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    const isTurn = request.method === 'POST' && request.url?.endsWith('/responses')
    // Codex asks for a socket first, and goes on without one after a 426.
    if (!isTurn) return void response.writeHead(request.url?.includes('/responses') ? 426 : 404).end()
    const body = asRecord(JSON.parse(await text(request)))
    const spoken = listOf(body['input']).map(asRecord).filter(isSpoken)
    const schema = asRecord(asRecord(body['text'])['format'])['schema']
    count += 1
    const told = answer({ turn: spoken.length, schema: isRecord(schema) ? schema : undefined })
    stream(response, `response_${count}`, told)
  }
  const server = createServer((request, response) => {
    respond(request, response).catch(() => response.destroy())
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  server.unref()
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`
}

function isSpoken({ type, role }: Readonly<Record<string, unknown>>): boolean {
  return type === 'function_call' || role === 'assistant'
}

function itemOf(told: Exclude<CodexTurn, { readonly code: string }>, id: string): object {
  if (typeof told === 'string') {
    return { type: 'message', id, role: 'assistant', content: [{ type: 'output_text', text: told }] }
  }
  const { tool, server, input } = told
  const call = { type: 'function_call', id, call_id: id, name: tool, arguments: JSON.stringify(input) }
  return server === undefined ? call : { ...call, namespace: `mcp__${server}` }
}

function stream(response: ServerResponse, id: string, told: CodexTurn): void {
  const send = (type: string, fields: object): void =>
    void response.write(`event: ${type}\ndata: ${JSON.stringify({ type, ...fields })}\n\n`)
  const usage = { input_tokens: 100, output_tokens: 20, total_tokens: 120 }
  response.writeHead(200, { 'content-type': 'text/event-stream' })
  send('response.created', { response: { id } })
  if (typeof told === 'object' && 'code' in told) {
    send('response.failed', { response: { id, status: 'failed', error: told } })
  } else {
    send('response.output_item.done', { output_index: 0, item: itemOf(told, `${id}_item`) })
    send('response.completed', { response: { id, status: 'completed', usage } })
  }
  response.end()
}
