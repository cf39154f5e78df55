import { readFileSync, rmSync } from 'node:fs'
import { mkdir, open, readdir, rm, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import * as z from 'zod'
import { entryAt } from '../base/paths.ts'
import { asRecord, isRecord, textOf } from '../../shared/json.ts'
import { errorText } from '../../shared/texts.ts'
import type { RestorePreview } from '../../shared/types.ts'
import { entryProblem, validateArchive } from './archiveCheck.ts'
import {
  BACKUP_FORMAT,
  backupConfiguration,
  BackupError,
  DATA_DIRS,
  DB_FILE,
  IDENTITY,
  isFile,
  machineHint,
  MANIFEST,
  PIECE_BYTES,
  randomId,
  STAGING_PREFIX,
} from './contents.ts'
import { cancelUnanswered } from './restore.ts'
import { adaptDatabase, checkDatabase } from './stagedDatabase.ts'

const MAX_RESTORE_BYTES = 20 * 1024 ** 3
const MAX_MANIFEST_BYTES = 1024 ** 2
const SYNCED_AT_ONCE = 20

/**
 * Unpacks a backup beside the live data, makes it fit this computer, and tells the user what is in it. Whoever picked one
 * before can't answer for it any more: the window was loaded anew.
 */
export async function inspectAndStage(
  archivePath: string,
  { maxBytes = MAX_RESTORE_BYTES }: { readonly maxBytes?: number } = {},
): Promise<RestorePreview> {
  const { userDataDir, appVersion } = backupConfiguration()
  cancelUnanswered()
  const stagingId = randomId()
  const staging = join(userDataDir, `${STAGING_PREFIX}${stagingId}`)
  try {
    const sizeBytes = await unpack(resolve(archivePath), staging, maxBytes)
    const manifest = readManifest(join(staging, MANIFEST))
    const database = join(staging, DB_FILE)
    if (!isFile(database)) throw new BackupError('The backup does not contain a database.')
    const counts = await checkDatabase(database)
    const identity = await checkIdentity(join(staging, IDENTITY))
    const { removedDevices, missingProjects } = adaptDatabase(database, {
      data: { from: manifest.userDataDir, to: userDataDir },
      home: { from: manifest.homeDir, to: homedir() },
      keepDevices: identity === 'accepted',
    })
    await reachDisk(staging)
    const sameMachine = manifest.machineHint === machineHint()
    const { createdAt, platform } = manifest
    return {
      stagingId,
      createdAt,
      appVersion: manifest.appVersion,
      platform,
      sameMachine,
      counts,
      sizeBytes,
      warnings: [
        ...(compareVersions(manifest.appVersion, appVersion) > 0
          ? [
              `This backup was made by a newer kIVO (${manifest.appVersion}) than the one running (${appVersion}). Some data may not be read correctly.`,
            ]
          : []),
        ...(sameMachine
          ? []
          : [
              'This backup was made on another computer or by another user. The OpenRouter key and MCP credentials are encrypted for the original computer and may need to be re-entered; subscription logins may need to be repeated.',
            ]),
        ...(missingProjects.length > 0
          ? [
              `Missing project folders: ${missingProjects.join(', ')}. Their tasks can go on once you have copied them there.`,
            ]
          : []),
        ...(identity === 'dropped' || removedDevices > 0
          ? [
              'Remote access pairing cannot be restored on this computer. Paired mobile devices were removed; pair them again after the restore.',
            ]
          : []),
      ],
    }
  } catch (error) {
    // What is left goes with the next start. It must not hide what went wrong.
    await rm(staging, { recursive: true, force: true, maxRetries: 10 }).catch((left: unknown) =>
      console.error(`Could not remove ${staging}`, left),
    )
    throw error instanceof BackupError ? error : new BackupError(`This backup cannot be restored: ${errorText(error)}`)
  }
}

/** Gives the size of the archive. */
async function unpack(file: string, staging: string, maxBytes: number): Promise<number> {
  const found = await stat(file).catch(() => undefined)
  if (!found) throw new BackupError('The backup file does not exist.')
  if (!found.isFile()) throw new BackupError('The backup file is not a regular file.')
  await validateArchive(file, maxBytes)
  await mkdir(staging, { mode: 0o700 })
  const { extract } = await import('tar')
  let failure: unknown
  await extract({
    file,
    cwd: staging,
    maxReadSize: PIECE_BYTES,
    preserveOwner: false,
    // The file may have changed since it was checked. After a failure the rest is only passed over.
    filter: (path, entry) => failure === undefined && 'type' in entry && entryProblem(path, entry.type) === undefined,
    // In strict mode the first failure would end the wait while other files are still being written.
    onwarn: (_code, message, data) => {
      failure ??= data instanceof Error ? data : message
    },
  }).catch((error: unknown) => {
    failure ??= error
  })
  if (failure !== undefined) {
    throw new BackupError(`The backup archive could not be extracted (${errorText(failure).replace(/\.$/, '')}).`)
  }
  for (const name of DATA_DIRS) {
    if (entryAt(join(staging, name))?.isDirectory() === false) {
      throw new BackupError(`The backup was rejected because ${name} is not a folder.`)
    }
  }
  return found.size
}

const manifestSchema = z.object({
  createdAt: z.number().catch(0),
  appVersion: z.string().catch('unknown'),
  platform: z.string().catch('unknown'),
  machineHint: z.string().catch(''),
  userDataDir: z.string().catch(''),
  /** Older backups don't tell it. */
  homeDir: z.string().catch(''),
})

function readManifest(file: string): z.infer<typeof manifestSchema> {
  const found = entryAt(file)
  if (!found?.isFile()) throw new BackupError('The file is not an kIVO backup (manifest.json is missing).')
  if (found.size > MAX_MANIFEST_BYTES) throw new BackupError('The backup manifest is too large.')
  let manifest: unknown
  try {
    manifest = JSON.parse(readFileSync(file, 'utf8'))
  } catch {
    throw new BackupError('The backup manifest is not valid JSON.')
  }
  if (!isRecord(manifest) || manifest['format'] !== BACKUP_FORMAT) {
    throw new BackupError('The file is not an kIVO backup.')
  }
  const { version = 'unknown' } = manifest
  if (version !== 1) {
    throw new BackupError(`Unsupported backup version ${String(version)}. Update kIVO to restore it.`)
  }
  return manifestSchema.parse(manifest)
}

/** Another computer's identity can't be read here, and then it must not be restored either. */
async function checkIdentity(file: string): Promise<'accepted' | 'dropped' | 'absent'> {
  if (!isFile(file)) return 'absent'
  try {
    const identity = asRecord(JSON.parse(await backupConfiguration().decrypt(readFileSync(file))))
    if (['deviceId', 'publicKey', 'privateKey'].every((name) => textOf(identity[name]))) return 'accepted'
  } catch {
    // Told to the user as a warning.
  }
  rmSync(file)
  return 'dropped'
}

/** The next start replaces the live data by these files, so they must outlast a power failure by then. */
async function reachDisk(folder: string): Promise<void> {
  const reach = async (name: string): Promise<void> => {
    const file = await open(join(folder, name), 'r')
    await file.sync().finally(() => file.close())
  }
  const names = [...(await readdir(folder, { recursive: true })), '.']
  // An agent program's folder has thousands, and a disk writes several at once as quickly as one.
  for (let at = 0; at < names.length; at += SYNCED_AT_ONCE) {
    await Promise.all(names.slice(at, at + SYNCED_AT_ONCE).map(reach))
  }
}

/** Below 0, 0 or above 0. What follows a "-" doesn't count. */
export function compareVersions(a: string, b: string): number {
  const numbers = (version: string): readonly number[] =>
    (version.split('-')[0] ?? '').split('.').map((part) => Number.parseInt(part, 10) || 0)
  const [left, right] = [numbers(a), numbers(b)]
  const length = Math.max(left.length, right.length)
  const differences = Array.from({ length }, (_, index) => (left[index] ?? 0) - (right[index] ?? 0))
  return Math.sign(differences.find((difference) => difference !== 0) ?? 0)
}
