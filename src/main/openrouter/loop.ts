import { randomUUID } from 'node:crypto'
import type { AgentFailure } from '../../shared/fallback.ts'
import type { JsonRecord } from '../../shared/json.ts'
import { takesImages } from '../../shared/openrouterIssues.ts'
import { errorText } from '../../shared/texts.ts'
import type { OpenRouterModelMetadata } from '../../shared/types.ts'
import type { AgentListener, AgentResult, AgentRunOptions } from '../agents/contract.ts'
import { toldFailure } from '../agents/failure.ts'
import { HOSTED_SESSION_PREFIX, isGuardedRun, leftNote } from '../agents/run.ts'
import { ASSISTANT_TOOLS_SERVER, withBrowserImagePolicy } from '../mcp/builtIn.ts'
import { type CompletionResult, isRefusedAsBad, openRouterClient, OpenRouterHttpError } from './client.ts'
import { filterPermittedMcpServers, OpenRouterMcpHub } from './mcpHub.ts'
import {
  assistantMessage,
  type ChatMessage,
  enforceCumulativeImageLimit,
  makeRoomForImages,
  systemMessage,
  type UserContent,
  userMessage,
} from './messages.ts'
import { OpenRouterRefusal } from './refusal.ts'
import { loadResumedSession, persistSession, type ResumedSession } from './sessions.ts'
import { buildResponseFormat, parseStructuredJson } from './structured.ts'
import { buildSystemPrompt } from './systemPrompt.ts'
import { type RunTools, runToolCalls } from './toolBatch.ts'
import { BuiltinToolSuite } from './tools/suite.ts'
import { loadUserContent } from './userContent.ts'

interface HostedRun {
  readonly options: AgentRunOptions
  readonly metadata: OpenRouterModelMetadata
  /** Must not throw. */
  readonly onEvent: AgentListener
  readonly signal: AbortSignal
}

const STOPPED = 'Stopped by you.'
const ASK_FOR_JSON = 'Provide your final response as a valid JSON object matching the required schema.'
const ONLY_JSON =
  'Respond ONLY with a valid JSON object matching the required schema, with no surrounding prose or markdown.'
const ASK_AGAIN = `Your previous reply was not valid JSON. ${ONLY_JSON}`
const ASK_FOR_LESS = `Your previous reply was cut at its token limit. Make it shorter. ${ONLY_JSON}`
const GO_ON = 'Your answer was cut at its token limit. Go on from there, in smaller steps.'
const ALWAYS_CUT =
  'The model did not finish: its answers were cut at their token limit, one after the other. Ask for less at once, or choose another model.'
const outOfTurns = (limit: number): string =>
  `The model did not finish in ${limit} steps. The last ones show where it is stuck: tell it what to do about that, or choose another model.`

/** So many answers in a row may be cut before anything came of them. Each is paid for in full. */
const MAX_CUT_ANSWERS = 3

const REFUSALS: Readonly<Record<number, AgentFailure>> = {
  401: { kind: 'unavailable' },
  402: { kind: 'usage limit' },
  403: { kind: 'unavailable' },
  404: { kind: 'unavailable', ofModel: true },
  429: { kind: 'usage limit' },
}

/** The model itself can't be used, or not be paid. */
const UNUSABLE: ReadonlySet<OpenRouterRefusal['code']> = new Set(['kivo_pricing_unavailable', 'kivo_unknown_model'])

/** Bad or too large: the same request would be refused again. */
const LASTING_REFUSALS: ReadonlySet<number> = new Set([400, 413])

/** Lets a hosted model work until it has nothing more to call. Rejects only for what could not begin. */
export async function runOpenRouter(run: HostedRun): Promise<AgentResult> {
  const { options, metadata } = run
  const { model, resumeSessionId, prompt, images } = options
  const allowImages = takesImages(metadata)
  const resumed = resumeSessionId ? loadResumedSession(resumeSessionId, model) : undefined
  const content = await loadUserContent(prompt, images)
  const suite = new BuiltinToolSuite({ ...options, allowImages })
  const hub = new OpenRouterMcpHub(allowImages)
  const conversation = new Conversation(run, { suite, hub, allowImages })
  try {
    return await conversation.hold(content, resumed)
  } catch (error) {
    return conversation.fail(error)
  } finally {
    await hub.close().catch(() => undefined)
    const left = run.signal.aborted ? [] : await suite.leftRunning().catch(() => [])
    if (left.length > 0) run.onEvent(leftNote(left))
    await suite.close().catch(() => undefined)
  }
}

class Conversation {
  readonly #run: HostedRun
  readonly #tools: RunTools
  readonly #emit: AgentListener
  readonly #isTitle: boolean
  #messages: readonly ChatMessage[] = []
  /** Null while nothing is kept. */
  #rawId: string | null = null
  #finalText = ''
  /** The provider takes a schema only without tools. */
  #defersFormat = false
  /** The model was asked to put what it has found into JSON. */
  #askedForJson = false
  /** It was told that its JSON was none. */
  #askedAgain = false
  /** The latest answers, as far as they came, when each was cut in the midst of its words or thoughts. */
  #cutAnswers: readonly string[] = []
  #cutInARow = 0

