import * as z from 'zod'
import { ASSISTANT_TOOL_NAMES } from '../../../shared/assistantTools.ts'

/** All that the server knows: where the core listens, and what one attempt of a chat turn may ask of it. */
export const contextSchema = z.strictObject({
  url: z.string().refine((url) => {
    const port = /^http:\/\/127\.0\.0\.1:([1-9]\d{0,4})$/.exec(url)?.[1]
    return port !== undefined && Number(port) <= 65_535
  }),
  /** Counts for the attempt only. */
  token: z.string().regex(/^[0-9a-f]{64}$/),
  projectName: z.string(),
  tools: z.array(z.enum(ASSISTANT_TOOL_NAMES)),
})

export type AssistantToolsContext = Readonly<z.infer<typeof contextSchema>>

/** The answer of the core to one call. */
export type AssistantToolResult =
  | { readonly ok: true; readonly result: object }
  | { readonly ok: false; readonly error: { readonly code: string; readonly message: string } }
