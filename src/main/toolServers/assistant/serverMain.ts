/**
 * The assistant tools server: a program that the chat's agent starts beside itself to act on the board. It decides nothing:
 * it hands each call on to the core, which knows whether the agent may still act, and ends with its input.
 */
import { lstatSync, readFileSync } from 'node:fs'
import { ASSISTANT_TOOLS_CONTEXT_ENV } from '../../../shared/assistantTools.ts'
import { ASSISTANT_TOOLS_SERVER } from '../../mcp/builtIn.ts'
import type { ToolServer } from '../rpc.ts'
import { listTools } from './catalogue.ts'
import { callBridge, refusal } from './client.ts'
import { type AssistantToolsContext, contextSchema } from './context.ts'
import { answerLine } from './messages.ts'

const INSTRUCTIONS =
  'Actions are scoped to this project and turn. Request typed approval for irreversible actions. kIVO executes approved actions. Never automatically retry mutations after an uncertain result.'

const MAX_CONTEXT = 262_144

function report(problem: string): void {
  process.stderr.write(`${ASSISTANT_TOOLS_SERVER}: ${problem}\n`)
}

/** Without a context the server still runs and says so to whoever calls a tool. */
function loadContext(): AssistantToolsContext | undefined {
  try {
    const file = process.env[ASSISTANT_TOOLS_CONTEXT_ENV] ?? ''
    const found = lstatSync(file)
    if (found.isFile() && (found.mode & 0o7777) === 0o600 && found.size <= MAX_CONTEXT) {
      return contextSchema.parse(JSON.parse(readFileSync(file, 'utf8')))
    }
  } catch {
    // What is wrong with the file is nobody's business out here.
  }
  report('private context unavailable')
  return undefined
}

/** A line ends at "\n", "\r" or both. Between the two of a pair lies an empty line, which asks for nothing. */
async function* inputLines(): AsyncGenerator<string> {
  let line = ''
  for await (const piece of process.stdin.setEncoding('utf8') as AsyncIterable<string>) {
    const [rest = '', ...next] = piece.split(/[\r\n]/)
    line += rest
    for (const start of next) {
      yield line
      line = start
    }
  }
  yield line
}

async function callTool(context: AssistantToolsContext | undefined, name: string, args: unknown): Promise<object> {
  const answer = context
    ? await callBridge(context, name, args ?? {})
    : refusal('unauthorized', 'Agent tools context is unavailable')
  return {
    content: [{ type: 'text', text: JSON.stringify(answer.ok ? answer.result : answer.error) }],
    isError: !answer.ok,
  }
}

/** One line after the other: an agent that asks twice gets the second answer once the first call is over. */
async function serve(): Promise<void> {
  const context = loadContext()
  const server: ToolServer = {
    name: ASSISTANT_TOOLS_SERVER,
    instructions: INSTRUCTIONS,
    listTools: () => listTools(context?.tools ?? []),
    callTool: (name, args) => callTool(context, name, args),
  }
  for await (const line of inputLines()) {
    const answer = await answerLine(line, server).catch(reportFailure)
    if (answer !== undefined) process.stdout.write(`${answer}\n`)
  }
}

function reportFailure(): undefined {
  report('request failed; do not automatically retry mutations')
}

// The agent has gone without closing our input.
process.stdout.on('error', () => process.exit())

serve().catch(reportFailure)
