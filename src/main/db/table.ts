import { sql } from './open.ts'

/** How a field's value stands in its column. */
type Kind = 'plain' | 'json' | 'flag'

/** Every field that a table's records have, in camel case; the columns have the same names in snake case. */
type Fields<Entry> = Readonly<Record<keyof Entry, Kind>>

type Row = Readonly<Record<string, unknown>>

/** Some fields of a record. One that is undefined counts as absent; null is a value. */
export type Patch<Entry> = { readonly [Field in keyof Entry]?: Entry[Field] | undefined }

/** What a row is and where it belongs is settled when it is made. The revision is counted here. */
const NEVER_PATCHED = new Set(['id', 'projectId', 'taskId', 'createdAt', 'revision'])

/** One table and its records. Column names come from the fixed list of fields only, never from a patch. */
export class Table<Entry extends { readonly id: string | number }> {
  private readonly name: string
  private readonly fields: readonly (readonly [field: string, kind: Kind, column: string])[]
  private readonly countsRevisions: boolean

  constructor(name: string, fields: Fields<Entry>) {
    this.name = name
    this.fields = Object.entries<Kind>(fields).map(([field, kind]) => [field, kind, columnOf(field)])
    this.countsRevisions = 'revision' in fields
  }

  read(row: unknown): Entry {
    const entry: Record<string, unknown> = {}
    for (const [field, kind, column] of this.fields) entry[field] = decode(kind, (row as Row)[column])
    return entry as unknown as Entry
  }

  get(id: Entry['id']): Entry | undefined {
    const row = sql(`SELECT * FROM ${this.name} WHERE id = ?`).get(id)
    return row === undefined ? undefined : this.read(row)
  }

  /** All rows that a condition names, such as "project_id = ? ORDER BY created_at". */
  list(condition: string, ...values: readonly unknown[]): readonly Entry[] {
    return sql(`SELECT * FROM ${this.name} WHERE ${condition}`)
      .all(...values)
      .map((row) => this.read(row))
  }

  insert(entry: Entry): void {
    const columns = this.fields.map(([, , column]) => `"${column}"`).join(', ')
    const marks = this.fields.map(() => '?').join(', ')
    const values = this.fields.map(([field, kind]) => encode(kind, (entry as Row)[field]))
    sql(`INSERT INTO ${this.name} (${columns}) VALUES (${marks})`).run(...values)
  }

  /**
   * Writes the fields that the patch has. An extra condition makes the write depend on the row's state;
   * the answer tells whether a row was written.
   */
  update(id: Entry['id'], patch: Patch<Entry>, condition = 'TRUE', ...values: readonly unknown[]): boolean {
    const written = this.fields.filter(([field]) => !NEVER_PATCHED.has(field) && (patch as Row)[field] !== undefined)
    if (written.length === 0) return false
    const assignments = written.map(([, , column]) => `"${column}" = ?`)
    if (this.countsRevisions) assignments.push('revision = revision + 1')
    const encoded = written.map(([field, kind]) => encode(kind, (patch as Row)[field]))
    const { changes } = sql(`UPDATE ${this.name} SET ${assignments.join(', ')} WHERE id = ? AND ${condition}`).run(
      ...encoded,
      id,
      ...values,
    )
    return changes > 0
  }
}

function columnOf(field: string): string {
  return field.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)
}

function encode(kind: Kind, value: unknown): unknown {
  if (value === undefined || value === null) return null
  if (kind === 'json') return JSON.stringify(value)
  return kind === 'flag' ? Number(Boolean(value)) : value
}

function decode(kind: Kind, value: unknown): unknown {
  if (kind === 'flag') return Boolean(value)
  return kind === 'json' && typeof value === 'string' ? JSON.parse(value) : value
}
