import { ASSISTANT_TOOLS_CONTEXT_ENV } from '../../shared/assistantTools.ts'
import { BROWSER_TOOLS_EXECUTABLE_ENV, BROWSER_TOOLS_OUTPUT_DIR_ENV } from '../../shared/browserTools.ts'
import { PROJECT_TOOLS_CONTEXT_ENV, PROJECT_TOOLS_SERVER } from '../../shared/projectTools.ts'
import { TEST_TOOLS_CONTEXT_ENV } from '../../shared/testTools.ts'
import type { ResolvedMcpServer } from './inject.ts'

export const ASSISTANT_TOOLS_SERVER = 'kivo_agent'
export const BROWSER_TOOLS_SERVER = 'kivo_browser'
export const TEST_TOOLS_SERVER = 'kivo_tests'

/** In lower case. A server of the user's with such a name never counts as ours. */
export const RESERVED_MCP_NAMES: readonly string[] = [
  PROJECT_TOOLS_SERVER,
  ASSISTANT_TOOLS_SERVER,
  BROWSER_TOOLS_SERVER,
  TEST_TOOLS_SERVER,
]

/** A test run of a large project takes longer than agents wait for a tool by default. */
export const TEST_TOOLS_CALL_TIMEOUT_MS = 1_920_000

/** A tool server of our own: a script and the private file that tells it what it may do. */
export interface ToolServer {
  readonly file: string
  readonly script: string
  readonly execPath?: string
}

export interface BrowserToolServer {
  /** Takes screenshots and other results. */
  readonly outputDir: string
  /** Takes the browser's profile and whatever else a killed browser leaves behind. */
  readonly temporaryDir: string
  readonly script: string
  readonly execPath?: string
  /** Omitted for models that can't look at pictures. */
  readonly imageResponses: 'allow' | 'omit'
}

export function builtinProjectTools(server: ToolServer): ResolvedMcpServer {
  return scriptServer(PROJECT_TOOLS_SERVER, server, [], { [PROJECT_TOOLS_CONTEXT_ENV]: server.file })
}

export function builtinAssistantTools(server: ToolServer): ResolvedMcpServer {
  return scriptServer(ASSISTANT_TOOLS_SERVER, server, [], { [ASSISTANT_TOOLS_CONTEXT_ENV]: server.file })
}

export function builtinTestTools(server: ToolServer): ResolvedMcpServer {
  return scriptServer(TEST_TOOLS_SERVER, server, [], { [TEST_TOOLS_CONTEXT_ENV]: server.file })
}

export function builtinBrowserTools(server: BrowserToolServer): ResolvedMcpServer {
  const browser = process.env[BROWSER_TOOLS_EXECUTABLE_ENV]
  // Where the automation package keeps its browsers.
  const browsersFolder = process.env['PLAYWRIGHT_BROWSERS_PATH']
  const args = server.imageResponses === 'omit' ? [IMAGE_RESPONSES, 'omit'] : []
  return scriptServer(BROWSER_TOOLS_SERVER, server, args, {
    [BROWSER_TOOLS_OUTPUT_DIR_ENV]: server.outputDir,
    TMPDIR: server.temporaryDir,
    ...(browser ? { [BROWSER_TOOLS_EXECUTABLE_ENV]: browser } : {}),
    ...(browsersFolder === undefined ? {} : { PLAYWRIGHT_BROWSERS_PATH: browsersFolder }),
  })
}

const IMAGE_RESPONSES = '--image-responses'

/** The servers of a run whose model can't look at pictures: its browser tools answer without them. */
export function withBrowserImagePolicy(
  servers: readonly ResolvedMcpServer[] | undefined,
  allowImages: boolean,
): readonly ResolvedMcpServer[] | undefined {
  if (allowImages) return servers
  return servers?.map((server) =>
    server.name === BROWSER_TOOLS_SERVER ? { ...server, args: withoutImages(server.args ?? []) } : server,
  )
}

function withoutImages(args: readonly string[]): readonly string[] {
  const flag = args.indexOf(IMAGE_RESPONSES)
  if (flag !== -1) return [...args.slice(0, flag + 1), 'omit', ...args.slice(flag + 2)]
  const isSet = (arg: string): boolean => arg.startsWith(`${IMAGE_RESPONSES}=`)
  if (!args.some(isSet)) return [...args, IMAGE_RESPONSES, 'omit']
  return args.map((arg) => (isSet(arg) ? `${IMAGE_RESPONSES}=omit` : arg))
}

function scriptServer(
  name: string,
  { script, execPath = process.execPath }: { readonly script: string; readonly execPath?: string },
  args: readonly string[],
  env: Readonly<Record<string, string>>,
): ResolvedMcpServer {
  return { name, transport: 'stdio', command: execPath, args: [script, ...args], env, headers: {} }
}
