import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileSha256 } from '../base/digest.ts'
import { isFolder } from '../base/paths.ts'
import { CHECKPOINT_LIFE_MS, ensurePrivateDir, resolveStorageRoot, writePrivateJson } from './storage.ts'

// What the application writes into the user's files for a task, such as copies of its changes and plans, while the assistant
// may be at work there. It is the task's for as long as it has those bytes.

interface Written {
  readonly file: string
  readonly taskId: string
  readonly at: number
  /** Of no file it is null. Absent until all is written. */
  readonly digest?: string | null
}

function storage(): string {
  return join(ensurePrivateDir(resolveStorageRoot()), 'written.json')
}

function readAll(): readonly Written[] {
  return existsSync(storage()) ? (JSON.parse(readFileSync(storage(), 'utf8')) as readonly Written[]) : []
}

function replace(taskId: string, files: readonly string[], written: readonly Written[]): void {
  const others = readAll().filter(
    (each) => each.at > Date.now() - CHECKPOINT_LIFE_MS && !(each.taskId === taskId && files.includes(each.file)),
  )
  writePrivateJson(storage(), [...others, ...written])
}

interface Outcome {
  readonly ok: boolean
  /** Something has been written, though not all is well. */
  readonly landed?: unknown
}

/** Writes files for a task. `filesOf` tells which, by their absolute paths, and may know of more afterwards. */
export async function writeForTask<Result extends Outcome>(
  taskId: string,
  filesOf: () => Promise<readonly string[]>,
  write: () => Promise<Result>,
): Promise<Result> {
  const at = Date.now()
  const files = await filesOf()
  // A killed core may have written them.
  replace(
    taskId,
    files,
    files.map((file) => ({ file, taskId, at })),
  )
  const result = await write().catch((error: unknown) => {
    replace(taskId, files, [])
    throw error
  })
  if (!result.ok && result.landed === undefined) replace(taskId, files, [])
  else {
    const others = await filesOf().catch(() => [])
    await noteWritten(taskId, [...new Set([...files, ...others])]).catch((error: unknown) => {
      console.error('Could not note what a task has written', error)
    })
  }
  return result
}

export async function noteWritten(taskId: string, files: readonly string[]): Promise<void> {
  const at = Date.now()
  const written: Written[] = []
  for (const file of files) written.push({ file, taskId, at, digest: await digestOf(file) })
  replace(taskId, files, written)
}

async function digestOf(file: string): Promise<string | null> {
  return existsSync(file) && !isFolder(file) ? fileSha256(file) : null
}

/**
 * The task for which a file was written that still is as it was then. What was written once the reply had ended is the task's
 * whatever has become of it since: what the reply knows of the file is older.
 */
export async function writtenFor(file: string, since: number, replied: number): Promise<string | undefined> {
  for (const { file: path, taskId, at, digest } of readAll().toReversed()) {
    if (path !== file || at < since) continue
    if (at > replied || digest === undefined || digest === (await digestOf(file))) return taskId
  }
  return undefined
}
