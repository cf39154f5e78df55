import { chmodSync, copyFileSync } from 'node:fs'
import { join } from 'node:path'
import type { ChangeRecord } from '../../shared/types.ts'
import { makePrivateTemp, removePrivateTemp } from '../base/privateTemp.ts'
import { keepDatabase, keptDatabases } from './databases.ts'
import { planLooseRestore } from './restorePlan.ts'
import type { LooseCheckpoint } from './types.ts'
import { keepUndone, undoneFolder } from './undone.ts'

/**
 * Keeps loose files as they were before a turn, where Undo keeps what it takes away: of changes that nobody will undo. Answers
 * where, if there was any.
 */
export function keepFormer(checkpoint: LooseCheckpoint, changes: readonly ChangeRecord[]): string | undefined {
  const { rootPath: root, createdAt } = checkpoint
  const databases = keptDatabases(checkpoint)
  const ordinary = changes.filter(({ path }) => !databases.has(path))
  const files = planLooseRestore(checkpoint, ordinary, root).steps.flatMap(({ change, source }) =>
    source?.kind === 'file' ? [{ path: join(root, change.path), ...source }] : [],
  )
  const folder = undoneFolder(createdAt)
  let isUsed = false
  const keeper = keepUndone(root, folder, () => void (isUsed = true))
  const temporary = makePrivateTemp('former')
  try {
    for (const [at, { path, file, mode = 0o644 }] of files.entries()) {
      // The checkpoint's own copy must not change with it.
      const copy = join(temporary, String(at))
      copyFileSync(file, copy)
      chmodSync(copy, mode)
      keeper.keep(path, copy)
    }
  } finally {
    removePrivateTemp(temporary)
  }
  for (const { path } of changes) {
    const database = databases.get(path)
    if (database) keepDatabase(join(root, path), database.link, keeper)
  }
  return isUsed ? folder : undefined
}
