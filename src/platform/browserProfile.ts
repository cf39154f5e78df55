import { execFile } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, readlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { promisify } from 'node:util'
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

/** Usually it takes some milliseconds, and seconds on a busy machine. */
const END_LIMIT_MS = 3000

/**
 * When the application is killed, its browser ends by itself, but not at once, and until then no other can open the
 * profile. One that hangs is killed. Never rejects.
 */
export async function profileFree(profile: string): Promise<void> {
  const owner = await findOwner(profile)
  if (owner === undefined) return
  const killFrom = Date.now() + END_LIMIT_MS
  while (isAlive(owner) && Date.now() < killFrom) await delay(20)
  while (signal(owner, 'SIGKILL') && Date.now() < killFrom + 1000) await delay(20)
}

/** The browser notes its process in a link. After a restart of the computer that number can be anybody's. */
async function findOwner(profile: string): Promise<number | undefined> {
  try {
    const pid = Number(/-(\d+)$/.exec(readlinkSync(join(profile, 'SingletonLock')))?.[1])
    if (!isAlive(pid)) return undefined
    const { stdout } = await promisify(execFile)('ps', ['-ww', '-o', 'args=', '-p', String(pid)], { timeout: 2000 })
    return stdout.includes(profile) ? pid : undefined
  } catch {
    return undefined
  }
}

const isAlive = (pid: number): boolean => signal(pid, 0)

/** Whether there was anybody to take it. */
function signal(pid: number, name: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(pid, name)
  } catch {
    return false
  }
}
