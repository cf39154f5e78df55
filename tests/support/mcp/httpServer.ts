import { createServer, type IncomingHttpHeaders, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { asRecord, textOf, type JsonRecord } from '../../../src/shared/json.ts'

export interface McpRequest {
  readonly id?: unknown
  /** Of the message, or the HTTP method of a request without one. */
  readonly method: string
  readonly params: JsonRecord
  readonly headers: IncomingHttpHeaders
}

export interface PlayedMcpServer {
  readonly url: string
  readonly requests: readonly McpRequest[]
  readonly close: () => void
}

/** Answers in place of the server and tells so. */
export type Interception = (request: McpRequest, response: ServerResponse) => boolean

/** An MCP server behind an address: it gives a session, speaks an older protocol and answers in streams that never end. */
export async function playMcpServer(intercept: Interception = () => false): Promise<PlayedMcpServer> {
  const requests: McpRequest[] = []
  const server = createServer((incoming, response) => {
    const answer = (body: string): void => {
      const { id, method, params } = asRecord(JSON.parse(body || '{}'))
      const request: McpRequest = {
        id,
        method: textOf(method) ?? incoming.method!,
        params: asRecord(params),
        headers: incoming.headers,
      }
      requests.push(request)
      if (intercept(request, response)) return
      const result = resultOf(request)
      if (!result) return void response.writeHead(202).end()
      response.writeHead(200, { 'content-type': 'text/event-stream', 'mcp-session-id': 's-1' })
      for (const event of [{ method: 'notifications/progress' }, { id, method: 'ping' }, { id, ...result }]) {
        response.write(`event: message\ndata: ${JSON.stringify({ jsonrpc: '2.0', ...event })}\n\n`)
      }
    }
    text(incoming).then(answer, () => undefined)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const close = (): void => {
    server.closeAllConnections()
    server.close()
  }
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/mcp`, requests, close }
}

function resultOf({ method, params }: McpRequest): JsonRecord | undefined {
  switch (method) {
    case 'initialize':
      return { result: { protocolVersion: '2025-03-26', capabilities: {} } }
    case 'tools/list':
      if (params['cursor'] === 'more') return { result: { tools: [{ name: 'second' }] } }
      return { result: { tools: [{ name: 'first' }], nextCursor: 'more' } }
    case 'tools/call':
      return { result: { content: [{ type: 'text', text: JSON.stringify(params['arguments']) }] } }
    default:
      return undefined
  }
}
