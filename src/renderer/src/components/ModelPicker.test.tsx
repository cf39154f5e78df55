/*
 * Renders the picker to static HTML and reads the options, group labels and note back out with
 * regular expressions, so that the tests need no DOM. The hosted models differ only in name and
 * supported parameters, which decide how the picker marks them.
 */
import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test } from 'vitest'
import type { AgentConfig, ModelOption } from '../../../shared/types.ts'
import { ModelPicker } from './ModelPicker.tsx'

function hosted(model: string, supportedParameters: readonly string[]): ModelOption {
  const limits = { contextLength: 1000, maxCompletionTokens: null, pricing: {} }
  const openrouter = { ...limits, inputModalities: ['text'], outputModalities: ['text'], supportedParameters }
  return { provider: 'openrouter', model, label: model.toUpperCase(), openrouter }
}

const OPUS: ModelOption = { provider: 'claude', model: 'opus', label: 'Opus' }
/**
 * One model for each outcome: the first lacks nothing, the second lacks structured output, the
 * third lacks tool calling as well.
 */
const HOSTED = [hosted('full', ['tools', 'structured_outputs']), hosted('some', ['tools']), hosted('none', [])]

/**
 * Structured output is required in each drawing. A disabled option comes back in parentheses, and
 * the note is undefined when no status paragraph was drawn.
 */
function draw(value: AgentConfig, models: readonly ModelOption[]) {
  const requires = { structuredOutput: true }
  const html = renderToStaticMarkup(
    <ModelPicker models={models} value={value} requires={requires} onChange={() => undefined} />,
  )
  return {
    options: [...html.matchAll(/<option([^>]*)>(.*?)<\/option>/g)].map(([, attributes, text]) =>
      attributes?.includes('disabled') ? `(${text})` : text,
    ),
    groups: [...html.matchAll(/<optgroup label="(OpenRouter[^"]*)/g)].map(([, label]) => label),
    note: /role="status"[^>]*>([^<]*)/.exec(html)?.[1],
  }
}

test('hosted models say what they lack for a role, and those that cannot work cannot be chosen', () => {
  expect(draw(OPUS, [OPUS, ...HOSTED])).toEqual({
    options: ['Opus', 'FULL', 'SOME · limited', '(NONE · no tool calling)'],
    groups: ['OpenRouter (API key · direct API)'],
    note: undefined,
  })
  // The model that was disabled above is now the current choice, so it stays enabled and has no
  // parentheses.
  const current = draw({ provider: 'openrouter', model: 'none' }, HOSTED)
  expect(current.options.at(-1)).toBe('NONE · no tool calling')
  expect(current.note).toBe(
    'No tool calling, which the coding runtime requires. No structured output, which this role requires.',
  )
})

test('a choice that is no longer offered stays visible', () => {
  // The missing model gets an option of its own ahead of the groups, and the empty OpenRouter
  // group says where to choose models.
  expect(draw({ provider: 'openrouter', model: 'gone', label: 'Gone' }, [OPUS])).toEqual({
    options: ['Gone (not available)', 'Opus'],
    groups: ['OpenRouter (choose models in OpenRouter settings)'],
    note: expect.stringMatching(/OpenRouter no longer offers it.*Choose another model here/),
  })
})
