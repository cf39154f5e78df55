import { asRecord, isRecord } from '../../shared/json.ts'

// JSON-RPC 2.0, as far as a server of tools needs it. Nothing is remembered from one message to the next.

const PROTOCOL_VERSION = '2025-06-18'
const SERVER_VERSION = '1.0.0'

/** What makes one server of tools differ from another. */
export interface ToolServer {
  readonly name: string
  /** What an agent is told about the tools as a whole. */
  readonly instructions: string
  readonly listTools: () => readonly object[]
  /** Failures that the agent can act on are answers, too. */
  readonly callTool: (name: string, args: unknown) => Promise<object>
}

export type Outcome =
  { readonly result: object } | { readonly error: { readonly code: number; readonly message: string } }
export type Response = Outcome & { readonly jsonrpc: '2.0'; readonly id: unknown }

type MessageHandler = (message: unknown) => Promise<Response | undefined>

/** The answer to one line of input, or nothing. */
export async function handleLine(line: string, handle: MessageHandler): Promise<string | undefined> {
  if (line.trim() === '') return undefined
  let message: unknown
  try {
    message = JSON.parse(line)
  } catch {
    return JSON.stringify(respond(null, failure(-32700, 'Parse error')))
  }
  if (!Array.isArray(message)) return JSON.stringify(await handle(message))
  const answers = await Promise.all(message.map(handle))
  const responses = answers.filter((answer) => answer !== undefined)
  return responses.length > 0 ? JSON.stringify(responses) : undefined
}

export async function handleMessage(message: unknown, server: ToolServer): Promise<Response | undefined> {
  if (!isRecord(message)) return respond(null, failure(-32600, 'Invalid Request'))
  // Without an id it is a notification, and none of them asks for anything.
  if (!('id' in message)) return undefined
  const { id, method, params } = message
  if (typeof method !== 'string') return respond(id, failure(-32600, 'Invalid Request'))
  return respond(id, await perform(method, asRecord(params), server))
}

export async function perform(
  method: string,
  params: Readonly<Record<string, unknown>>,
  server: ToolServer,
): Promise<Outcome> {
  switch (method) {
    case 'initialize': {
      const { protocolVersion } = params
      return {
        result: {
          protocolVersion: typeof protocolVersion === 'string' ? protocolVersion : PROTOCOL_VERSION,
          capabilities: { tools: {} },
          serverInfo: { name: server.name, version: SERVER_VERSION },
          instructions: server.instructions,
        },
      }
    }
    case 'ping':
      return { result: {} }
    case 'tools/list':
      return { result: { tools: server.listTools() } }
    case 'tools/call': {
      const { name } = params
      if (typeof name !== 'string') return failure(-32602, 'Invalid params: "name" is required')
      return { result: await server.callTool(name, params['arguments']) }
    }
    default:
      return failure(-32601, `Method not found: ${method}`)
  }
}

export function respond(id: unknown, outcome: Outcome): Response {
  return { jsonrpc: '2.0', id, ...outcome }
}

export function failure(code: number, message: string): Outcome {
  return { error: { code, message } }
}
