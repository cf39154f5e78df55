/*
 * Runs real backups of a temporary user-data folder and looks at what is on disk afterwards: the
 * members of the archive, the copied database, and what remains after success, cancellation,
 * failure or a kill. Configuration and the running backup are module state, so a backup needs
 * configure() first and only one can run at a time. The kill needs a process of its own, which the
 * test starts with a small program.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import Database from 'better-sqlite3'
import { expect, it } from 'vitest'
import { newProject, useDatabase } from '../../../tests/support/database.ts'
import { makeProgram } from '../../../tests/support/program.ts'
import { makeFolder } from '../../../tests/support/repos.ts'
import { writeSetting } from '../db/settings.ts'
import { backupPath, cancelBackup, createBackup, defaultBackupName } from './archive.ts'
import { configureBackup } from './contents.ts'
import { sweepBackupLeftovers } from './restore.ts'

const userData = useDatabase()

function configure(): string {
  configureBackup({ userDataDir: userData(), appVersion: '1.2.3', decrypt: () => '' })
  return userData()
}

it('archives everything while the application goes on writing', async () => {
  const folder = configure()
  newProject()
  mkdirSync(join(folder, 'attachments/task'), { recursive: true })
  writeFileSync(join(folder, 'attachments/task/a.png'), 'picture')
  // Locks are left out whatever the case of their ending. The name with a backslash is skipped
  // too, since entryProblem would make a restore refuse the whole archive for it.
  writeFileSync(join(folder, 'attachments/task/state.LOCK'), '')
  writeFileSync(join(folder, 'attachments/task/no\\restore takes this'), '')
  // A link is neither a file nor a folder to copyTree, so nothing of its target gets into the
  // archive.
  symlinkSync('/etc', join(folder, 'attachments/link'))
  writeFileSync(join(folder, 'remote-identity.enc'), 'identity')
  // Makes the database copy take several steps: with pages of 4096 bytes, 10 MB are about 2,440
  // pages, or five steps of 500. The writer below gets its turns between them.
  writeSetting('bulk', 'x'.repeat(10e6))

  const out = makeFolder()
  const dest = join(out, 'backup.tar.gz')
  let writes = 0
  const writer = setInterval(() => writeSetting(`write ${(writes += 1)}`, 'y'.repeat(10_000)), 0)
  const backup = createBackup(dest)
  // The first call has set its running state before it returned its promise, so a second one in
  // the same turn is already refused.
  await expect(createBackup(join(out, 'second.tar.gz'))).rejects.toThrow('A backup is already being created.')
  const result = await backup
  clearInterval(writer)
  expect(writes).toBeGreaterThan(3)

  expect(result).toMatchObject({ path: dest, sizeBytes: statSync(dest).size })
  expect(statSync(dest).mode & 0o777).toBe(0o600)
  expect(readdirSync(out)).toEqual(['backup.tar.gz'])
  // The working folder's name starts with a dot; none may remain.
  expect(readdirSync(folder).filter((name) => name.startsWith('.'))).toEqual([])
  const members = execFileSync('tar', ['tzf', dest], { encoding: 'utf8' }).trim().split('\n')
  // The order matters here: tar is read from front to back, so the manifest is at hand before the
  // large members.
  expect(members[0]).toBe('manifest.json')
  expect(members.toSorted()).toEqual([
    'attachments/',
    'attachments/task/',
    'attachments/task/a.png',
    'kivo.db',
    'manifest.json',
    'remote-identity.enc',
  ])

  execFileSync('tar', ['xzf', dest, '-C', out])
  expect(JSON.parse(readFileSync(join(out, 'manifest.json'), 'utf8'))).toMatchObject({
    format: 'kivo-backup',
    version: 1,
    appVersion: '1.2.3',
    dbUserVersion: 1,
    counts: { projects: 1, tasks: 0, chatMessages: 0 },
    entries: ['kivo.db', 'attachments', 'remote-identity.enc'],
    userDataDir: folder,
  })
  const db = new Database(join(out, 'kivo.db'), { readonly: true })
  expect(db.pragma('integrity_check', { simple: true })).toBe('ok')
  // In this mode the database needs no log file beside it, and the archive holds none.
  expect(db.pragma('journal_mode', { simple: true })).toBe('delete')
  db.close()
})

it('leaves nothing behind when it fails or the application quits', async () => {
  const folder = configure()
  mkdirSync(join(folder, 'attachments'))
  // Does not compress, so that the archive takes its time.
  execFileSync('sh', ['-c', 'head -c 20000000 /dev/urandom > "$0"', join(folder, 'attachments/large')])
  // The folder is not empty, so renaming a finished archive onto it must fail.
  const out = makeFolder({ 'backup.tgz': 'older backup', 'folder/file': '' })

  const backup = createBackup(join(out, 'backup.tgz'))
  // Attached before the cancellation, so that the rejection is handled when it comes.
  const stopped = expect(backup).rejects.toThrow('Backup failed: ')
  while (!existsSync(join(out, 'backup.tgz.partial'))) await new Promise(setImmediate)
  await cancelBackup()
  // Checked before the backup's own promise is awaited: cancelBackup itself must wait until the
  // cleanup is done.
  expect(readdirSync(out).toSorted()).toEqual(['backup.tgz', 'folder'])
  await stopped

  await expect(createBackup(join(out, 'folder'))).rejects.toThrow('Backup failed: ')
  expect(readdirSync(out).toSorted()).toEqual(['backup.tgz', 'folder'])
  // Both attempts wrote to a ".partial" file, and only the final rename could have replaced this
  // one.
  expect(readFileSync(join(out, 'backup.tgz'), 'utf8')).toBe('older backup')
  expect(readdirSync(folder).filter((name) => name.startsWith('.'))).toEqual([])
})

it('leaves nothing behind after the next start when the core is killed', async () => {
  const out = makeFolder({ 'backup.tgz': 'older backup' })
  const data = makeFolder()
  mkdirSync(join(data, 'attachments'))
  execFileSync('sh', ['-c', 'head -c 20000000 /dev/urandom > "$0"', join(data, 'attachments/large')])
  const { path, env } = await makeProgram(`
    import { existsSync } from 'node:fs'
    import { createBackup } from './src/main/backup/archive.ts'
    import { configureBackup } from './src/main/backup/contents.ts'
    import { initDb } from './src/main/db/open.ts'
    const [userDataDir, dest] = process.argv.slice(2)
    initDb(userDataDir)
    configureBackup({ userDataDir, appVersion: '1', decrypt: () => '' })
    void createBackup(dest)
    setInterval(() => existsSync(dest + '.partial') && process.kill(process.pid, 'SIGKILL'), 1)`)
  // SIGKILL lets no catch or finally block run, so the partial archive and the working folder both
  // stay.
  expect(spawnSync(process.execPath, [path, data, join(out, 'backup.tgz')], { env }).signal).toBe('SIGKILL')
  expect(readdirSync(out)).toEqual(['backup.tgz', 'backup.tgz.partial'])
  // Only the data folder is passed. The partial archive lies elsewhere, and its path is in the
  // note that writeBackup put into the working folder before opening it.
  sweepBackupLeftovers(data)
  expect(readdirSync(out)).toEqual(['backup.tgz'])
  expect(readdirSync(data).filter((name) => name.startsWith('.'))).toEqual([])
})

it('names the file', () => {
  // Months count from 0, so 1 is February. The seconds are cut off the timestamp.
  expect(defaultBackupName(new Date(2025, 1, 3, 9, 5))).toBe('kivo-backup-20250203-0905.tar.gz')
  // "b.gz" loses its ending before it gets the full one, and "b.TGZ" stays because case doesn't
  // matter.
  expect(['b', 'b.gz', 'b.TGZ', 'b.tar.gz'].map(backupPath)).toEqual(['b.tar.gz', 'b.tar.gz', 'b.TGZ', 'b.tar.gz'])
})
