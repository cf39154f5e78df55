import { PROGRAMS } from './programs/index.ts'

const names = Object.values(PROGRAMS).map(({ name }) => name)
const all = `${names.slice(0, -1).join(', ')} or ${names.at(-1)}`

export const NO_AGENT_TOOL = `No agent tool is installed. Install ${all}, log in, and try again.`

/** Without the picture, a hosted model could. */
export const NO_PICTURE_READER =
  'None of the enabled OpenRouter models can read pictures. Enable one with image input, or remove the picture and try again.'

/** By what keeps the enabled hosted models from doing it. */
export const NO_HOSTED_MODEL = {
  key: 'No agent tool is installed, and OpenRouter models need a key. Enter it in Settings → OpenRouter & spending, and try again.',
  permission:
    'No agent tool is installed, and your OpenRouter models may not stand in for one. Allow them as fallback in Settings → OpenRouter & spending, and try again.',
  tier: 'No agent tool is installed, and none of your OpenRouter models is in a tier. Add one in Settings → Models & tiers, and try again.',
  ability:
    'No agent tool is installed, and none of the OpenRouter models in your tiers can do this: they have no structured output, or are no longer offered. Add another one in Settings → Models & tiers, and try again.',
} as const

/** For a model that can't be used any more. Each role has its own place. */
export const CHOOSE_ANOTHER_MODEL =
  'Choose another model in its place: in Settings → Models & tiers, in the project settings, or above the chat.'

const ALL: readonly string[] = [NO_AGENT_TOOL, NO_PICTURE_READER, ...Object.values(NO_HOSTED_MODEL)]

/** What a task or a chat says that found none of the agents that could do it. Nothing else is worth telling then. */
export const foundNobody = (text: string | null): boolean => text !== null && ALL.includes(text)
