CREATE TABLE agent_workspace (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  path TEXT NOT NULL,
  type TEXT NOT NULL,
  order_key TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);
CREATE UNIQUE INDEX agent_workspace_path_unique ON agent_workspace (path);
CREATE INDEX agent_workspace_order_key_idx ON agent_workspace (order_key);

CREATE TABLE agent_global_skill (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  description TEXT,
  folder_name TEXT NOT NULL,
  source TEXT NOT NULL,
  source_url TEXT,
  namespace TEXT,
  author TEXT,
  version TEXT,
  source_tags TEXT NOT NULL DEFAULT '[]',
  content_hash TEXT NOT NULL,
  is_enabled INTEGER NOT NULL DEFAULT 0,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);
CREATE UNIQUE INDEX agent_global_skill_folder_name_unique ON agent_global_skill (folder_name);

CREATE TABLE agent (
  id TEXT PRIMARY KEY NOT NULL,
  type TEXT NOT NULL,
  name TEXT NOT NULL,
  description TEXT,
  instructions TEXT NOT NULL DEFAULT '',
  model TEXT REFERENCES user_model (id) ON DELETE SET NULL,
  plan_model TEXT REFERENCES user_model (id) ON DELETE SET NULL,
  small_model TEXT REFERENCES user_model (id) ON DELETE SET NULL,
  disabled_tools TEXT,
  configuration TEXT,
  order_key TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  deleted_at INTEGER
);
CREATE INDEX agent_order_key_idx ON agent (order_key);
CREATE INDEX agent_model_idx ON agent (model);
CREATE INDEX agent_plan_model_idx ON agent (plan_model);
CREATE INDEX agent_small_model_idx ON agent (small_model);

CREATE TABLE agent_mcp_server (
  agent_id TEXT NOT NULL REFERENCES agent (id) ON DELETE CASCADE,
  mcp_server_id TEXT NOT NULL REFERENCES mcp_server (id) ON DELETE CASCADE,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  PRIMARY KEY (agent_id, mcp_server_id)
);
CREATE INDEX agent_mcp_server_mcp_server_id_idx ON agent_mcp_server (mcp_server_id);

CREATE TABLE agent_knowledge_base (
  agent_id TEXT NOT NULL REFERENCES agent (id) ON DELETE CASCADE,
  knowledge_base_id TEXT NOT NULL REFERENCES knowledge_base (id) ON DELETE CASCADE,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  PRIMARY KEY (agent_id, knowledge_base_id)
);
CREATE INDEX agent_knowledge_base_knowledge_base_id_idx ON agent_knowledge_base (knowledge_base_id);

CREATE TABLE agent_skill (
  agent_id TEXT NOT NULL REFERENCES agent (id) ON DELETE CASCADE,
  skill_id TEXT NOT NULL REFERENCES agent_global_skill (id) ON DELETE CASCADE,
  is_enabled INTEGER NOT NULL DEFAULT 1,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  PRIMARY KEY (agent_id, skill_id)
);
CREATE INDEX agent_skill_skill_id_idx ON agent_skill (skill_id);

CREATE TABLE agent_session (
  id TEXT PRIMARY KEY NOT NULL,
  agent_id TEXT REFERENCES agent (id) ON DELETE SET NULL,
  name TEXT NOT NULL DEFAULT '',
  is_name_manually_edited INTEGER NOT NULL DEFAULT 0,
  description TEXT,
  workspace_id TEXT NOT NULL REFERENCES agent_workspace (id),
  trace_id TEXT,
  task_schedule_id TEXT REFERENCES job_schedule (id) ON DELETE SET NULL,
  order_key TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);
CREATE UNIQUE INDEX agent_session_task_schedule_id_unique ON agent_session (task_schedule_id);
CREATE INDEX agent_session_order_key_idx ON agent_session (order_key);
CREATE INDEX agent_session_agent_id_idx ON agent_session (agent_id);
CREATE INDEX agent_session_workspace_id_idx ON agent_session (workspace_id);
CREATE INDEX agent_session_updated_at_idx ON agent_session (updated_at);

CREATE TABLE agent_session_message (
  id TEXT PRIMARY KEY NOT NULL,
  session_id TEXT NOT NULL REFERENCES agent_session (id) ON DELETE CASCADE,
  role TEXT NOT NULL,
  status TEXT NOT NULL,
  model_id TEXT,
  runtime_resume_token TEXT,
  fts_rowid INTEGER,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  searchable_text TEXT NOT NULL DEFAULT '',
  message_snapshot TEXT,
  stats TEXT,
  data TEXT NOT NULL
);
CREATE UNIQUE INDEX agent_session_message_fts_rowid_unique ON agent_session_message (fts_rowid);
CREATE INDEX agent_session_message_session_id_created_at_idx ON agent_session_message (session_id, created_at, id);
CREATE INDEX agent_session_message_created_at_idx ON agent_session_message (created_at, id);
CREATE INDEX agent_session_message_pending_idx ON agent_session_message (id) WHERE status = 'pending';

CREATE TABLE agent_session_message_file_ref (
  id TEXT PRIMARY KEY NOT NULL,
  file_entry_id TEXT NOT NULL REFERENCES file_entry (id) ON DELETE CASCADE,
  source_id TEXT NOT NULL REFERENCES agent_session_message (id) ON DELETE CASCADE,
  role TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);
CREATE UNIQUE INDEX agent_session_message_file_ref_source_file_role_unique ON agent_session_message_file_ref (source_id, file_entry_id, role);
CREATE INDEX agent_session_message_file_ref_file_entry_id_idx ON agent_session_message_file_ref (file_entry_id);

CREATE TABLE agent_channel (
  id TEXT PRIMARY KEY NOT NULL,
  type TEXT NOT NULL,
  name TEXT NOT NULL,
  agent_id TEXT REFERENCES agent (id) ON DELETE SET NULL,
  session_id TEXT REFERENCES agent_session (id) ON DELETE SET NULL,
  workspace TEXT NOT NULL,
  config TEXT NOT NULL,
  is_active INTEGER NOT NULL DEFAULT 1,
  active_chat_ids TEXT NOT NULL DEFAULT '[]',
  permission_mode TEXT,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);
CREATE INDEX agent_channel_agent_id_idx ON agent_channel (agent_id);
CREATE INDEX agent_channel_type_idx ON agent_channel (type);
CREATE INDEX agent_channel_session_id_idx ON agent_channel (session_id);

CREATE TABLE agent_channel_task (
  channel_id TEXT NOT NULL REFERENCES agent_channel (id) ON DELETE CASCADE,
  task_id TEXT NOT NULL REFERENCES job_schedule (id) ON DELETE CASCADE,
  PRIMARY KEY (channel_id, task_id)
);
CREATE INDEX agent_channel_task_channel_id_idx ON agent_channel_task (channel_id);
CREATE INDEX agent_channel_task_task_id_idx ON agent_channel_task (task_id);
