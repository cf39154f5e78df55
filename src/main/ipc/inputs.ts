import * as z from 'zod'
import type { McpServerConfig } from '../../shared/mcp.ts'
import { COLUMNS, type ProjectSettingsData } from '../../shared/settings.ts'
import type { AttachmentUpload, TaskMode } from '../../shared/types.ts'
import { ServiceError } from '../base/errors.ts'

/** One for each argument of an operation, also for those that may be absent. */
export type Inputs<Args extends readonly unknown[]> = { readonly [Index in keyof Args]-?: z.ZodType<Args[Index]> }

/** Fails with a sentence about the first argument that the operation could not work with. */
export function checkInputs(channel: string, inputs: readonly z.ZodType[], args: readonly unknown[]): void {
  for (const [index, input] of inputs.entries()) {
    const issue = input.safeParse(args[index]).error?.issues[0]
    if (!issue) continue
    const place = [`argument ${index + 1}`, ...issue.path].join('.')
    throw new ServiceError('invalid_request', `"${channel}" can't work with its ${place}. ${issue.message}.`)
  }
}

export const text = z.string()
export const texts = z.array(text)
export const flag = z.boolean()
export const column = z.enum(COLUMNS.map(({ id }) => id))
export const conflictMode = z.enum(['agent', 'manual'])
export const landing = z.object({ stash: flag.exactOptional() }).optional()

const upload: z.ZodType<AttachmentUpload> = z.object({ name: text, mimeType: text, data: z.instanceof(Uint8Array) })
export const uploads = z.array(upload)

export const newTask = z.object({
  projectId: text,
  title: text,
  description: text,
  images: uploads.exactOptional(),
  mode: z.custom<TaskMode>().exactOptional(),
  skipReview: flag.exactOptional(),
  direct: flag.exactOptional(),
})
export const taskStart = z.object({ workerIndex: z.int().exactOptional() }).optional()
export const taskPatch = z.object({ title: text.exactOptional(), description: text.exactOptional() })

/** The settings are checked where they are stored. */
export const projectPatch = z.object({
  name: text.exactOptional(),
  settings: z.custom<ProjectSettingsData>().exactOptional(),
})
export const fileSelection = z.union([texts, z.literal('all')])
export const diffRequest = z
  .object({ file: text.exactOptional(), staged: flag.exactOptional(), untracked: flag.exactOptional() })
  .optional()

/** Its fields are checked where it is stored. */
export const mcpServer = z.custom<McpServerConfig>((value) => typeof value === 'object' && value !== null)

/** Checked by the operation itself, with a sentence of its own. */
export const unchecked = z.any()
export const usageRequest = z.object({ force: flag.exactOptional(), pressed: flag.exactOptional() }).optional()
