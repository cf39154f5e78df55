import { execFile } from 'node:child_process'

const NO_SUCH_ENTRY = 44

/** For a user who has to unlock the keychain first. */
const PATIENCE_MS = 30_000

interface Answer {
  readonly status: number | null
  readonly stdout: string
  readonly stderr: string
}

/**
 * An entry of the Mac's keychain. The system's own program may read it again, for it has written it. To macOS every update
 * of Node is a stranger, for whom it wants the keychain's password.
 */
export const macKeychain = {
  async getPassword(): Promise<string | null> {
    const { status, stdout, stderr } = await security([
      'find-generic-password',
      '-s',
      'kIVO',
      '-a',
      'secure storage',
      '-w',
    ])
    if (status === 0) return stdout.trim()
    if (status === NO_SUCH_ENTRY) return null
    throw new Error(`The keychain can not be read: ${stderr.trim()}`)
  },

  /** Keeps an entry that is there. */
  async setPassword(text: string): Promise<void> {
    // Everybody can read the arguments of a program.
    await security(['-i'], `add-generic-password -s kIVO -a "secure storage" -w ${text}\n`)
  },
}

function security(args: readonly string[], input = ''): Promise<Answer> {
  return new Promise((resolve) => {
    const child = execFile('security', args, { timeout: PATIENCE_MS }, (error, stdout, stderr) => {
      process.off('exit', close)
      resolve({ status: child.exitCode, stdout, stderr: stderr || (error?.message ?? '') })
    })
    // One that ends early has said why.
    child.stdin?.on('error', () => undefined).end(input)
    // The question to the user must not outlive the application.
    const close = (): boolean => child.kill()
    process.once('exit', close)
  })
}
