/*
 * Defines the arguments of each tool as a strict zod object, so a misspelt or additional key is
 * refused and not dropped. Small shared pieces come first, then the actions that need approval,
 * then the table by tool name, which uses both. Parsing also fills in defaults, so what a caller
 * may send and what the code receives differ; the exported types describe the latter.
 */
import * as z from 'zod'
import type { AssistantToolName } from '../../../shared/assistantTools.ts'
import { areWeekdays, INTERVAL_MINUTES, TIME_OF_DAY } from '../../../shared/scheduleSpec.ts'

// What each tool takes. The server shows it to the agent, and the core checks every call against it.

/** Says something, in at most so many characters. */
function words(max: number) {
  // A minimum of one would still let a lone space through, which the refinement refuses. The text
  // is not trimmed: spaces around it are passed on and count towards the maximum.
  return z
    .string()
    .min(1)
    .max(max)
    .refine((text) => text.trim() !== '')
}

/**
 * Checks the form only. Whether a task, repository, schedule or server of this id exists is not
 * known here.
 */
const id = words(200)

/**
 * The kind selects a single schema, so keys of another kind are refused: "once" together with a
 * time fails. The weekdays may be missing, but not given as undefined or as an empty list.
 */
const scheduleSpec = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('once'), at: z.number() }),
  z.strictObject({
    kind: z.literal('interval'),
    everyMinutes: z.int().min(INTERVAL_MINUTES.min).max(INTERVAL_MINUTES.max),
  }),
  z.strictObject({
    kind: z.literal('daily'),
    time: z.string().regex(TIME_OF_DAY),
    weekdays: z.array(z.int().min(0).max(6)).min(1).max(7).refine(areWeekdays).exactOptional(),
  }),
])

/** Without credentials: the user enters them when they approve. */
const mcpAuth = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('none') }),
  z.strictObject({ kind: z.literal('oauth'), clientId: words(500).optional(), scopes: words(1000).optional() }),
  z.strictObject({ kind: z.literal('bearer') }),
  z.strictObject({ kind: z.literal('header'), headerName: words(200) }),
])

/**
 * A plain shape and not a schema, so that it can be spread into strict objects. A key added here
 * is accepted, and demanded unless optional, by every tool and action that spreads it.
 */
const onTask = { taskId: id }
/**
 * A caller who leaves stash out gets false, so setting files aside has to be asked for.
 */
const landing = { ...onTask, stash: z.boolean().default(false) }

/** What an agent can ask the user to approve. */
export const requestedAction = z.discriminatedUnion('kind', [
  z.strictObject({
    kind: z.literal('command'),
    command: words(4000),
    cwd: z.string().max(4000).default(''),
    timeoutSec: z.int().min(10).max(3600).default(600),
  }),
  z.strictObject({
    kind: z.literal('repo_commit'),
    repo: id,
    message: words(2000),
    files: z.array(words(4000)).min(1).max(500),
  }),
  z.strictObject({ kind: z.literal('repo_push'), repo: id }),
  z.strictObject({ kind: z.literal('repo_deploy'), repo: id }),
  z.strictObject({ kind: z.literal('task_apply'), ...landing }),
  z.strictObject({ kind: z.literal('task_copy_to_main'), ...landing }),
  z.strictObject({ kind: z.literal('task_discard'), ...onTask }),
  z.strictObject({ kind: z.literal('task_remove'), ...onTask }),
  z.strictObject({
    kind: z.literal('mcp_add'),
    name: z.string().regex(/^[A-Za-z0-9_-]{1,40}$/),
    transport: z.enum(['http', 'sse', 'stdio']),
    url: z
      .url()
      .max(4096)
      .refine((url) => /^https?:\/\//i.test(url), 'URL must use http(s)')
      .optional(),
    command: words(4000).optional(),
    args: z.array(z.string().max(4000)).max(64).optional(),
    env: z
      .record(z.string().max(200), z.string().max(4000))
      .refine((env) => Object.keys(env).length <= 32, 'At most 32 env entries')
      .optional(),
    auth: mcpAuth,
    enableForProject: z.boolean().default(true),
    allowAgent: z.boolean().default(false),
  }),
  z.strictObject({ kind: z.literal('mcp_enable'), serverId: id, allowAgent: z.boolean().default(false) }),
  z.strictObject({ kind: z.literal('mcp_disable'), serverId: id }),
])

/**
 * The two keys are not tied to each other: a prompt passes also when followUp is false, and
 * followUp may be true without a prompt.
 */
const followUp = { followUp: z.boolean().default(false), followUpPrompt: words(4000).optional() }

/**
 * With satisfies, each tool name must have a schema, yet every entry keeps its exact type, which
 * AssistantToolInput needs; an annotation would reduce them all to ZodObject. Values out of range
 * are refused, not clipped: for list_tasks, {} becomes a limit of 100, while a limit of 101 fails.
 * Optional keys without a default can arrive undefined, so an update_task with nothing but its
 * taskId passes.
 */
export const inputSchemas = {
  list_tasks: z.strictObject({
    column: z.enum(['backlog', 'in_progress', 'review', 'done']).optional(),
    query: z.string().max(200).optional(),
    limit: z.int().min(1).max(100).default(100),
  }),
  get_task: z.strictObject(onTask),
  get_task_diff: z.strictObject(onTask),
  create_task: z.strictObject({
    title: words(200),
    description: z.string().max(20_000),
    mode: z.enum(['implement', 'plan']).default('implement'),
    start: z.boolean().default(false),
    ...followUp,
  }),
  update_task: z.strictObject({
    ...onTask,
    title: words(200).optional(),
    description: z.string().max(20_000).optional(),
  }),
  start_task: z.strictObject({ ...onTask, comment: words(8000).optional(), ...followUp }),
  steer_task: z.strictObject({ ...onTask, comment: words(8000) }),
  list_schedules: z.strictObject({}),
  create_schedule: z.strictObject({
    title: words(120),
    prompt: words(8000),
    spec: scheduleSpec,
    mode: z.enum(['consult', 'agent']).optional(),
  }),
  pause_schedule: z.strictObject({ scheduleId: id }),
  schedule_follow_up: z.strictObject({ inMinutes: z.int().min(1).max(1440), prompt: words(4000) }),
  request_approval: z.strictObject({
    title: words(120),
    reason: words(1000),
    action: requestedAction,
    continueAfter: z.boolean().default(true),
  }),
  list_approvals: z.strictObject({
    status: z
      .enum(['pending', 'approved', 'running', 'succeeded', 'failed', 'rejected', 'stale', 'expired'])
      .optional(),
  }),
  list_mcp_servers: z.strictObject({}),
  notify_user: z.strictObject({ message: words(300) }),
} satisfies Readonly<Record<AssistantToolName, z.ZodObject>>

/** The arguments of a tool, as they are once they have passed. */
export type AssistantToolInput<Name extends AssistantToolName = AssistantToolName> = z.output<
  (typeof inputSchemas)[Name]
>

/**
 * An action after parsing, with its defaults filled in: a command sent without timeoutSec has 600
 * here. For mcp_add, url and command stay optional whichever transport is chosen, so code that
 * uses them must handle undefined.
 */
export type RequestedAction = z.output<typeof requestedAction>
