import { createHash } from 'node:crypto'
import { isRecord, type JsonRecord, present } from '../../shared/json.ts'
import { OpenRouterRefusal } from './refusal.ts'

/** What a tool may be called in a request. */
export const FLAT_NAME = /^[\w-]{1,64}$/

const MAX_TOOLS = 1024
const MAX_LABEL = 40

/** A function that we run ourselves when the model asks for it. */
export interface FunctionTool {
  readonly type: 'function'
  readonly function: {
    readonly name: string
    readonly description?: string
    readonly parameters?: JsonRecord
    readonly strict?: boolean
  }
}

export function refuse(message: string): never {
  throw new OpenRouterRefusal('kivo_unsupported_request', message)
}

/** The tools of a request with nothing but what we know, for the provider offers some that cost extra. */
export function normalizeTools(tools: unknown): {
  readonly tools: readonly FunctionTool[]
  readonly names: ReadonlySet<string>
} {
  if (!Array.isArray(tools)) refuse('Invalid tools.')
  const names = new Set<string>()
  const normalized = tools.map((tool: unknown): FunctionTool => {
    const definition = isRecord(tool) && tool['type'] === 'function' ? tool['function'] : undefined
    if (!isRecord(definition)) {
      refuse(
        `Unsupported tool type '${typeLabel(tool)}'. Only client-executed function tools are supported; billed server tools are disabled.`,
      )
    }
    const { name, description, parameters, strict } = definition
    if (typeof name !== 'string' || !FLAT_NAME.test(name)) refuse('Invalid function tool name.')
    if (description !== undefined && typeof description !== 'string') refuse('Invalid function tool description.')
    if (parameters !== undefined && !isRecord(parameters)) refuse('Invalid function tool parameters.')
    if (strict !== undefined && typeof strict !== 'boolean') refuse('Invalid function tool strict flag.')
    if (names.has(name)) refuse('Duplicate tool names.')
    names.add(name)
    return {
      type: 'function',
      function: {
        name,
        ...present({ description, parameters, strict }),
      },
    }
  })
  if (normalized.length > MAX_TOOLS) {
    refuse('At most 1024 tools are supported per request. Disable some MCP servers.')
  }
  return { tools: normalized, names }
}

/** Shows nothing of the tool but its type. */
function typeLabel(tool: unknown): string {
  const type = isRecord(tool) ? tool['type'] : undefined
  if (typeof type !== 'string') return 'invalid'
  return type.slice(0, MAX_LABEL).replace(/[^\w.-]/g, '?') || '?'
}

/** The name of a server's tool in a form that every provider accepts, and that no other tool has. */
export function flatToolName(namespace: string, name: string): string {
  const joined = `${namespace}__${name}`
  if (FLAT_NAME.test(joined)) return joined
  const digest = createHash('sha256').update(`${namespace}\0${name}`).digest('hex')
  return `${joined.replace(/[^\w-]/g, '_').slice(0, 55)}_${digest.slice(0, 8)}`
}
