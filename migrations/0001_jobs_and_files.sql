CREATE TABLE job_schedule (
  id TEXT PRIMARY KEY NOT NULL,
  type TEXT NOT NULL,
  name TEXT NOT NULL DEFAULT '',
  "trigger" TEXT NOT NULL,
  job_input_template TEXT NOT NULL,
  enabled INTEGER NOT NULL DEFAULT 1,
  next_run INTEGER,
  last_run INTEGER,
  catch_up_policy TEXT NOT NULL,
  metadata TEXT NOT NULL DEFAULT '{}',
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);
CREATE UNIQUE INDEX job_schedule_type_name_uq ON job_schedule (type, name);
CREATE INDEX job_schedule_enabled_next_run_idx ON job_schedule (enabled, next_run);
CREATE INDEX job_schedule_type_idx ON job_schedule (type);

CREATE TABLE job (
  id TEXT PRIMARY KEY NOT NULL,
  type TEXT NOT NULL,
  status TEXT NOT NULL,
  priority INTEGER NOT NULL DEFAULT 0,
  queue TEXT NOT NULL,
  idempotency_key TEXT,
  schedule_id TEXT REFERENCES job_schedule (id) ON DELETE SET NULL,
  scheduled_at INTEGER NOT NULL,
  started_at INTEGER,
  finished_at INTEGER,
  attempt INTEGER NOT NULL DEFAULT 0,
  max_attempts INTEGER NOT NULL DEFAULT 3,
  input TEXT NOT NULL,
  output TEXT,
  error TEXT,
  parent_id TEXT REFERENCES job (id) ON DELETE SET NULL,
  cancel_requested INTEGER NOT NULL DEFAULT 0,
  metadata TEXT NOT NULL DEFAULT '{}',
  timeout_ms INTEGER,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  CONSTRAINT job_status_check CHECK (status IN ('pending', 'delayed', 'running', 'completed', 'failed', 'cancelled'))
);
CREATE UNIQUE INDEX job_idempotency_key_partial_uq ON job (idempotency_key) WHERE idempotency_key IS NOT NULL AND status NOT IN ('completed', 'failed', 'cancelled');
CREATE INDEX job_queue_status_priority_scheduled_at_idx ON job (queue, status, priority, scheduled_at);
CREATE INDEX job_status_idx ON job (status);
CREATE INDEX job_schedule_id_finished_at_idx ON job (schedule_id, finished_at);
CREATE INDEX job_parent_id_idx ON job (parent_id);

CREATE TABLE file_entry (
  id TEXT PRIMARY KEY NOT NULL,
  origin TEXT NOT NULL,
  name TEXT NOT NULL,
  ext TEXT,
  size INTEGER,
  content_hash TEXT,
  external_path TEXT,
  cleanup_policy TEXT NOT NULL DEFAULT 'manual',
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  deleted_at INTEGER,
  CONSTRAINT fe_origin_check CHECK (origin IN ('internal', 'external')),
  CONSTRAINT fe_cleanup_policy_check CHECK (cleanup_policy IN ('manual', 'delete_when_unreferenced')),
  CONSTRAINT fe_origin_consistency CHECK ((origin = 'internal' AND external_path IS NULL) OR (origin = 'external' AND external_path IS NOT NULL)),
  CONSTRAINT fe_external_no_delete CHECK (origin <> 'external' OR deleted_at IS NULL),
  CONSTRAINT fe_contenthash_external_null CHECK (origin <> 'external' OR content_hash IS NULL),
  CONSTRAINT fe_size_internal_only CHECK ((origin = 'internal' AND size IS NOT NULL AND size >= 0) OR (origin = 'external' AND size IS NULL))
);
CREATE UNIQUE INDEX fe_external_path_unique_idx ON file_entry (external_path);
CREATE INDEX fe_deleted_at_idx ON file_entry (deleted_at);
CREATE INDEX fe_created_at_idx ON file_entry (created_at);
CREATE INDEX fe_content_hash_idx ON file_entry (content_hash);
CREATE INDEX fe_external_path_lower_idx ON file_entry (lower(external_path));

CREATE TABLE job_file_ref (
  id TEXT PRIMARY KEY NOT NULL,
  file_entry_id TEXT NOT NULL REFERENCES file_entry (id) ON DELETE CASCADE,
  source_id TEXT NOT NULL REFERENCES job (id) ON DELETE CASCADE,
  role TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);
CREATE UNIQUE INDEX job_file_ref_source_file_role_unique ON job_file_ref (source_id, file_entry_id, role);
CREATE INDEX job_file_ref_file_entry_id_idx ON job_file_ref (file_entry_id);
