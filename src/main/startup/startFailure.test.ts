/*
 * Provokes real start failures and checks the text that `startFailureText` makes of them. Each row
 * breaks a fresh folder in its own way, and the failure it throws is matched against what is wrong
 * and what helps. Such failures must also count as foreseen, while the last test shows one that
 * does not.
 */
import Database from 'better-sqlite3'
import { mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { makeFolder } from '../../../tests/support/repos.ts'
import { initAttachments } from '../attachments.ts'
import { takeInstance } from '../../platform/instance.ts'
import { getDb, initDb } from '../db/open.ts'
import { createProject, listProjects } from '../db/projects.ts'
import { isUnforeseen, startFailureText } from './startFailure.ts'

// `wrong` and `advice` are matched separately against the same text. Where a pattern has [^]*, it
// may run across line breaks.
test.each<[what: string, start: (folder: string) => void, wrong: RegExp, advice: RegExp]>([
  [
    'a damaged database',
    (folder) => {
      // Long enough to be read as a database, but without the header of one.
      writeFileSync(join(folder, 'kivo.db'), 'x'.repeat(9000))
      initDb(folder)
    },
    /^kIVO could not start\. Its database in FOLDER is damaged\./,
    /kivo\.db.* elsewhere and start again/,
  ],
  [
    'an entry that can not be read',
    (folder) => {
      initDb(folder)
      createProject('Shop', '/shop')
      // Not valid JSON, so the damage shows only when the projects are read.
      getDb().exec("UPDATE projects SET settings = 'oops'")
      listProjects()
    },
    /Its database in FOLDER holds an entry that can't be read\./,
    /elsewhere and start again/,
  ],
  [
    'the database of a newer version',
    (folder) => {
      // The first call makes a proper database, and the second meets the raised version.
      initDb(folder).exec('PRAGMA user_version = 99')
      initDb(folder)
    },
    /A newer kIVO has written this database[^]*FOLDER/,
    /Update kIVO and start again/,
  ],
  [
    'the database of another program',
    (folder) => {
      const db = new Database(join(folder, 'kivo.db'))
      db.exec('CREATE TABLE songs (title)')
      db.close()
      initDb(folder)
    },
    /belongs to another program[^]*FOLDER/,
    /Move it elsewhere and start again/,
  ],
  [
    'a database that can not be opened',
    (folder) => {
      // The link leads into a folder that does not exist, so SQLite can't create the file there.
      symlinkSync(join(folder, 'gone/kivo.db'), join(folder, 'kivo.db'))
      initDb(folder)
    },
    /It can't write to its data folder FOLDER\./,
    /writable for you, and start again/,
  ],
  [
    'a file in place of the folder',
    (folder) => {
      rmSync(folder, { recursive: true })
      writeFileSync(folder, '')
      // Even with `recursive`, this throws when a file has the folder's name.
      mkdirSync(folder, { recursive: true })
    },
    /FOLDER should be a folder, but is something else\./,
    /name another folder in KIVO_USER_DATA/,
  ],
  [
    'a file in place of a folder in it',
    (folder) => {
      writeFileSync(join(folder, 'attachments'), '')
      initAttachments(join(folder, 'attachments'))
    },
    /FOLDER\/attachments should be a folder, but is something else\./,
    /Move it elsewhere and start again/,
  ],
  [
    'a folder in place of the database',
    (folder) => {
      mkdirSync(join(folder, 'kivo.db'))
      initDb(folder)
    },
    /FOLDER\/kivo\.db should be a file, but is a folder\./,
    /Move it elsewhere and start again/,
  ],
  [
    'a strange file in place of the lock',
    (folder) => {
      writeFileSync(join(folder, 'instance.lock'), 'x'.repeat(9000))
      takeInstance(folder)
    },
    /FOLDER\/instance\.lock is not from kIVO\./,
    /Move it elsewhere and start again/,
  ],
  [
    'a full disk',
    () => {
      // Stands in for a full disk: a database of at most one page has no room for the tables. The
      // error knows nothing of the folder, so the message can only have it from the second
      // argument.
      const db = new Database(':memory:')
      db.pragma('max_page_count = 1')
      db.exec('CREATE TABLE a (b); CREATE TABLE c (d)')
    },
    /The disk that holds FOLDER is full\./,
    /Free some space and start again/,
  ],
])('%s: the message says what is wrong, where, and what helps', (_what, start, wrong, advice) => {
  // If `start` throws nothing, `failure` stays undefined and the expectations below have no
  // matching text.
  const folder = makeFolder()
  let failure: unknown
  try {
    start(folder)
  } catch (error) {
    failure = error
  }
  // The folder is a different one for each row, so its path is replaced by a fixed word before
  // matching.
  const text = startFailureText(failure, folder).replaceAll(folder, 'FOLDER')
  expect(text).toMatch(wrong)
  expect(text).toMatch(advice)
  expect(isUnforeseen(failure, folder)).toBe(false)
})

// The counterpart to the table: a plain programming error must not pass for a known problem.
test('a failure that nobody has foreseen is shown with its lines of code', () => {
  expect(isUnforeseen(new TypeError('x is not a function'), makeFolder())).toBe(true)
})
