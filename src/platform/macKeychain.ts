import { spawnSync } from 'node:child_process'

const NO_SUCH_ENTRY = 44

/** For a user who has to unlock the keychain first. Everything else stands still meanwhile. */
const PATIENCE_MS = 30_000

/** Who refuses is not asked again by the next in line, but by the next click. */
const PAUSE_MS = 1000
let refusedAt = -Infinity

/**
 * An entry of the Mac's keychain. The system's own program may read it again, for it has written it. To macOS every update
 * of Node is a stranger, for whom it wants the keychain's password.
 */
export const macKeychain = {
  getPassword(): string | null {
    if (performance.now() < refusedAt + PAUSE_MS) throw new Error('The keychain was refused')
    const { status, stdout, stderr } = security(['find-generic-password', '-s', 'kIVO', '-a', 'secure storage', '-w'])
    if (status === 0) return stdout.trim()
    if (status === NO_SUCH_ENTRY) return null
    refusedAt = performance.now()
    throw new Error(`The keychain can not be read: ${stderr.trim()}`)
  },

  /** Keeps an entry that is there. */
  setPassword(text: string): void {
    // Everybody can read the arguments of a program.
    security(['-i'], `add-generic-password -s kIVO -a "secure storage" -w ${text}\n`)
  },
}

function security(args: readonly string[], input = '') {
  const result = spawnSync('security', args, { input, encoding: 'utf8', timeout: PATIENCE_MS })
  return { ...result, stderr: result.error?.message ?? result.stderr }
}
