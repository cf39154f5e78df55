import { sql } from './open.ts'

/** A paid request that still counts with all that it may cost, for nobody has told yet what it did cost. */
export interface OpenRequest {
  readonly id: string
  readonly credentialId: string
  readonly model: string
  readonly reservedUnits: number
  readonly generationId: string | null
  readonly createdAt: number
  /** Null while it runs. */
  readonly finishedAt: number | null
}

interface NewRequest extends Pick<OpenRequest, 'id' | 'credentialId' | 'model' | 'reservedUnits' | 'createdAt'> {
  readonly weekStart: number
}

export interface WeekSums {
  readonly spent: number
  readonly reserved: number
  readonly pending: number
  /** Reserved in earlier weeks and still open. */
  readonly prior: number
}

export function insertRequest(request: NewRequest): void {
  sql(
    `INSERT INTO openrouter_requests (id, credential_id, week_start, model, reserved_units, created_at)
     VALUES (@id, @credentialId, @weekStart, @model, @reservedUnits, @createdAt)`,
  ).run(request)
}

/** Asked with every request. Those of earlier weeks are never deleted, so only the open ones among them are looked at. */
export function sumRequests(weekStart: number): WeekSums {
  return sql(
    `SELECT
       COALESCE(SUM(actual_units), 0) AS spent,
       COALESCE(SUM(CASE WHEN actual_units IS NULL THEN reserved_units END), 0) AS reserved,
       COUNT(*) - COUNT(actual_units) AS pending,
       (SELECT COALESCE(SUM(reserved_units), 0) FROM openrouter_requests
        WHERE week_start < @weekStart AND actual_units IS NULL) AS prior
     FROM openrouter_requests WHERE week_start = @weekStart`,
  ).get({ weekStart }) as WeekSums
}

/** Oldest first. */
export function listOpenRequests(): readonly OpenRequest[] {
  return sql(
    `SELECT id, credential_id AS credentialId, model, reserved_units AS reservedUnits, generation_id AS generationId,
       created_at AS createdAt, finished_at AS finishedAt
     FROM openrouter_requests WHERE actual_units IS NULL ORDER BY created_at, rowid`,
  ).all() as OpenRequest[]
}

/** The keys that open requests were sent with. */
export function credentialsOfOpenRequests(): readonly string[] {
  return sql('SELECT DISTINCT credential_id FROM openrouter_requests WHERE actual_units IS NULL')
    .pluck()
    .all() as string[]
}

/** The first generation of a request stays, and none belongs to two requests. Tells whether the request has this one. */
export function setGeneration(id: string, generationId: string): boolean {
  sql('UPDATE OR IGNORE openrouter_requests SET generation_id = ? WHERE id = ? AND generation_id IS NULL').run(
    generationId,
    id,
  )
  const owned = sql('SELECT COUNT(*) FROM openrouter_requests WHERE id = ? AND generation_id = ?').pluck()
  return owned.get(id, generationId) === 1
}

export function isGenerationOfAnother(id: string, generationId: string): boolean {
  const others = sql('SELECT COUNT(*) FROM openrouter_requests WHERE id <> ? AND generation_id = ?').pluck()
  return others.get(id, generationId) === 1
}

/** Only an open request can be settled: the first word on what it did cost stands. */
export function settleRequest(id: string, actualUnits: number, now: number): boolean {
  return (
    sql('UPDATE openrouter_requests SET actual_units = ?, settled_at = ? WHERE id = ? AND actual_units IS NULL').run(
      actualUnits,
      now,
      id,
    ).changes > 0
  )
}

export function releaseRequest(id: string, now: number): boolean {
  return (
    sql(
      `UPDATE openrouter_requests SET actual_units = 0, settled_at = ?
       WHERE id = ? AND actual_units IS NULL AND generation_id IS NULL`,
    ).run(now, id).changes > 0
  )
}

export function finishRequest(id: string, now: number): void {
  sql('UPDATE openrouter_requests SET finished_at = ? WHERE id = ? AND finished_at IS NULL').run(now, id)
}
