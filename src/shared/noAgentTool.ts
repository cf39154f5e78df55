import { PROGRAMS } from './programs/index.ts'

const names = Object.values(PROGRAMS).map(({ name }) => name)
const all = `${names.slice(0, -1).join(', ')} or ${names.at(-1)}`

/** What a task or a chat says that found none of the agents that could do it. Nothing else is worth telling then. */
export const NO_AGENT_TOOL = `No agent tool is installed. Install ${all}, log in, and try again.`

/** Without the picture, a hosted model could. */
export const NO_PICTURE_READER =
  'None of the enabled OpenRouter models can read pictures. Enable one with image input, or remove the picture and try again.'

/** The key is gone, the models are no longer offered, or they may not step in. */
export const NO_HOSTED_MODEL =
  'No agent tool is installed, and none of the enabled OpenRouter models can be used. Check key and models in OpenRouter settings, and try again.'
