import { sql } from './open.ts'

/** A global setting, or the fallback when there is none. */
export function setting<T>(key: string, fallback: T): T {
  const text = sql('SELECT value FROM app_settings WHERE key = ?').pluck().get(key) as string | undefined
  return text === undefined ? fallback : ((JSON.parse(text) as T | null) ?? fallback)
}

export function writeSetting(key: string, value: unknown): void {
  sql('INSERT INTO app_settings (key, value) VALUES (?, ?) ON CONFLICT(key) DO UPDATE SET value = excluded.value').run(
    key,
    JSON.stringify(value),
  )
}
