import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, join } from 'node:path'
import type { BackupResult, RestorePreview } from '../../shared/types.ts'
import { dialogs, quit, relaunch } from '../../platform/shell.ts'
import { backupPath, createBackup, defaultBackupName } from '../backup/archive.ts'
import { inspectAndStage } from '../backup/inspect.ts'
import { requestRestore } from '../backup/restore.ts'
import { authorizeOperation } from '../base/operationContext.ts'

const filter = { name: 'kIVO backup', extensions: ['gz', 'tgz'] }

/** Asks where to and writes the backup; null when the user cancels. */
export async function saveBackup(): Promise<BackupResult | null> {
  const defaultPath = join(homedir(), 'Documents', defaultBackupName())
  const chosen = await dialogs.saveFile({ title: 'Save kIVO backup', defaultPath, filter })
  if (chosen === null) return null
  const path = backupPath(chosen)
  // The dialog has asked about the name as it was chosen, not about the one with its full ending.
  if (path !== chosen && existsSync(path)) {
    const replace = await dialogs.messageBox({
      message: `"${basename(path)}" already exists. Replace it?`,
      detail: 'The existing backup file will be overwritten.',
      confirm: 'Replace',
      cancel: 'Cancel',
    })
    if (!replace) return null
  }
  authorizeOperation()
  return createBackup(path)
}

/** Asks for a backup and unpacks it for a look; null when the user cancels. */
export async function pickRestore(): Promise<RestorePreview | null> {
  const path = await dialogs.openFile({ title: 'Restore kIVO backup', filter })
  if (path === null) return null
  authorizeOperation()
  return inspectAndStage(path)
}

/** The data is exchanged by the next start, which follows at once. */
export function applyRestore(stagingId: string): void {
  requestRestore(stagingId)
  // The answer goes first.
  setImmediate(() => {
    relaunch()
    quit()
  })
}
