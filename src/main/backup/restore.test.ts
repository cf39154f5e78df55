/*
 * Exercises backup and restore on real folders, archives and SQLite files, from packing through
 * staging to the exchange of files at the next start. Staging, requesting and cancelling take the
 * data folder from the configuration set by runIn, so it must be called first, while
 * applyPendingRestore gets the folder as an argument. Where a test uses a real database, it closes
 * it before the exchange and opens it again with initDb to look at the result. The tests of
 * interrupted and repeated restores get by with short texts as files, since only the place of each
 * file counts there.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import { chmodSync, cpSync, mkdirSync, readdirSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { create } from 'tar'
import { beforeEach, expect, it, vi } from 'vitest'
import { newProject, useDatabase } from '../../../tests/support/database.ts'
import { makeProgram } from '../../../tests/support/program.ts'
import { type Files, makeFolder } from '../../../tests/support/repos.ts'
import { setting, writeSetting } from '../db/settings.ts'
import { getDb, initDb } from '../db/open.ts'
import { createTask, getTask, savedRequest, saveRequest, updateTask } from '../db/tasks.ts'
import { configureSubscriptions, storedAccounts } from '../accounts/store.ts'
import { budget, reserve, settle } from '../openrouter/ledger.ts'
import { createBackup } from './archive.ts'
import { entryProblem } from './archiveCheck.ts'
import { configureBackup } from './contents.ts'
import { compareVersions, inspectAndStage } from './inspect.ts'
import {
  applyPendingRestore,
  cancelRestore,
  cancelUnanswered,
  requestRestore,
  sweepBackupLeftovers,
} from './restore.ts'

const userData = useDatabase()

beforeEach(() => {
  // Failed restores report on console.error and finished ones on console.info, which would clutter
  // the test output.
  vi.spyOn(console, 'error').mockReturnValue()
  vi.spyOn(console, 'info').mockReturnValue()
})

function stagedIn(folder: string): readonly string[] {
  return readdirSync(folder).filter((name) => name.startsWith('.restore-staging-'))
}

/** As if the application ran with this folder. */
function runIn(folder: string, decrypt: () => string = () => '{}'): void {
  configureSubscriptions(join(folder, 'subscriptions'))
  // With the default decrypt an identity lacks deviceId, publicKey and privateKey, so staging
  // would drop it just as if it could not be decrypted.
  configureBackup({ userDataDir: folder, appVersion: '1.9.3', decrypt })
}

