/**
 * The shape of a new database. An older file gets what it lacks from the migrations in migrate.ts,
 * and so do new files for the parts that only stand there.
 */
export const SCHEMA = `
CREATE TABLE IF NOT EXISTS chat_conversations (
  id TEXT PRIMARY KEY,
  project_id TEXT NOT NULL REFERENCES projects(id) ON DELETE CASCADE,
  title TEXT NOT NULL DEFAULT '',
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  revision INTEGER NOT NULL DEFAULT 0
);
CREATE INDEX IF NOT EXISTS chat_conversations_project ON chat_conversations(project_id, updated_at);

CREATE TABLE IF NOT EXISTS chat_schedules (
  id TEXT PRIMARY KEY,
  project_id TEXT NOT NULL REFERENCES projects(id) ON DELETE CASCADE,
  conversation_id TEXT,
  purpose TEXT NOT NULL,
  title TEXT NOT NULL,
  prompt TEXT NOT NULL,
  spec TEXT NOT NULL,
  mode TEXT NOT NULL,
  status TEXT NOT NULL,
  created_by TEXT NOT NULL,
  depth INTEGER NOT NULL DEFAULT 0,
  approval_id TEXT,
  next_run_at INTEGER,
  last_run_at INTEGER,
  last_message_id TEXT,
  last_status TEXT,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  revision INTEGER NOT NULL DEFAULT 0
);
CREATE INDEX IF NOT EXISTS chat_schedules_due ON chat_schedules(status, next_run_at);
CREATE INDEX IF NOT EXISTS chat_schedules_project ON chat_schedules(project_id);

CREATE TABLE IF NOT EXISTS chat_approvals (
  id TEXT PRIMARY KEY,
  project_id TEXT NOT NULL REFERENCES projects(id) ON DELETE CASCADE,
  message_id TEXT NOT NULL,
  title TEXT NOT NULL,
  reason TEXT NOT NULL,
  action TEXT NOT NULL,
  preview TEXT NOT NULL,
  fingerprint TEXT NOT NULL,
  status TEXT NOT NULL,
  result TEXT,
  continue_after INTEGER NOT NULL DEFAULT 1,
  held_back TEXT NOT NULL DEFAULT '[]',
  created_at INTEGER NOT NULL,
  decided_at INTEGER,
  finished_at INTEGER,
  expires_at INTEGER NOT NULL,
  revision INTEGER NOT NULL DEFAULT 0
);
CREATE INDEX IF NOT EXISTS chat_approvals_project ON chat_approvals(project_id, status);

CREATE TABLE IF NOT EXISTS chat_autonomous_runs (
  id TEXT PRIMARY KEY,
  project_id TEXT NOT NULL REFERENCES projects(id) ON DELETE CASCADE,
  message_id TEXT NOT NULL,
  source TEXT NOT NULL,
  trigger_key TEXT NOT NULL,
  task_ids TEXT NOT NULL DEFAULT '[]',
  created_at INTEGER NOT NULL,
  UNIQUE(project_id, trigger_key)
);
CREATE INDEX IF NOT EXISTS chat_autonomous_runs_budget ON chat_autonomous_runs(project_id, created_at);

CREATE TABLE IF NOT EXISTS openrouter_requests (
  id TEXT PRIMARY KEY,
  credential_id TEXT NOT NULL,
  week_start INTEGER NOT NULL,
  model TEXT NOT NULL,
  reserved_units INTEGER NOT NULL CHECK (reserved_units >= 0),
  actual_units INTEGER CHECK (actual_units >= 0),
  generation_id TEXT UNIQUE,
  created_at INTEGER NOT NULL,
  finished_at INTEGER,
  settled_at INTEGER
);
CREATE INDEX IF NOT EXISTS openrouter_week ON openrouter_requests(week_start);
CREATE INDEX IF NOT EXISTS openrouter_open ON openrouter_requests(week_start) WHERE actual_units IS NULL;

CREATE TABLE IF NOT EXISTS openrouter_sessions (
  id TEXT PRIMARY KEY,
  model TEXT NOT NULL,
  messages TEXT,
  updated_at INTEGER
);

CREATE TABLE IF NOT EXISTS app_settings (
  key TEXT PRIMARY KEY,
  value TEXT NOT NULL
);

CREATE TABLE IF NOT EXISTS remote_notifications (
  hint TEXT PRIMARY KEY,
  device_id TEXT NOT NULL,
  kind TEXT NOT NULL,
  project_id TEXT NOT NULL,
  task_id TEXT NOT NULL,
  created_at INTEGER NOT NULL
);
CREATE INDEX IF NOT EXISTS remote_notification_created ON remote_notifications(created_at);

CREATE TABLE IF NOT EXISTS remote_task_watches (
  task_id TEXT NOT NULL REFERENCES tasks(id) ON DELETE CASCADE,
  device_id TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  PRIMARY KEY(task_id, device_id)
);
CREATE INDEX IF NOT EXISTS remote_task_watch_device ON remote_task_watches(device_id);

CREATE TABLE IF NOT EXISTS remote_devices (
  id TEXT PRIMARY KEY,
  name TEXT NOT NULL,
  can_read INTEGER NOT NULL,
  can_control INTEGER NOT NULL,
  project_ids TEXT,
  public_key TEXT,
  relay_url TEXT,
  paired_at INTEGER,
  last_seen_at INTEGER,
  relay_revoke_pending INTEGER NOT NULL DEFAULT 0,
  event_seq INTEGER NOT NULL DEFAULT 0,
  revoked_at INTEGER,
  created_at INTEGER NOT NULL
);

CREATE TABLE IF NOT EXISTS remote_commands (
  command_id TEXT NOT NULL,
  device_id TEXT NOT NULL,
  op TEXT NOT NULL,
  params_hash TEXT NOT NULL,
  project_id TEXT,
  task_id TEXT,
  status TEXT NOT NULL,
  result TEXT,
  error TEXT,
  created_at INTEGER NOT NULL,
  completed_at INTEGER
);
CREATE UNIQUE INDEX IF NOT EXISTS remote_device_command ON remote_commands(device_id, command_id);
CREATE INDEX IF NOT EXISTS remote_command_completed ON remote_commands(completed_at);

CREATE TABLE IF NOT EXISTS projects (
  id TEXT PRIMARY KEY,
  name TEXT NOT NULL,
  path TEXT NOT NULL,
  settings TEXT NOT NULL,
  created_at INTEGER NOT NULL
);

CREATE TABLE IF NOT EXISTS tasks (
  id TEXT PRIMARY KEY,
  project_id TEXT NOT NULL REFERENCES projects(id) ON DELETE CASCADE,
  title TEXT NOT NULL,
  description TEXT NOT NULL DEFAULT '',
  mode TEXT NOT NULL DEFAULT 'implement',
  document_path TEXT,
  "column" TEXT NOT NULL,
  run_state TEXT NOT NULL DEFAULT 'idle',
  needs_input_kind TEXT,
  status_text TEXT,
  "order" INTEGER NOT NULL DEFAULT 0,
  repo TEXT,
  dispatch_plan TEXT,
  parent_id TEXT,
  skip_review INTEGER NOT NULL DEFAULT 0,
  direct INTEGER NOT NULL DEFAULT 0,
  agent_guard INTEGER NOT NULL DEFAULT 0,
  branch TEXT,
  worktree_path TEXT,
  applied_commit TEXT,
  attachments TEXT NOT NULL DEFAULT '[]',
  request TEXT,
  at_work TEXT,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);
CREATE INDEX IF NOT EXISTS tasks_project ON tasks(project_id);

CREATE TABLE IF NOT EXISTS runs (
  id TEXT PRIMARY KEY,
  task_id TEXT NOT NULL REFERENCES tasks(id) ON DELETE CASCADE,
  role TEXT NOT NULL,
  provider TEXT NOT NULL,
  model TEXT NOT NULL,
  cli_session_id TEXT,
  status TEXT NOT NULL,
  started_at INTEGER NOT NULL,
  ended_at INTEGER,
  exit_code INTEGER
);
CREATE INDEX IF NOT EXISTS runs_task ON runs(task_id);

CREATE TABLE IF NOT EXISTS run_events (
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  run_id TEXT NOT NULL REFERENCES runs(id) ON DELETE CASCADE,
  ts INTEGER NOT NULL,
  event TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS run_events_run ON run_events(run_id);

CREATE TABLE IF NOT EXISTS chat_messages (
  id TEXT PRIMARY KEY,
  project_id TEXT NOT NULL REFERENCES projects(id) ON DELETE CASCADE,
  conversation_id TEXT,
  sequence INTEGER NOT NULL,
  role TEXT NOT NULL,
  content TEXT NOT NULL,
  status TEXT NOT NULL,
  provider TEXT NOT NULL,
  model TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  activity TEXT NOT NULL,
  created_task_ids TEXT NOT NULL,
  error TEXT,
  revision INTEGER NOT NULL DEFAULT 0,
  source TEXT NOT NULL DEFAULT 'user',
  schedule_id TEXT,
  approval_id TEXT,
  mode TEXT NOT NULL DEFAULT 'consult',
  actions TEXT NOT NULL DEFAULT '[]',
  changes TEXT NOT NULL DEFAULT '[]',
  changes_truncated INTEGER NOT NULL DEFAULT 0,
  checkpoints TEXT NOT NULL DEFAULT '[]',
  undone_at INTEGER,
  undone_folder TEXT,
  attachments TEXT NOT NULL DEFAULT '[]'
);
CREATE INDEX IF NOT EXISTS chat_status ON chat_messages(status);
`
