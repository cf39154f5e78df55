import { sql } from './open.ts'

/** A global setting, or the fallback when there is none. */
export function setting<T>(key: string, fallback: T): T {
  const text = settingText(key)
  return text === undefined ? fallback : ((JSON.parse(text) as T | null) ?? fallback)
}

/** The stored JSON itself, for large values that are read more often than they change. */
export function settingText(key: string): string | undefined {
  return sql('SELECT value FROM app_settings WHERE key = ?').pluck().get(key) as string | undefined
}

export function writeSetting(key: string, value: unknown): void {
  sql('INSERT INTO app_settings (key, value) VALUES (?, ?) ON CONFLICT(key) DO UPDATE SET value = excluded.value').run(
    key,
    JSON.stringify(value),
  )
}

export function removeSetting(key: string): void {
  sql('DELETE FROM app_settings WHERE key = ?').run(key)
}