it('moves all data to another computer', async () => {
  const old = userData()
  runIn(old)
  mkdirSync(join(old, 'attachments/a'), { recursive: true })
  mkdirSync(join(old, 'subscriptions/claude/one'), { recursive: true })
  const attachment = { id: 'x', name: 'a.txt', path: join(old, 'attachments/a/x.txt'), mimeType: 'text/plain', size: 3 }
  writeFileSync(attachment.path, 'abc')
  writeFileSync(join(old, 'remote-identity.enc'), 'unreadable elsewhere')
  // This path begins with the same characters as the old data folder but lies outside it.
  // Replacing a mere text prefix would wrongly change it, so it must come through as it is.
  const elsewhere = { ...attachment, path: `${old}-other/y.txt` }
  const attachments = [attachment, elsewhere].map((file) => ({ ...file, createdAt: 1 }))
  const { id } = createTask({ projectId: newProject().id, title: 'Task', description: '' })
  updateTask(id, { attachments })
  // The old folder appears twice: in a sentence, which has to stay word for word, and as an image
  // path, which has to follow the data to its new place.
  saveRequest(id, { said: [{ text: `${old}//x is missing`, images: [attachment.path] }] })
  const account = { provider: 'claude', label: null, addedAt: 1 }
  // The account "one" keeps its logins inside the data folder and moves along with it. "stray"
  // points outside and is expected to be gone after the restore.
  writeSetting('subscriptions.accounts', {
    accounts: [
      { ...account, id: 'one', configDir: join(old, 'subscriptions/claude/one') },
      { ...account, id: 'stray', configDir: '/home' },
    ],
    active: { claude: 'one' },
  })
  // A reply was being written in that moment.
  writeSetting('plantedSettings', { atWork: { '/projects/demo': { '/projects/demo': '1-1' } }, left: ['mark'] })
  getDb().exec(
    "INSERT INTO remote_devices (id, name, can_read, can_control, created_at) VALUES ('d', 'Phone', 1, 1, 1)",
  )
  const { path, sizeBytes } = await createBackup(join(makeFolder(), 'b.tar.gz'))
  getDb().close()

  // The new computer already has data of its own, which must end up in the folder set aside and
  // not be mixed with the restored files.
  const data = makeFolder({ 'kivo.db-wal': 'stale log', 'attachments/mine.txt': 'mine' })
  initDb(data).close()
  // A throwing decrypt is what makes checkIdentity delete the staged identity and answer
  // "dropped". From that follow the pairing warning and the empty remote_devices table checked
  // below.
  runIn(data, () => {
    throw new Error('Not an encrypted text')
  })
  // Each inspection begins with cancelUnanswered, so the second removes what the first has staged.
  // Only one staging folder is left, and the first id is of no use any more.
  const outdated = await inspectAndStage(path)
  const cancelled = await inspectAndStage(path)
  expect(stagedIn(data)).toEqual([`.restore-staging-${cancelled.stagingId}`])
  cancelRestore(cancelled.stagingId)
  expect(stagedIn(data)).toEqual([])
  const preview = await inspectAndStage(path)
  expect(preview).toMatchObject({
    appVersion: '1.9.3',
    platform: process.platform,
    sameMachine: true,
    counts: { projects: 1, tasks: 1, chatMessages: 0 },
    sizeBytes,
    warnings: [
      expect.stringMatching(/^Missing project folders: \/projects\/demo\. /),
      expect.stringMatching(/^Remote access pairing cannot be restored/),
    ],
  })
  expect(() => requestRestore(outdated.stagingId)).toThrow('The staged backup is gone. Choose the backup file again.')
  // The id becomes part of a path, so anything but 16 hexadecimal digits is refused before the
  // file system is touched.
  expect(() => requestRestore('../../etc')).toThrow('Invalid restore id.')
  // From here on the marker names this staging folder. Neither cancelling, nor a closing window,
  // nor the sweep may remove it, or the next start would find nothing to restore.
  requestRestore(preview.stagingId)
  cancelRestore(preview.stagingId)
  // The window closes before the application starts anew.
  cancelUnanswered()
  sweepBackupLeftovers(data)

  const outcome = applyPendingRestore(data)
  const aside = outcome.status === 'applied' ? outcome.preRestoreDir : ''
  expect(readFileSync(join(aside, 'attachments/mine.txt'), 'utf8')).toBe('mine')
  expect(statSync(aside).mode & 0o777).toBe(0o700)
  // Removing the marker ended the restore, so another start must leave the restored data alone.
  expect(applyPendingRestore(data)).toEqual({ status: 'none' })
  initDb(data)
  const restored = getTask(id).attachments.map((file) => file.path)
  expect(restored).toEqual([join(data, 'attachments/a/x.txt'), elsewhere.path])
  expect(readFileSync(restored[0] ?? '', 'utf8')).toBe('abc')
  expect(savedRequest(id)).toEqual({ said: [{ text: `${old}//x is missing`, images: [restored[0]] }] })
  expect(storedAccounts()).toEqual([
    expect.objectContaining({ id: 'one', configDir: join(data, 'subscriptions/claude/one') }),
  ])
  expect(setting('subscriptions.accounts', {})).toMatchObject({ active: { claude: 'one' } })
  expect(setting('plantedSettings', {})).toEqual({ atWork: {}, left: ['mark'] })
  expect(getDb().prepare('SELECT * FROM remote_devices').all()).toEqual([])
  // Neither a staging folder nor an identity file may remain: the staged identity was deleted
  // during inspection, and this computer had none.
  expect(readdirSync(data).filter((name) => name.startsWith('.') || name.startsWith('remote'))).toEqual([])
})

it('forgets no spending on hosted models with what an older backup brings back', async () => {
  const data = userData()
  runIn(data)
  const units = 1_000_000_000
  // The backup will hold this reservation as still open, although it is settled right after.
  // Restoring must not bring it back as a second pending request.
  const early = reserve('m', 'key', units)
  const { path } = await createBackup(join(makeFolder(), 'b.tar.gz'))
  settle(early, 2)
  settle(reserve('m', 'key', units), 3)
  reserve('m', 'key', 5 * units)
  const { stagingId } = await inspectAndStage(path)
  // Spent after staging and before the restore. It counts only because keepSpending runs when the
  // restore is applied, not when the backup is inspected.
  settle(reserve('m', 'key', units), 4)
  requestRestore(stagingId)
  getDb().close()
  expect(applyPendingRestore(data).status).toBe('applied')
  initDb(data)
  // Settled are 2 + 3 + 4 = 9, and the reservation of 5 is still open. The backup alone knew of a
  // single open reservation of 1.
  expect(budget()).toMatchObject({ spentUsd: 9, reservedUsd: 5, pendingRequests: 1 })
})

