/*
 * Puts the former state of changed and deleted files into the folder for undone work. The changes
 * are divided by checkpoint; ordinary files go through the same restore plan as an undo, but are
 * copied to a temporary folder and handed to a keeper instead of being put back. Databases take a
 * path of their own.
 */
import { chmodSync, copyFileSync, mkdirSync, readFileSync, symlinkSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { ChangeRecord } from '../../shared/types.ts'
import { makePrivateTemp, removePrivateTemp } from '../base/privateTemp.ts'
import { databaseStep, keepDatabase } from './databases.ts'
import { planGitRestore, planLooseRestore, type Source } from './restorePlan.ts'
import type { TurnCheckpoint } from './types.ts'
import { type Keeper, keepUndone, undoneFolder } from './undone.ts'

/**
 * Keeps files as they were before a turn, where Undo keeps what it takes away: of changes that nobody will undo. Answers where,
 * if there was any. Never fails.
 */
export async function keepFormer(
  projectRoot: string,
  checkpoints: readonly TurnCheckpoint[],
  changes: readonly ChangeRecord[],
): Promise<string | undefined> {
  // An added file had no former state that could be kept.
  const lost = changes.filter(({ status }) => status !== 'added')
  if (!checkpoints[0] || lost.length === 0) return undefined
  const folder = undoneFolder(checkpoints[0].createdAt)
  let isUsed = false
  // The keeper's callback is what tells whether the folder is in use; without it the answer is
  // undefined.
  const keeper = keepUndone(projectRoot, folder, () => void (isUsed = true))
  try {
    for (const checkpoint of checkpoints) {
      const own = lost.filter(({ repo }) => repo === checkpoint.repo)
      await keepOf(projectRoot, checkpoint, own, keeper)
    }
  } catch (error) {
    // What was kept before the failure stays, and its folder is still answered.
    console.error('Could not keep files as they were before a turn', error)
  }
  return isUsed ? folder : undefined
}

async function keepOf(
  projectRoot: string,
  checkpoint: TurnCheckpoint,
  changes: readonly ChangeRecord[],
  keeper: Keeper,
): Promise<void> {
  const databases = changes.flatMap((change) => databaseStep(change, checkpoint) ?? [])
  // Compares the objects themselves, so a change handled as a database does not go into the
  // restore plan too.
  const ordinary = changes.filter((change) => !databases.some((step) => step.change === change))
  const temporary = makePrivateTemp('former')
  try {
    const { root, steps } =
      checkpoint.kind === 'git'
        ? await planGitRestore(checkpoint, ordinary, { privateFolder: temporary, hasStaged: false })
        : planLooseRestore(checkpoint, ordinary, projectRoot)
    for (const { change, source } of steps) {
      // A step without a source has nothing to keep. The copy lies in the temporary folder, so the
      // keeper has to take it before the finally block clears that.
      if (source) keeper.keep(join(root, change.path), copyOf(source, join(temporary, 'copies', change.path)))
    }
  } finally {
    removePrivateTemp(temporary)
  }
  for (const { change, root, link } of databases) keepDatabase(join(root, change.path), link, keeper)
}

/** The checkpoint's own file must not change with what is kept. */
function copyOf(source: Source, copy: string): string {
  mkdirSync(dirname(copy), { recursive: true })
  // For a link the stored file holds its target. It is passed on as bytes, so a name that is not
  // valid UTF-8 survives.
  if (source.kind === 'link') symlinkSync(readFileSync(source.file), copy)
  else {
    copyFileSync(source.file, copy)
    // A recorded mode wins, so 0o600 stays 0o600. Without one, a program gets 0o755 and any other
    // file 0o644.
    chmodSync(copy, source.mode ?? (source.isProgram ? 0o755 : 0o644))
  }
  return copy
}
