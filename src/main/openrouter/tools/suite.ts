/*
 * Picks the tools of a run when it is built, then answers the model's calls by name. A call has to
 * pass three gates in turn: the tool belongs to the run, the arguments are an object, and the
 * guard, if there is one, allows it. Only then does the tool run, on the workspace that all calls
 * share. The caller runs init before the first call and close at the end; the run mark links the
 * two, as commands are found by it afterwards.
 */
import { randomUUID } from 'node:crypto'
import { isRecord, type JsonRecord } from '../../../shared/json.ts'
import { checkGuardTool } from '../../agentGuard/tools.ts'
import type { AgentRunOptions } from '../../agents/contract.ts'
import { endMarkedProcesses, leftRunning } from '../../base/markedProcesses.ts'
import { forgetMark, noteMark } from '../../base/processNotes.ts'
import type { FunctionTool } from '../chatTools.ts'
import { SandboxProxy } from '../sandboxProxy.ts'
import { isOpenRouterSandboxAvailable } from '../shell.ts'
import type { ToolOutcome } from '../toolOutcome.ts'
import { readScope } from './access.ts'
import { BASH_TOOL } from './bashTool.ts'
import { EDIT_TOOL, READ_TOOL, WRITE_TOOL } from './files.ts'
import { GLOB_TOOL } from './globTool.ts'
import { GREP_TOOL } from './grepTool.ts'
import { loadGuardSpec } from './guardSpec.ts'
import { failure } from './outcomes.ts'
import type { BuiltinTool, Workspace } from './workspace.ts'

const READING_TOOLS = [READ_TOOL, GLOB_TOOL, GREP_TOOL]
const ALL_TOOLS = [...READING_TOOLS, WRITE_TOOL, EDIT_TOOL, BASH_TOOL]

export interface BuiltinToolOptions extends Pick<
  AgentRunOptions,
  'cwd' | 'readOnly' | 'profile' | 'readablePaths' | 'referenceFiles' | 'images' | 'guard'
> {
  /** The model can look at pictures. */
  readonly allowImages: boolean
}

/** The tools that a hosted model has without any server: files, search and a shell, for one run in its folder. */
export class BuiltinToolSuite {
  readonly #tools: ReadonlyMap<string, BuiltinTool>
  readonly #workspace: Workspace
  readonly #needsProxy: boolean
  /**
   * Set from init until close begins; stays undefined when no proxy is needed.
   */
  #proxy: SandboxProxy | undefined

  /** Throws when the guard is not sound. */
  constructor(options: BuiltinToolOptions) {
    const {
      cwd,
      profile,
      readOnly = false,
      allowImages,
      readablePaths = [],
      referenceFiles = [],
      images = [],
    } = options
    const guard = options.guard && loadGuardSpec(options.guard)
    // Attached pictures count as reference files, so the model can read them even when they lie
    // outside the working folder.
    const scope = readScope({
      cwd,
      readablePaths,
      referenceFiles: [...referenceFiles, ...images],
      ...(guard ? { guard: guard.context } : {}),
    })
    this.#workspace = { cwd: scope.cwd, scope, allowImages, runMark: randomUUID(), ...(guard ? { guard } : {}) }
    // The title profile wins over readOnly: such a run gets no tools at all.
    const tools = profile === 'title' ? [] : readOnly ? READING_TOOLS : ALL_TOOLS
    this.#tools = new Map(tools.map((tool) => [tool.definition.function.name, tool]))
    // A guarded run that may only read has no Bash, so it needs no proxy and init does not ask for
    // a sandbox.
    this.#needsProxy = guard !== undefined && this.has('Bash')
  }

  get definitions(): readonly FunctionTool[] {
    return [...this.#tools.values()].map(({ definition }) => definition)
  }

  get names(): readonly string[] {
    return [...this.#tools.keys()]
  }

  has(name: string): boolean {
    return this.#tools.has(name)
  }

  /** Before the first call. Fails when commands can't be held by a sandbox though they must. */
  async init(): Promise<void> {
    // Noted before a command can run, so that the next start can end what is left should the
    // application die before close.
    if (this.has('Bash')) noteMark(this.#workspace.runMark)
    if (!this.#needsProxy) return
    if (!isOpenRouterSandboxAvailable()) {
      throw new Error(
        'OpenRouter guarded execution requires macOS sandbox-exec, which is unavailable on this platform.',
      )
    }
    // Kept before start is awaited, so that close also reaches a proxy whose start has failed or
    // is still under way.
    this.#proxy = new SandboxProxy()
    await this.#proxy.start()
  }

  /** Never rejects: the model is told what went wrong. */
  async execute(name: string, args: unknown, signal: AbortSignal): Promise<ToolOutcome> {
    const tool = this.#tools.get(name)
    if (!tool) return failure(`Tool "${name}" is not available in this mode.`)
    if (!isRecord(args)) return failure(`Invalid arguments for ${name}: expected a JSON object.`)
    try {
      // A denial is returned without the tool being started. The await matters: without it a
      // rejected promise would leave the function past the catch.
      return this.#denial(name, args) ?? (await tool.run(this.#current(), args, signal))
    } catch (error) {
      // An Error with an empty message, or a thrown value that is no Error, becomes the general
      // sentence, so the model never gets an empty failure.
      return failure((error instanceof Error && error.message) || 'Tool execution failed.')
    }
  }

  /**
   * Undefined means that the call may go on, which is also the answer when the run has no guard.
   */
  #denial(name: string, input: JsonRecord): ToolOutcome | undefined {
    const { guard, cwd } = this.#workspace
    if (!guard) return undefined
    const event = { hook_event_name: 'PreToolUse', cwd, tool_name: name, tool_input: input }
    const verdict = checkGuardTool(event, guard.context)
    return verdict.allow ? undefined : failure(`Guard denied: ${verdict.reason}`)
  }

  /**
   * Made anew for each call, as the port is known only after init. The shared workspace stays
   * unchanged, so calls after close get no port.
   */
  #current(): Workspace {
    return this.#proxy ? { ...this.#workspace, proxyPort: this.#proxy.port } : this.#workspace
  }

  async leftRunning(): Promise<readonly string[]> {
    return this.has('Bash') ? leftRunning(this.#workspace.runMark) : []
  }

  /** Ends also what commands have left running. May be called more than once. */
  async close(): Promise<void> {
    // Taken away before the first await, so a second close finds none and does not close the same
    // proxy twice.
    const proxy = this.#proxy
    this.#proxy = undefined
    if (this.has('Bash')) {
      await endMarkedProcesses(this.#workspace.runMark)
      // Forgotten only once the processes have been ended. If that fails, the note stays for the
      // next start.
      forgetMark(this.#workspace.runMark)
    }
    await proxy?.close()
  }
}