it('accepts only what a backup can hold', () => {
  // Path, entry type and expected problem, where undefined means accepted. A known name is not
  // enough: kivo.db has to be a file and attachments a folder.
  const cases: readonly (readonly [string, string, string | undefined])[] = [
    ['./', 'Directory', undefined],
    ['./attachments/a/b.png', 'File', undefined],
    ['kivo.db', 'File', undefined],
    ['a\0b', 'File', 'an entry with an invalid path'],
    ['/etc/x', 'File', 'an absolute path (/etc/x)'],
    ['C:x', 'File', 'an absolute path (C:x)'],
    ['attachments\\x', 'File', 'a path with backslashes (attachments\\x)'],
    ['attachments/../../x', 'File', 'a path outside the archive (attachments/../../x)'],
    ['attachments/x', 'SymbolicLink', 'an unsupported entry type SymbolicLink (attachments/x)'],
    ['notes.txt', 'File', 'an unexpected item (notes.txt)'],
    ['kivo.db/x', 'File', 'an unexpected item (kivo.db/x)'],
    ['kivo.db', 'Directory', 'an unexpected item (kivo.db)'],
    ['attachments', 'File', 'an unexpected item (attachments is not a folder)'],
  ]
  for (const [path, type, problem] of cases) expect(entryProblem(path, type)).toBe(problem)
})

