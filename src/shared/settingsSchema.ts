import * as z from 'zod'
import {
  AGENT_PROVIDERS,
  type AgentConfig,
  type ApplyStrategy,
  type ChatMode,
  type ProjectAgents,
  type ProjectSettingsData,
  TIERS,
} from './settings.ts'

/** Every value of a union, none left out. */
type Values<Union extends string> = { readonly [Value in Union]: Value }

/** One check for every field of the type: one that only the type or only the schema knows does not compile. */
function recordOf<Data>(fields: { readonly [Key in keyof Data]-?: z.ZodType<Data[Key]> }): z.ZodType<Data> {
  return z.strictObject(fields) as unknown as z.ZodType<Data>
}

const agentSchema = recordOf<AgentConfig>({
  provider: z.enum(AGENT_PROVIDERS),
  model: z.string().regex(/^[A-Za-z0-9_~./:+-]{1,256}$/),
  tier: z.enum(TIERS.map((tier) => tier.id)).optional(),
  label: z.string().max(256).optional(),
})

const textMap = z.record(z.string(), z.string())

const settingsSchema = recordOf<ProjectSettingsData>({
  chatMode: z.enum({ consult: 'consult', agent: 'agent' } satisfies Values<ChatMode>).optional(),
  agentWatch: z.boolean().optional(),
  codexApps: z.boolean().optional(),
  docsDir: z.string().optional(),
  mcpOverrides: z.record(z.string(), z.boolean()).optional(),
  chatAgent: agentSchema.optional(),
  agents: recordOf<ProjectAgents>({
    orchestrator: agentSchema,
    workers: z.array(agentSchema),
    reviewer: agentSchema,
    imageGenerator: agentSchema,
  }),
  maxReviewRounds: z.int().min(0),
  applyStrategy: z.enum({ squash: 'squash', merge: 'merge' } satisfies Values<ApplyStrategy>),
  autoStart: z.boolean(),
  repos: z.array(z.string()).optional(),
  hiddenRepos: z.array(z.string()).optional(),
  deployCommands: textMap.optional(),
  verifyCommands: textMap.optional(),
  verifyGates: z.boolean().optional(),
  repoDescriptions: textMap.optional(),
  repoScanDepth: z.int().optional(),
  projectTools: z.boolean().optional(),
  crossFamilyReview: z.boolean().optional(),
  tierEscalation: z.boolean().optional(),
})

/** Whether a value is a complete agent choice; the roster and the role defaults follow the same rules. */
export function isAgentConfig(value: unknown): value is AgentConfig {
  return agentSchema.safeParse(value).success
}

/** Gives the settings back as they came; nothing is filled in or clamped. */
export function validateProjectSettings(input: unknown): ProjectSettingsData {
  if (settingsSchema.safeParse(input).success) return input as ProjectSettingsData
  throw new Error(
    'Invalid project settings. Choose a supported provider and model; connection credentials belong in global OpenRouter settings.',
  )
}