  constructor(run: HostedRun, tools: RunTools) {
    this.#run = run
    this.#tools = tools
    this.#emit = run.onEvent
    this.#isTitle = run.options.profile === 'title'
  }

  async hold(content: UserContent, resumed: ResumedSession | undefined): Promise<AgentResult> {
    const { options, signal } = this.#run
    const { suite, hub } = this.#tools
    await suite.init()
    await this.#connectServers()
    if (signal.aborted) return this.#cancelled()
    this.#begin(content, resumed)
    if (this.#sessionId !== null) this.#emit({ type: 'session', sessionId: this.#sessionId })

    const offered = [...suite.definitions, ...hub.tools]
    const format = options.jsonSchema && buildResponseFormat(options.jsonSchema)
    const limit = this.#isTitle ? 1 : options.readOnly ? 30 : 100
    for (let turn = 1; turn <= limit; turn += 1) {
      if (signal.aborted) return this.#cancelled()
      const tools = this.#askedForJson || this.#askedAgain ? [] : offered
      const reply = await this.#ask(tools, format)
      this.#countCut(reply)
      if (reply.toolCalls.length > 0) {
        this.#cutAnswers = []
        if (!(await this.#callTools(reply))) return this.#cancelled()
        continue
      }
      this.#store()
      this.#finalText = [...this.#cutAnswers, reply.content].join('')
      const structured = format ? parseStructuredJson(reply.content) : null
      const question = structured === null ? this.#nextQuestion(reply, turn === limit) : undefined
      if (question === undefined) return this.#completed(structured)
      this.#messages = [...this.#messages, userMessage(question)]
      this.#store()
    }
    const errorMessage = outOfTurns(limit)
    this.#emit({ type: 'stderr', text: errorMessage })
    this.#emit({ type: 'result', text: this.#finalText, isError: true })
    return this.#ended({ errorMessage })
  }

  async #connectServers(): Promise<void> {
    const { options, signal } = this.#run
    const { suite, hub, allowImages } = this.#tools
    if (this.#isTitle) return
    const servers = filterPermittedMcpServers(
      withBrowserImagePolicy(options.mcpServers, allowImages),
      isGuardedRun(options),
      options.agentAllowedMcp,
    )
    if (servers.length === 0) return
    const requireAssistantTools = servers.some(({ name }) => name === ASSISTANT_TOOLS_SERVER)
    await hub.connect(servers, { reservedToolNames: suite.names, cwd: options.cwd, requireAssistantTools, signal })
    for (const text of hub.warnings) this.#emit({ type: 'system', text })
  }

  #begin(content: UserContent, resumed: ResumedSession | undefined): void {
    const { options } = this.#run
    const message = userMessage(content)
    if (resumed) {
      // Kept from the end of the first turn on: if that fails, the session is as it was.
      this.#rawId = resumed.rawId
      this.#messages = enforceCumulativeImageLimit([...resumed.messages, message])
      return
    }
    const prompt = buildSystemPrompt(options, this.#tools.hub.instructions)
    this.#messages = enforceCumulativeImageLimit([systemMessage(prompt), message])
    if (this.#isTitle) return
    this.#rawId = randomUUID()
    this.#store()
  }

  async #ask(tools: RequestTools, format: JsonRecord | undefined): Promise<CompletionResult> {
    this.#messages = enforceCumulativeImageLimit(this.#messages)
    const hasTools = tools.length > 0
    const sendsFormat = format !== undefined && !(this.#defersFormat && hasTools)
    const sendsBoth = sendsFormat && hasTools
    let reply: CompletionResult
    try {
      reply = await this.#complete(tools, sendsFormat ? format : undefined, sendsBoth)
    } catch (error) {
      if (!sendsBoth || !isRefusedAsBad(error)) throw error
      this.#defersFormat = true
      reply = await this.#complete(tools, undefined)
    }
    const { reasoning, content, toolCalls, finishReason } = reply
    if (reasoning.trim() !== '') this.#emit({ type: 'thinking', text: reasoning })
    if (content.trim() !== '') this.#emit({ type: 'text', text: content })
    if (finishReason === 'length') console.warn(`An answer of ${this.#run.options.model} was cut at its token limit`)
    // Providers take no empty one back.
    if (content.trim() !== '' || toolCalls.length > 0) this.#messages = [...this.#messages, assistantMessage(reply)]
    return reply
  }

  #complete(tools: RequestTools, format: JsonRecord | undefined, hasSubstitute = false): Promise<CompletionResult> {
    const { options, metadata, signal } = this.#run
    const { model } = options
    const reasoning = reasoningRequest(options, metadata)
    const request = {
      model,
      messages: this.#messages,
      stream: true,
      ...(tools.length > 0 ? { tools, tool_choice: 'auto' } : {}),
      ...(format ? { response_format: format } : {}),
      ...(reasoning ? { reasoning } : {}),
    }
    return openRouterClient.complete({ model, request, signal, onEvent: this.#emit, hasSubstitute })
  }

  /** Tells whether the run goes on. */
  async #callTools(reply: CompletionResult): Promise<boolean> {
    const { messages, cancelled } = await runToolCalls(reply, this.#tools, this.#emit, this.#run.signal)
    // Stopped before the first call: it is as if the model had not answered.
    if (messages.length === 0) return false
    this.#messages = makeRoomForImages([...this.#messages, ...messages])
    this.#store()
    return !cancelled
  }

  /**
   * What to say to a model that was cut short, or whose last answer should have been JSON; nothing when it has had its
   * chances.
   */
  #nextQuestion({ content, finishReason }: CompletionResult, isLastTurn: boolean): string | undefined {
    const isCut = finishReason === 'length'
    if (!this.#run.options.jsonSchema) return isCut && !this.#isTitle ? this.#goOn(content) : undefined
    if (this.#defersFormat && !this.#askedForJson) {
      this.#askedForJson = true
      return ASK_FOR_JSON
    }
    if (this.#askedAgain || isLastTurn) return undefined
    this.#askedAgain = true
    return isCut ? ASK_FOR_LESS : ASK_AGAIN
  }

  #goOn(answer: string): string {
    this.#cutAnswers = [...this.#cutAnswers, answer]
    return GO_ON
  }

  #countCut({ finishReason, toolCalls }: CompletionResult): void {
    // Of several calls only the last is cut: the others are as good as any.
    const isLost = finishReason === 'length' && toolCalls.length <= 1
    this.#cutInARow = isLost ? this.#cutInARow + 1 : 0
    if (this.#cutInARow > MAX_CUT_ANSWERS) throw new Error(ALWAYS_CUT)
  }

  #store(): void {
    if (this.#rawId !== null) persistSession(this.#rawId, this.#run.options.model, this.#messages)
  }

  get #sessionId(): string | null {
    return this.#rawId === null ? null : HOSTED_SESSION_PREFIX + this.#rawId
  }

  /** A new one could be shorter. */
  get #hasGrown(): boolean {
    return this.#messages.length > 2
  }

  #completed(structured: unknown): AgentResult {
    this.#emit({ type: 'result', text: this.#finalText, isError: false })
    return this.#ended({ exitCode: 0, isError: false, structured })
  }

  #cancelled(): AgentResult {
    return this.#ended({ cancelled: true, errorMessage: STOPPED })
  }

  /** The result for whatever has ended the run. */
  fail(error: unknown): AgentResult {
    // That the budget is spent or the key gone stays true for whoever has stopped the run meanwhile.
    if (this.#run.signal.aborted && !(error instanceof OpenRouterRefusal)) return this.#cancelled()
    const errorMessage = errorText(error) || 'OpenRouter request failed.'
    this.#emit({ type: 'stderr', text: errorMessage })
    this.#emit({ type: 'result', text: '', isError: true })
    return this.#ended({
      finalText: '',
      ...toldFailure('openrouter', errorMessage, refusalBy(error, this.#hasGrown)),
    })
  }

  /** A failed run, unless told otherwise. */
  #ended(end: Partial<AgentResult>): AgentResult {
    return {
      exitCode: 1,
      sessionId: this.#sessionId,
      finalText: this.#finalText,
      structured: null,
      isError: true,
      cancelled: false,
      ...end,
    }
  }
}

/** Another agent could do it; but not for want of a network, nor when the request itself is bad. */
export function refusalBy(error: unknown, hasGrown = false): AgentFailure | undefined {
  if (error instanceof OpenRouterRefusal) {
    if (error.code === 'kivo_budget_exhausted') return { kind: 'budget spent' }
    return UNUSABLE.has(error.code) ? REFUSALS[404] : undefined
  }
  if (!(error instanceof OpenRouterHttpError)) return undefined
  const { status, code, brokeOff } = error
  if (hasGrown && LASTING_REFUSALS.has(status)) return { kind: 'session full' }
  if (code === 'openrouter_unavailable' && !brokeOff) return undefined
  return status >= 500 ? { kind: 'busy', ofModel: true } : REFUSALS[status]
}

type RequestTools = BuiltinToolSuite['definitions']

function reasoningRequest(
  { effort }: AgentRunOptions,
  { supportedParameters, reasoning }: OpenRouterModelMetadata,
): JsonRecord | undefined {
  if (!effort || (!reasoning && !supportedParameters.includes('reasoning'))) return undefined
  // Its budget is set with the bounds of the request.
  if (reasoning?.supportsMaxTokens) return {}
  return supportedParameters.includes('reasoning_effort') ? { effort: effort === 'max' ? 'high' : effort } : undefined
}
