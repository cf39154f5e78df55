import { isRecord, type JsonRecord, listOf, parseJson } from '../../shared/json.ts'

/** Asks for an answer that is a JSON value of the schema. */
export function buildResponseFormat(schema: object): JsonRecord {
  return { type: 'json_schema', json_schema: { name: 'kivo_response', strict: isStrictJsonSchema(schema), schema } }
}

const NEVER_STRICT = ['oneOf', 'patternProperties', 'dependencies', 'not']

/** Whether providers can hold an answer to the schema word by word. They refuse a request that claims it wrongly. */
function isStrictJsonSchema(node: unknown): boolean {
  if (!isRecord(node) || NEVER_STRICT.some((key) => key in node)) return false
  const { type, properties, required, additionalProperties, items, anyOf, allOf } = node
  if (type === 'object' || properties !== undefined) {
    const fields = isRecord(properties) ? properties : {}
    const isClosed =
      additionalProperties === false && Object.keys(fields).every((name) => listOf(required).includes(name))
    if (!isClosed || !Object.values(fields).every(isStrictJsonSchema)) return false
  }
  const inner = [
    ...(items === undefined ? [] : Array.isArray(items) ? items : [items]),
    ...listOf(anyOf),
    ...listOf(allOf),
  ]
  return inner.every(isStrictJsonSchema)
}

const FENCED = /^```(?:json)?[ \t]*\r?\n([\s\S]*?)\r?\n```[ \t]*$/

/** The value of an answer that is JSON and nothing else, perhaps in a code block; else null. */
export function parseStructuredJson(reply: string): unknown {
  const text = reply.trim()
  const value = parseJson(text)
  if (value !== undefined) return value
  const [, body] = FENCED.exec(text) ?? []
  return body === undefined ? null : (parseJson(body.trim()) ?? null)
}
