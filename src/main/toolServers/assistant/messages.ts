import { isRecord } from '../../../shared/json.ts'
import { failure, type Outcome, perform, respond, type Response, type ToolServer } from '../rpc.ts'

// The protocol as a server speaks it whose calls change things: what isn't quite a request does nothing.

const METHODS: readonly unknown[] = ['initialize', 'ping', 'tools/list', 'tools/call']

/** The answer to one line of input, or nothing. */
export async function answerLine(line: string, server: ToolServer): Promise<string | undefined> {
  if (line.trim() === '') return undefined
  const response = await answerMessage(line, server)
  return response && JSON.stringify(response)
}

async function answerMessage(line: string, server: ToolServer): Promise<Response | undefined> {
  let message: unknown
  try {
    message = JSON.parse(line)
  } catch {
    return respond(null, failure(-32700, 'Parse error'))
  }
  if (Array.isArray(message)) return respond(null, failure(-32600, 'Batch requests are unsupported'))
  if (!isRecord(message)) return respond(null, failure(-32600, 'Invalid Request'))
  // Without an id it is a notification, and none of them asks for anything.
  if (!('id' in message)) return undefined
  const { jsonrpc, id, method, params } = message
  const named = id === null || typeof id === 'string' || typeof id === 'number'
  if (jsonrpc !== '2.0' || typeof method !== 'string' || !named) {
    return respond(null, failure(-32600, 'Invalid Request'))
  }
  return respond(id, await outcomeOf(method, isRecord(params) ? params : {}, server))
}

async function outcomeOf(
  method: string,
  params: Readonly<Record<string, unknown>>,
  server: ToolServer,
): Promise<Outcome> {
  if (!METHODS.includes(method)) return failure(-32601, 'Method not found')
  if (method === 'tools/call' && typeof params['name'] !== 'string') return failure(-32602, 'Tool name is required')
  return perform(method, params, server)
}
