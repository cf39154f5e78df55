import { sql } from './open.ts'

/** A conversation with a hosted model. */
interface HostedSession {
  readonly model: string
  /** A JSON list. */
  readonly messages: string | null
}

export function findHostedSession(id: string): HostedSession | undefined {
  return sql('SELECT model, messages FROM openrouter_sessions WHERE id = ?').get(id) as HostedSession | undefined
}

/** The model of a session stays the one it began with. */
export function writeHostedSession(id: string, { model, messages }: HostedSession): void {
  sql(
    `INSERT INTO openrouter_sessions (id, model, messages, updated_at) VALUES (?, ?, ?, ?)
     ON CONFLICT (id) DO UPDATE SET messages = excluded.messages, updated_at = excluded.updated_at`,
  ).run(id, model, messages, Date.now())
}

/** Forgets the conversations that nobody can go on with: a run names its own by this prefix and the id. */
export function deleteUnnamedSessions(prefix: string): void {
  sql(
    `DELETE FROM openrouter_sessions
     WHERE ? || id NOT IN (SELECT cli_session_id FROM runs WHERE provider = 'openrouter' AND cli_session_id IS NOT NULL)`,
  ).run(prefix)
}
