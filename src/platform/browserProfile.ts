import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { isRecord } from '../shared/json.ts'

/** Offers to web pages that an application can do without: a key typed into its settings is no password to save. */
const UNWANTED = {
  credentials_enable_service: false,
  autofill: { profile_enabled: false, credit_card_enabled: false },
}

/** Switches them off in the profile of a browser that does not run. */
export function quietenBrowser(profile: string): void {
  const file = join(profile, 'Default/Preferences')
  try {
    const stored: unknown = existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : {}
    if (!isRecord(stored) || stored['credentials_enable_service'] === false) return
    const autofill = isRecord(stored['autofill']) ? stored['autofill'] : {}
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, JSON.stringify({ ...stored, ...UNWANTED, autofill: { ...autofill, ...UNWANTED.autofill } }))
  } catch (error) {
    // The browser mends its own file, and the window opens all the same.
    console.warn('Could not adjust the browser that draws the window', error)
  }
}
