import type { ReasoningBlock } from './refusals.ts'

/** How providers number and repeat the pieces of tool calls. */
export type CallShape = 'standard' | 'interleaved' | 'whole' | 'repeat' | 'no-index' | 'no-id' | 'wrong-head'

export interface PlayedCall {
  readonly id: string
  readonly name: string
  readonly args: string
}

/** What the model says in one answer. */
export interface Speech {
  readonly text: string
  readonly reasoning: readonly ReasoningBlock[]
  readonly calls: readonly PlayedCall[]
  readonly shape: CallShape
  readonly finish: string
  /** Ends the answer in place of its finish. */
  readonly error?: object
  readonly usage: object
}

/** The answer as server-sent events. */
export function streamOf(id: string, model: string, speech: Speech): string {
  const chunk = (delta: object, finish: string | null = null, more: object = {}): string => {
    const choices = [{ index: 0, delta, finish_reason: finish, native_finish_reason: finish }]
    return frame({ id, model, object: 'chat.completion.chunk', choices, ...more })
  }
  const end = speech.error
    ? [chunk({ content: '' }, 'error', { error: speech.error })]
    : [
        chunk({ content: '' }, speech.finish),
        frame({ id, model, object: 'chat.completion.chunk', choices: [], usage: speech.usage }),
        'data: [DONE]\n\n',
      ]
  return [
    ': OPENROUTER PROCESSING\n\n',
    chunk({ role: 'assistant', content: '' }),
    ...speech.reasoning.flatMap(reasoningDeltas).map((delta) => chunk(delta)),
    ...pieces(speech.text).map((content) => chunk({ content })),
    ...callDeltas(speech.calls, speech.shape).map((delta) => chunk({ tool_calls: [delta] })),
    ...end,
  ].join('')
}

const frame = (data: object): string => `data: ${JSON.stringify(data)}\n\n`
const pieces = (text: string): readonly string[] => text.match(/.{1,7}/gsu) ?? []

/** A text comes in parts, its signature last and alone. */
function reasoningDeltas({ text, signature, ...block }: ReasoningBlock): readonly object[] {
  if (text === undefined) return [{ reasoning_details: [block] }]
  return [
    ...pieces(text).map((part) => ({ reasoning: part, reasoning_details: [{ ...block, text: part }] })),
    ...(signature === undefined ? [] : [{ reasoning_details: [{ ...block, signature }] }]),
  ]
}

function callDeltas(calls: readonly PlayedCall[], shape: CallShape): readonly object[] {
  const head = ({ id, name }: PlayedCall, index: number | undefined, args = ''): object => ({
    index,
    id: shape === 'no-id' ? undefined : id,
    type: 'function',
    function: { name, arguments: args },
  })
  const rest = (call: PlayedCall, index: number | undefined): readonly object[] =>
    pieces(call.args).map((args) => ({ index, function: { arguments: args } }))
  if (shape === 'interleaved') {
    const tails = calls.map(rest)
    const longest = Math.max(...tails.map((tail) => tail.length))
    const turns = Array.from({ length: longest }, (_, turn) => tails.flatMap((tail) => tail[turn] ?? []))
    return [...calls.map((call, index) => head(call, index)), ...turns.flat()]
  }
  return calls.flatMap((call, index) => {
    switch (shape) {
      case 'whole':
        return [head(call, 0, call.args)]
      case 'repeat':
        return pieces(call.args).map((args) => head(call, index, args))
      case 'no-index':
        return [head(call, undefined), ...rest(call, undefined)]
      case 'wrong-head':
        return [head(call, 0), ...rest(call, index)]
      case 'standard':
      case 'no-id':
        return [head(call, index), ...rest(call, index)]
    }
  })
}
