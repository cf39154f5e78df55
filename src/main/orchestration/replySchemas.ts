import { TIERS } from '../../shared/settings.ts'

// The shapes that agents are asked to answer in. They go to the agent programs as they stand, so the order of keys counts.

type Schema = Readonly<Record<string, unknown>>

const STRING: Schema = { type: 'string' }
const STRINGS: Schema = { type: 'array', items: STRING }

/** An object with exactly these properties. */
function closed(properties: Readonly<Record<string, Schema>>): Schema {
  return { type: 'object', properties, required: Object.keys(properties), additionalProperties: false }
}

const IMAGE_REQUESTS_SCHEMA: Schema = {
  type: 'array',
  maxItems: 8,
  items: closed({ path: STRING, prompt: STRING }),
}

const TARGET_FILES_SCHEMA: Schema = { type: 'array', items: closed({ path: STRING, change: STRING }) }

const REFERENCE_FILES_SCHEMA: Schema = STRINGS

const WORK_PLAN: Readonly<Record<string, Schema>> = {
  tier: { type: 'string', enum: TIERS.map((tier) => tier.id) },
  workerIndex: { type: 'integer', minimum: 0 },
  review: { type: 'boolean' },
  executor: { type: 'string', enum: ['worker', 'orchestrator'] },
  summary: STRING,
  instructions: STRING,
  acceptanceCriteria: STRINGS,
  verificationCommands: STRINGS,
  targetFiles: TARGET_FILES_SCHEMA,
  referenceFiles: REFERENCE_FILES_SCHEMA,
  images: IMAGE_REQUESTS_SCHEMA,
}

export const ORCHESTRATOR_SCHEMA = closed({ ...WORK_PLAN, question: STRING })

/** A new object each time: agent programs may complete it in their own way. */
export function dispatchSchema(): Schema {
  const assignment = closed({ repo: STRING, newRepo: { type: 'boolean' }, title: STRING, ...WORK_PLAN })
  return structuredClone(
    closed({ summary: STRING, assignments: { type: 'array', items: assignment }, question: STRING }),
  )
}

export const REVIEW_SCHEMA = closed({
  verdict: { type: 'string', enum: ['approve', 'changes'] },
  summary: STRING,
  comments: STRINGS,
})

export const TITLE_SCHEMA = closed({ title: STRING })
