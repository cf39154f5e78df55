import * as z from 'zod'
import { inputSchemas, requestedAction } from '../../toolServers/assistant/inputs.ts'

/** Comes from the core alone, when an agent has proposed a schedule. */
const scheduleActivation = z.strictObject({ kind: z.literal('schedule_activate'), scheduleId: z.string() })

/** All that can be carried out once the user has approved it. */
export const actionSchema = z.discriminatedUnion('kind', [...requestedAction.options, scheduleActivation])
export type TypedAction = z.output<typeof actionSchema>
export type ActionOf<Kind extends TypedAction['kind']> = Extract<TypedAction, { readonly kind: Kind }>

export const requestSchema = inputSchemas.request_approval.extend({ action: actionSchema })
export type ApprovalRequest = z.input<typeof requestSchema>

export type McpAction = ActionOf<'mcp_add' | 'mcp_enable' | 'mcp_disable'>