it('refuses what is no backup of ours, and keeps nothing of it', async () => {
  const data = makeFolder()
  runIn(data)
  // The callback runs after the files are written and before they are packed, so that SQLite can
  // put a database into the folder.
  const pack = (files: Files, add: (folder: string) => void = () => undefined): string => {
    const folder = makeFolder(files)
    add(folder)
    const archive = join(makeFolder(), 'b.tar.gz')
    execFileSync('tar', ['czf', archive, '-C', folder, '.'])
    return archive
  }
  // Format and version are all that a manifest must have, as the schema has a fallback for each
  // other field. The given fields come last and so can replace the version.
  const manifest = (fields: object): string => JSON.stringify({ format: 'kivo-backup', version: 1, ...fields })
  // The cases follow the order of the checks in inspectAndStage: each one passes those before it
  // and fails at the next. Messages that end in an open bracket go on with the error's own words,
  // and toThrow is content with a part.
  const cases: readonly (readonly [string, string])[] = [
    [join(data, 'gone'), 'The backup file does not exist.'],
    [data, 'The backup file is not a regular file.'],
    [join(makeFolder({ b: 'no archive at all' }), 'b'), 'The file is not a valid backup archive ('],
    [pack({ 'notes.txt': '' }), 'The backup was rejected because it contains an unexpected item (notes.txt).'],
    [pack({ 'kivo.db': '' }), 'The file is not an kIVO backup (manifest.json is missing).'],
    [pack({ 'manifest.json': '{' }), 'The backup manifest is not valid JSON.'],
    [pack({ 'manifest.json': '{}' }), 'The file is not an kIVO backup.'],
    [pack({ 'manifest.json': manifest({ version: 2 }) }), 'Unsupported backup version 2. Update kIVO to restore it.'],
    [pack({ 'manifest.json': manifest({}) }), 'The backup does not contain a database.'],
    [pack({ 'manifest.json': manifest({}), 'kivo.db': 'text' }), 'The database in the backup is damaged ('],
    [
      pack({ 'manifest.json': manifest({}) }, (folder) => {
        new Database(join(folder, 'kivo.db')).exec('CREATE TABLE notes (text)').close()
      }),
      'The database in the backup is not an kIVO database.',
    ],
    [
      pack({ 'manifest.json': manifest({}) }, (folder) => {
        // The two tables get this file past the check at which the case above fails, so that the
        // version number is what decides.
        const newer = 'CREATE TABLE projects (id); CREATE TABLE tasks (id); PRAGMA user_version = 7'
        new Database(join(folder, 'kivo.db')).exec(newer).close()
      }),
      'The database in the backup was written by a newer kIVO.',
    ],
  ]
  // One after the other, because each inspection removes the staging folders of others that nobody
  // has requested.
  for (const [archive, message] of cases) await expect(inspectAndStage(archive)).rejects.toThrow(message)

  // A package manager has put another Node in the place of ours, which can't load our SQLite.
  const other = makeFolder({
    node: `#!/bin/sh\nexec '${process.execPath}' -r "$0.cjs" "$@"\n`,
    'node.cjs': "Object.defineProperty(process, 'versions', { value: { modules: '1' } })",
  })
  // The script passes its arguments to the real Node and makes it load node.cjs first, which
  // claims module version 1. It has to be executable to be started in Node's place.
  chmodSync(join(other, 'node'), 0o755)
  const { execPath } = process
  process.execPath = join(other, 'node')
  // The last archive gets as far as the database check. With the usual Node it was refused as too
  // new, so the other message shows that the mismatch is noticed first.
  await expect(inspectAndStage(cases.at(-1)![0])).rejects.toThrow('Node has been updated since kIVO was started.')
  // Put back because the test with the kills starts its program through process.execPath.
  process.execPath = execPath

  // The first file can't be written, while many others are on their way.
  const files = Array.from({ length: 40 }, (_, at) => [`attachments/${at}/x`, 'x'.repeat(60_000)])
  const unwritable = join(makeFolder(), 'b.tar.gz')
  // Renames the entry only inside the archive. The path still lies below attachments and passes
  // the check, but 300 characters are more than common file systems allow for a name, so writing
  // it fails.
  const onWriteEntry = (entry: { path: string }): void => {
    if (entry.path === 'attachments/0/x') entry.path = `attachments/0/${'x'.repeat(300)}`
  }
  const cwd = makeFolder(Object.fromEntries(files) as Files)
  await create({ file: unwritable, cwd, gzip: true, onWriteEntry }, ['attachments'])
  await expect(inspectAndStage(unwritable)).rejects.toThrow('could not be extracted (Name too long')

  const large = pack({ 'attachments/x': 'x'.repeat(100) })
  // One byte over the limit: the content has 100 bytes, and 99 are allowed.
  await expect(inspectAndStage(large, { maxBytes: 99 })).rejects.toThrow('(100 bytes uncompressed)')
  // Holds for all refusals above: either the staging folder was not made yet, or inspectAndStage
  // removed it after the failure.
  expect(readdirSync(data)).toEqual([])
})

// Parts are compared as numbers, so 10 is above 9. The text after "-" is cut off, and missing
// parts count as 0: "1" against "1.0.1" differs first in the third part, 0 - 1 = -1.
it.each([
  ['1.10.0', '1.9.3', 1],
  ['2.0.0-beta', '2.0.0', 0],
  ['1', '1.0.1', -1],
])('compares version %s with %s', (a, b, order) => {
  expect(compareVersions(a, b)).toBe(order)
})

/**
 * Old and new data differ in file names as well as in content. A leftover log, checkpoint or
 * attachment would therefore show up when the folder is compared as a whole.
 */
const OLD = {
  'kivo.db': 'old',
  'kivo.db-wal': 'old log',
  'attachments/a': 'old',
  'checkpoints/c': 'old',
  'remote-identity.enc': 'old',
}
const NEW = { 'kivo.db': 'new', 'attachments/b': 'new', 'subscriptions/s': 'new', 'remote-identity.enc': 'new' }
const STAGING_ID = '0123456789abcdef'

/** A data folder in which a restore was requested and nothing has moved yet. */
function requested(): string {
  const staged = Object.entries(NEW).map(([path, text]) => [`.restore-staging-${STAGING_ID}/${path}`, text])
  // The folder from 2020 is past the 30 days for which replaced data is kept. A successful restore
  // removes it, and a failed one must not.
  const folder = makeFolder({ ...OLD, 'pre-restore-20200101-000000/kivo.db': 'older', ...Object.fromEntries(staged) })
  runIn(folder)
  requestRestore(STAGING_ID)
  return folder
}

/**
 * Leaves out only the folders with replaced data, so a remaining marker, temporary file or staged
 * file makes a comparison with OLD or NEW fail.
 */
