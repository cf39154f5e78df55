import type { Database } from 'better-sqlite3'
import { newId } from './ids.ts'
import { purgeRemoteRecords } from './remoteUpkeep.ts'
import { SCHEMA } from './schema.ts'
import { truncateTitle } from '../../shared/texts.ts'

/** What `user_version` tells of a file. New columns don't raise it: they are looked for. */
export const SCHEMA_VERSION = 1

const TASK_COLUMNS = [
  "attachments TEXT NOT NULL DEFAULT '[]'",
  'repo TEXT',
  'dispatch_plan TEXT',
  'parent_id TEXT',
  'skip_review INTEGER NOT NULL DEFAULT 0',
  'direct INTEGER NOT NULL DEFAULT 0',
  "mode TEXT NOT NULL DEFAULT 'implement'",
  'document_path TEXT',
  'agent_guard INTEGER NOT NULL DEFAULT 0',
  'needs_input_kind TEXT',
  'request TEXT',
  'at_work TEXT',
]

const CHAT_MESSAGE_COLUMNS = [
  'conversation_id TEXT',
  "source TEXT NOT NULL DEFAULT 'user'",
  'schedule_id TEXT',
  'approval_id TEXT',
  "mode TEXT NOT NULL DEFAULT 'consult'",
  "actions TEXT NOT NULL DEFAULT '[]'",
  "changes TEXT NOT NULL DEFAULT '[]'",
  'changes_truncated INTEGER NOT NULL DEFAULT 0',
  "checkpoints TEXT NOT NULL DEFAULT '[]'",
  'undone_at INTEGER',
  'undone_folder TEXT',
  "attachments TEXT NOT NULL DEFAULT '[]'",
]

const REMOTE_DEVICE_COLUMNS = [
  'public_key TEXT',
  'relay_url TEXT',
  'paired_at INTEGER',
  'last_seen_at INTEGER',
  'relay_revoke_pending INTEGER NOT NULL DEFAULT 0',
  'event_seq INTEGER NOT NULL DEFAULT 0',
]

/**
 * Gives a file of any version, also an empty one, its present shape. Each step looks for what is missing,
 * so that a start that was interrupted is completed by the next one.
 */
export function migrate(db: Database): void {
  const now = Date.now()
  db.exec(SCHEMA)
  addColumns(db, 'openrouter_requests', ['finished_at INTEGER'])
  addColumns(db, 'openrouter_sessions', ['messages TEXT', 'updated_at INTEGER'])
  db.prepare('UPDATE openrouter_requests SET finished_at = ? WHERE actual_units IS NULL AND finished_at IS NULL').run(
    now,
  )
  addColumns(db, 'tasks', TASK_COLUMNS)
  gatherWorkNotes(db)
  addColumns(db, 'chat_messages', CHAT_MESSAGE_COLUMNS)
  addColumns(db, 'chat_schedules', ['conversation_id TEXT'])
  addColumns(db, 'chat_approvals', ["held_back TEXT NOT NULL DEFAULT '[]'"])
  db.transaction(() => gatherConversations(db)).immediate()
  if (Number(db.pragma('user_version', { simple: true })) < 1) {
    db.transaction(() => numberDoneTasks(db)).immediate()
  }
  addColumns(db, 'runs', ['account_id TEXT'])
  addColumns(db, 'remote_devices', REMOTE_DEVICE_COLUMNS)
  purge(db, now)
}

function addColumns(db: Database, table: string, columns: readonly string[]): void {
  const present = new Set((db.pragma(`table_info(${table})`) as { name: string }[]).map((column) => column.name))
  for (const column of columns) {
    if (!present.has(column.split(' ')[0]!)) db.exec(`ALTER TABLE ${table} ADD COLUMN ${column}`)
  }
}

/** What is to be set right after a kill once stood in the request. */
function gatherWorkNotes(db: Database): void {
  const [worker, checks] = ['$.aroundWorker', '$.checking'].map((name) => `json_extract(request, '${name}')`)
  db.exec(`
    UPDATE tasks
    SET at_work = coalesce(${worker}, '{"files":{}}'), request = json_remove(request, '$.aroundWorker', '$.checking')
    WHERE ${worker} IS NOT NULL OR ${checks}
  `)
}

/** Messages from before there were conversations become one conversation per project. */
function gatherConversations(db: Database): void {
  db.exec('DROP INDEX IF EXISTS chat_project_sequence')
  const legacy = "(conversation_id IS NULL OR conversation_id = '')"
  const projects = db
    .prepare(
      `SELECT project_id AS id, MIN(created_at) AS createdAt, MAX(updated_at) AS updatedAt
       FROM chat_messages WHERE ${legacy} GROUP BY project_id`,
    )
    .all() as { id: string; createdAt: number; updatedAt: number }[]
  const userTexts = db
    .prepare(`SELECT content FROM chat_messages WHERE project_id = ? AND ${legacy} AND role = 'user' ORDER BY sequence`)
    .pluck()
  const insert = db.prepare(
    'INSERT INTO chat_conversations (id, project_id, title, created_at, updated_at, revision) VALUES (?, ?, ?, ?, ?, 0)',
  )
  const gather = db.prepare(`UPDATE chat_messages SET conversation_id = ? WHERE project_id = ? AND ${legacy}`)
  for (const project of projects) {
    const id = newId(16)
    const titles = (userTexts.all(project.id) as string[]).map((text) => truncateTitle(text))
    insert.run(id, project.id, titles.find(Boolean) ?? '', project.createdAt, project.updatedAt)
    gather.run(id, project.id)
  }
  db.exec(`
    CREATE UNIQUE INDEX IF NOT EXISTS chat_conversation_sequence ON chat_messages(conversation_id, sequence);
    CREATE INDEX IF NOT EXISTS chat_messages_project_conv ON chat_messages(project_id, conversation_id, sequence);
  `)
}

/** The done column once had no order of its own: the newest change goes first. */
function numberDoneTasks(db: Database): void {
  db.exec(`
    UPDATE tasks SET "order" = numbered.position
    FROM (
      SELECT id, ROW_NUMBER() OVER (PARTITION BY project_id ORDER BY updated_at DESC, created_at DESC) - 1 AS position
      FROM tasks WHERE "column" = 'done'
    ) AS numbered
    WHERE tasks.id = numbered.id;
    PRAGMA user_version = 1;
  `)
}

/** Commands of phones that nobody will finish any more, and what is too old to be of use. */
function purge(db: Database, now: number): void {
  db.prepare("UPDATE remote_commands SET status = 'interrupted', completed_at = ? WHERE status = 'pending'").run(now)
  purgeRemoteRecords(db, now)
}
