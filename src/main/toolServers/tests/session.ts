/*
 * Keeps the state of one client: the unfinished calls by request id, and a queue made of chained
 * promises. Tool calls join the queue and wait for their turn; other messages go straight to
 * handleMessage. Cancelling aborts a call's controller, whether it runs or still waits. Closing
 * refuses new calls, aborts those that are left and waits for the end of the queue.
 */
import { asRecord, isRecord } from '../../../shared/json.ts'
import { TEST_TOOLS_SERVER } from '../../mcp/builtIn.ts'
import { failure, handleMessage, respond, type Response } from '../rpc.ts'
import type { TestToolsContext } from './context.ts'
import { callTool, listTools } from './tools.ts'

const INSTRUCTIONS =
  'Use run_tests for project tests, typechecks, linters, and builds. Commands must pass the irreversible-command and path rules; rejected commands require the normal shell approval flow. Returns one line on success and only failing test details plus a full log path on failure. The timeout is shared by all commands in a call.'

interface TestToolsSession {
  readonly handle: (message: unknown) => Promise<Response | undefined>
  /** Cancels every call and waits for them. */
  readonly close: () => Promise<void>
}

/** One client's calls: they run one after another, while everything else is answered at once. */
export function testToolsSession(context: TestToolsContext | undefined): TestToolsSession {
  const calls = new Map<unknown, AbortController>()
  let queue: Promise<unknown> = Promise.resolve()
  let closed = false

  const dispatch = (message: unknown, signal?: AbortSignal): Promise<Response | undefined> =>
    handleMessage(message, {
      name: TEST_TOOLS_SERVER,
      instructions: INSTRUCTIONS,
      listTools,
      callTool: (name, args) => {
        // Checked when the turn comes, so a call that was cancelled while waiting starts nothing.
        signal?.throwIfAborted()
        return callTool(name, args, context, signal)
      },
    })

  const callInTurn = async (id: unknown, message: unknown): Promise<Response | undefined> => {
    if (closed) return respond(id, failure(-32800, 'Server is shutting down'))
    if (calls.has(id)) return respond(id, failure(-32600, 'Duplicate request id'))
    const call = new AbortController()
    calls.set(id, call)
    const answer = queue.then(() => dispatch(message, call.signal))
    // The queue forgets failures; otherwise one rejected call would keep all later ones from
    // running.
    queue = answer.catch(() => undefined)
    try {
      return await answer
    } catch (error) {
      const { message: reason } = error as Error
      return respond(id, call.signal.aborted ? failure(-32800, 'Request cancelled') : failure(-32603, reason))
    } finally {
      // From here on the client may use the id again.
      calls.delete(id)
    }
  }

  return {
    handle: async (message) => {
      const { id, method, params } = asRecord(message)
      const isRequest = isRecord(message) && 'id' in message
      if (!isRequest && method === 'notifications/cancelled') {
        // An id that is unknown or already done is ignored. The cancelled call itself sends the
        // answer.
        calls.get(asRecord(params)['requestId'])?.abort()
        return undefined
      }
      return isRequest && method === 'tools/call' ? callInTurn(id, message) : dispatch(message)
    },
    close: async () => {
      closed = true
      for (const call of calls.values()) call.abort()
      await queue
    },
  }
}
