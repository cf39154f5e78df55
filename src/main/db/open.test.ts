/*
 * Tests opening, migrating, committing and shrinking against a real database file in the folder
 * that useDatabase provides. Tests that check a start change the file through the open connection
 * or a second one, then close and open it again, and look at what the start made of it. To show
 * that a start changes nothing, they compare a dump of schema and rows, or the bytes of the file,
 * before and after.
 */
import Database from 'better-sqlite3'
import { readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { newProject, useDatabase } from '../../../tests/support/database.ts'
import { setting, writeSetting } from './settings.ts'
import { emit, subscribe } from '../events.ts'
import { listChatConversations } from './chatConversations.ts'
import { listChatMessages } from './chatMessages.ts'
import { getDb, giveBackRoom, initDb, sql, transaction } from './open.ts'
import { listProjects, removeProject } from './projects.ts'
import { createTask, listTasks } from './tasks.ts'

const folder = useDatabase()

/** The whole file as text: its shape, and what is in it. */
function contents(): string {
  const tables = getDb().prepare("SELECT name FROM sqlite_schema WHERE type = 'table' ORDER BY name").pluck().all()
  const rows = tables.map((name) =>
    getDb()
      .prepare(`SELECT * FROM "${String(name)}"`)
      .all(),
  )
  return JSON.stringify([getDb().prepare('SELECT type, name, sql FROM sqlite_schema').all(), rows])
}

/** Every column of every table. */
function columns(): readonly unknown[] {
  // Sorted by name, because ALTER TABLE puts added columns last: a migrated table may have another
  // column order than a new one.
  const all = `SELECT t.name || '.' || c.name FROM sqlite_schema t, pragma_table_info(t.name) c WHERE t.type = 'table'`
  return getDb().prepare(`${all} ORDER BY 1`).pluck().all()
}

function reopen(): void {
  // initDb also drops the prepared statements of the closed connection, so sql() prepares them
  // afresh for the new one.
  getDb().close()
  initDb(folder())
}

test('a new file has its final shape, and opening it again changes nothing', () => {
  // Indexes that SQLite makes itself for keys and unique columns have no sql, so they are left
  // out.
  const names = (type: string): unknown[] =>
    getDb().prepare('SELECT name FROM sqlite_schema WHERE type = ? AND sql IS NOT NULL').pluck().all(type)
  expect(names('table').filter((name) => name !== 'sqlite_sequence')).toHaveLength(16)
  expect(names('index')).toEqual(
    expect.arrayContaining(['chat_status', 'chat_conversation_sequence', 'chat_messages_project_conv']),
  )
  expect(getDb().pragma('user_version', { simple: true })).toBe(1)
  expect(getDb().pragma('journal_mode', { simple: true })).toBe('wal')
  newProject()
  const before = contents()
  reopen()
  expect(contents()).toBe(before)
})

test('brings a file of the first version up to date, once', () => {
  const wanted = columns()
  getDb().close()
  const old = new Database(join(folder(), 'kivo.db'))
  old.pragma('foreign_keys = OFF')
  old.exec(`
    DROP TABLE tasks; DROP TABLE chat_messages; DROP TABLE chat_conversations; PRAGMA user_version = 0;
    CREATE TABLE tasks (
      id TEXT PRIMARY KEY, project_id TEXT NOT NULL REFERENCES projects(id) ON DELETE CASCADE, title TEXT NOT NULL,
      description TEXT NOT NULL DEFAULT '', "column" TEXT NOT NULL, run_state TEXT NOT NULL DEFAULT 'idle',
      status_text TEXT, "order" INTEGER NOT NULL DEFAULT 0, branch TEXT, worktree_path TEXT, applied_commit TEXT,
      created_at INTEGER NOT NULL, updated_at INTEGER NOT NULL);
    CREATE TABLE chat_messages (
      id TEXT PRIMARY KEY, project_id TEXT NOT NULL REFERENCES projects(id) ON DELETE CASCADE,
      sequence INTEGER NOT NULL, role TEXT NOT NULL, content TEXT NOT NULL, status TEXT NOT NULL,
      provider TEXT NOT NULL, model TEXT NOT NULL, created_at INTEGER NOT NULL, updated_at INTEGER NOT NULL,
      activity TEXT NOT NULL, created_task_ids TEXT NOT NULL, error TEXT, revision INTEGER NOT NULL DEFAULT 0);
    CREATE UNIQUE INDEX chat_project_sequence ON chat_messages(project_id, sequence);
    INSERT INTO projects VALUES ('a', 'A', '/a', '{}', 1), ('b', 'B', '/b', '{}', 2);
    INSERT INTO tasks (id, project_id, title, "column", created_at, updated_at) VALUES
      ('older', 'a', 't', 'done', 3, 10), ('newer', 'a', 't', 'done', 2, 20), ('other', 'b', 't', 'done', 3, 15);
    INSERT INTO chat_messages VALUES
      ('m1', 'a', 1, 'user', '  ', 'completed', 'claude', 'm', 100, 100, '[]', '[]', NULL, 0),
      ('m2', 'a', 2, 'user', 'Fix  the' || char(10) || 'login', 'completed', 'claude', 'm', 200, 300, '[]', '[]', NULL, 0),
      ('m3', 'b', 1, 'assistant', 'Hello', 'completed', 'claude', 'm', 400, 400, '[]', '[]', NULL, 0);
  `)
  old.close()
  initDb(folder())

  expect(columns()).toEqual(wanted)
  expect(listProjects().map((project) => project.id)).toEqual(['a', 'b'])
  // Done tasks are numbered from 0 in each project, latest change first: 'newer' at 20 comes
  // before 'older' at 10, and 'other' starts at 0 again.
  expect(listTasks('a')).toMatchObject([
    { id: 'newer', order: 0, mode: 'implement', attachments: [], agentGuard: false },
    { id: 'older', order: 1 },
  ])
  expect(listTasks('b')).toMatchObject([{ id: 'other', order: 0 }])
  const [conversation] = listChatConversations('a')
  // m1 is blank, so the title comes from m2, with its double space and line break made single
  // spaces. The times are the earliest creation, 100, and the latest update, 300.
  expect(conversation).toMatchObject({ title: 'Fix the login', createdAt: 100, updatedAt: 300, messageCount: 2 })
  expect(listChatMessages('a', conversation!.id)).toMatchObject([{ id: 'm1', source: 'user' }, { id: 'm2' }])
  expect(listChatConversations('b')).toMatchObject([{ title: '', messageCount: 1 }])

  // Numbering again would now put 'older' first, 99 against 20. The user_version that the first
  // start set to 1 prevents it.
  sql(`UPDATE tasks SET updated_at = 99 WHERE id = 'older'`).run()
  const before = contents()
  reopen()
  expect(contents()).toBe(before)
})

test('clears what phones and requests of the last run left open', () => {
  const minutesAgo = (minutes: number): number => Date.now() - minutes * 60_000
  getDb().exec(`
    INSERT INTO remote_devices (id, name, can_read, can_control, public_key, paired_at, revoked_at, created_at) VALUES
      ('young', '', 1, 1, 'k', NULL, 1, ${minutesAgo(9)}), ('abandoned', '', 1, 1, 'k', NULL, 1, ${minutesAgo(11)}),
      ('paired', '', 1, 1, 'k', 1, NULL, 1);
    INSERT INTO remote_notifications VALUES ('old', '', '', '', '', 1), ('new', '', '', '', '', ${minutesAgo(1)});
    INSERT INTO remote_commands (command_id, device_id, op, params_hash, status, created_at)
      VALUES ('c', 'd', 'op', '', 'pending', 1);
    INSERT INTO openrouter_requests (id, credential_id, week_start, model, reserved_units, created_at)
      VALUES ('r', '', 0, 'm', 5, 1);
  `)
  reopen()
  // 'abandoned' was never paired and is 11 minutes old; 'young' at 9 minutes still stays.
  expect(sql('SELECT id FROM remote_devices ORDER BY id').pluck().all()).toEqual(['paired', 'young'])
  expect(sql('SELECT hint FROM remote_notifications').pluck().all()).toEqual(['new'])
  expect(sql('SELECT status, completed_at > 1 AS ended FROM remote_commands').get()).toEqual({
    status: 'interrupted',
    ended: 1,
  })
  // actual_units stays null: the start notes when the request ended, not what it used.
  expect(sql('SELECT finished_at > 1 AS ended, actual_units FROM openrouter_requests').get()).toEqual({
    ended: 1,
    actual_units: null,
  })
})

test('events of a transaction follow its commit; a rollback leaves neither rows nor events', () => {
  const seen: unknown[] = []
  // Each event is stored with the value that a subscriber reads on delivery: 5 from the outer
  // transaction, not the 6 that was rolled back.
  const end = subscribe((event) => seen.push([event.type, setting('value', 'unset')]))
  transaction(() => {
    writeSetting('value', 5)
    emit.taskRemoved('t', 'p')
    // The throw undoes the inner transaction alone; expect catches it, so the outer one goes on
    // and commits.
    expect(() =>
      transaction(() => {
        writeSetting('value', 6)
        emit.projectRemoved('p')
        throw new Error('inner')
      }),
    ).toThrow('inner')
    expect(seen).toEqual([])
  }, 'immediate')
  end()
  expect(seen).toEqual([['taskRemoved', 5]])
})

// Either table would be enough to take the file for ours, so the second case drops both.
test.each([
  ['a newer version', 'PRAGMA user_version = 7; ALTER TABLE tasks RENAME COLUMN title TO name', 'A newer kIVO'],
  ['another program', 'DROP TABLE projects; DROP TABLE chat_conversations', 'belongs to another program'],
])('leaves a database of %s as it is', (_whose, change, message) => {
  getDb().exec(`PRAGMA foreign_keys = OFF; ${change}`)
  // Closing the last connection writes the WAL into the main file, so the bytes read next include
  // the change.
  getDb().close()
  const file = join(folder(), 'kivo.db')
  const before = readFileSync(file)
  expect(() => initDb(folder())).toThrow(message)
  expect(readFileSync(file).equals(before)).toBe(true)
})

test.each(['this version', 'an earlier version'])('what is removed leaves the file of %s', async (whose) => {
  // In an existing file auto_vacuum changes from or to 0 only with a VACUUM. At 0, giveBackRoom
  // has to write the file anew instead of cutting it step by step.
  if (whose !== 'this version') getDb().exec('PRAGMA auto_vacuum = 0; VACUUM')
  const { id: projectId } = newProject()
  // Large enough that its pages alone exceed the limit below if they aren't given back.
  createTask({ projectId, title: 'Large', description: 'x'.repeat(2_000_000) })
  removeProject(projectId)
  await giveBackRoom()
  expect(statSync(join(folder(), 'kivo.db')).size).toBeLessThan(1_000_000)
})