function contents(folder: string): Files {
  const files = readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter((path) => !path.startsWith('pre-restore-') && statSync(join(folder, path)).isFile())
    .map((path) => [path, readFileSync(join(folder, path), 'utf8')])
  return Object.fromEntries(files) as Files
}

it('survives being killed at every single move', async () => {
  // The second argument is the number of moves that succeed before the program kills itself: with
  // 0 it dies before the first, with 3 after the third. SIGKILL leaves no chance to clean up.
  const { path, env } = await makeProgram(`
    import { renameSync } from 'node:fs'
    import { applyPendingRestore } from './src/main/backup/restore.ts'
    let left = Number(process.argv[3])
    applyPendingRestore(process.argv[2], (from, to) => {
      if (left-- === 0) process.kill(process.pid, 'SIGKILL')
      renameSync(from, to)
    })`)
  const refuse = (): never => {
    throw new Error('No space')
  }
  // Checkpoints are set aside like the rest, but deleted once the restore is final.
  const { 'checkpoints/c': _, ...keptAside } = OLD
  let moves = 0
  for (; ; moves += 1) {
    const folder = requested()
    // No signal means that the program got through with fewer moves than it was allowed, so every
    // point of interruption has been tried.
    if (spawnSync(process.execPath, [path, folder, String(moves)], { env }).signal === null) break
    // The copy lets both continuations, finishing and undoing, start from the same interrupted
    // state.
    const other = makeFolder()
    cpSync(folder, other, { recursive: true })

    // One start finishes what was begun, and the old data is still there.
    const outcome = applyPendingRestore(folder)
    expect(outcome.status).toBe('applied')
    // A kill at the first move leaves the new marker under its temporary name, which only the
    // sweep removes.
    sweepBackupLeftovers(folder)
    expect(contents(folder)).toEqual(NEW)
    expect(contents(outcome.status === 'applied' ? outcome.preRestoreDir : '')).toEqual(keptAside)
    // The folder from 2020 has expired, and the second start went on with the folder named in the
    // marker instead of making another.
    expect(readdirSync(folder).filter((name) => name.startsWith('pre-restore-'))).toHaveLength(1)

    // Another can't move anything, which stops the application once something has moved. The next one fails only once
    // and undoes what was begun.
    if (moves > 1) expect(() => applyPendingRestore(other, refuse)).toThrow('the next start tries again')
    let failures = 0
    // Counts the calls and refuses only the first. That one stops moveForward, and the following
    // ones let moveBack return each file.
    const undone = applyPendingRestore(other, (from, to) => ((failures += 1) === 1 ? refuse() : renameSync(from, to)))
    sweepBackupLeftovers(other)
    expect(undone.status).toBe('failed')
    expect(contents(other)).toEqual(OLD)
    expect(readdirSync(other).filter((name) => name.startsWith('pre-restore-'))).toEqual([
      'pre-restore-20200101-000000',
    ])
  }
  // One move for the marker, five to set aside the database, its log, attachments, checkpoints and
  // identity, and four to bring in the database, attachments, subscriptions and identity.
  expect(moves).toBe(10)
})

it('keeps the data from before the first of several restores', () => {
  const folder = requested()
  const first = applyPendingRestore(folder)
  // The first restore has discarded its staging folder, so it is made again under the same id.
  mkdirSync(join(folder, `.restore-staging-${STAGING_ID}`))
  writeFileSync(join(folder, `.restore-staging-${STAGING_ID}/kivo.db`), 'another backup')
  requestRestore(STAGING_ID)
  expect(applyPendingRestore(folder).status).toBe('applied')
  expect(contents(folder)['kivo.db']).toBe('another backup')
  // Both restores may fall into the same second. planMoves then adds a number to the folder's
  // name, so the data set aside first isn't overwritten.
  expect(contents(first.status === 'applied' ? first.preRestoreDir : '')['kivo.db']).toBe('old')
})

it('starts on the old data when the staged backup has gone', () => {
  // The name doesn't fit the pattern for staging folders, so readMarker ignores the marker and the
  // path is never followed. The comparison below also shows that the marker itself is gone.
  const folder = makeFolder({ ...OLD, 'restore-pending.json': '{"stagingDir":"../elsewhere"}' })
  expect(applyPendingRestore(folder)).toEqual({ status: 'failed', error: 'The staged backup is missing.' })
  expect(contents(folder)).toEqual(OLD)
})
