import { homedir } from 'node:os'
import { join, resolve } from 'node:path'

/** The folder that holds everything kIVO keeps: database, attachments, accounts, checkpoints. */
export function userDataDir(): string {
  const chosen = process.env['KIVO_USER_DATA']
  if (chosen) return resolve(chosen)
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support', 'kivo')
  return join(process.env['XDG_CONFIG_HOME'] || join(homedir(), '.config'), 'kivo')
}
