CREATE TABLE assistant (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  prompt TEXT NOT NULL DEFAULT '',
  emoji TEXT NOT NULL DEFAULT '🌟',
  description TEXT NOT NULL DEFAULT '',
  settings TEXT NOT NULL,
  model_id TEXT REFERENCES user_model (id) ON DELETE SET NULL,
  group_id TEXT REFERENCES "group" (id) ON DELETE SET NULL,
  order_key TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  deleted_at INTEGER
);
CREATE INDEX assistant_order_key_idx ON assistant (order_key);
CREATE INDEX assistant_model_id_idx ON assistant (model_id);
CREATE INDEX assistant_group_id_idx ON assistant (group_id);

CREATE TABLE assistant_mcp_server (
  assistant_id TEXT NOT NULL REFERENCES assistant (id) ON DELETE CASCADE,
  mcp_server_id TEXT NOT NULL REFERENCES mcp_server (id) ON DELETE CASCADE,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  PRIMARY KEY (assistant_id, mcp_server_id)
);
CREATE INDEX assistant_mcp_server_mcp_server_id_idx ON assistant_mcp_server (mcp_server_id);

CREATE TABLE assistant_knowledge_base (
  assistant_id TEXT NOT NULL REFERENCES assistant (id) ON DELETE CASCADE,
  knowledge_base_id TEXT NOT NULL REFERENCES knowledge_base (id) ON DELETE CASCADE,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  PRIMARY KEY (assistant_id, knowledge_base_id)
);
CREATE INDEX assistant_knowledge_base_knowledge_base_id_idx ON assistant_knowledge_base (knowledge_base_id);

CREATE TABLE topic (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT NOT NULL DEFAULT '',
  is_name_manually_edited INTEGER NOT NULL DEFAULT 0,
  assistant_id TEXT REFERENCES assistant (id) ON DELETE SET NULL,
  active_node_id TEXT,
  trace_id TEXT,
  order_key TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  deleted_at INTEGER
);
CREATE INDEX topic_order_key_idx ON topic (order_key);
CREATE INDEX topic_assistant_id_idx ON topic (assistant_id);
CREATE INDEX topic_updated_at_idx ON topic (updated_at);

-- Long columns stand last: what comes behind them costs a walk over all their pages.
CREATE TABLE message (
  id TEXT PRIMARY KEY NOT NULL,
  topic_id TEXT NOT NULL REFERENCES topic (id) ON DELETE CASCADE,
  parent_id TEXT REFERENCES message (id) ON DELETE CASCADE,
  role TEXT NOT NULL,
  status TEXT NOT NULL,
  siblings_group_id INTEGER NOT NULL DEFAULT 0,
  model_id TEXT,
  fts_rowid INTEGER,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  deleted_at INTEGER,
  outline TEXT,
  searchable_text TEXT NOT NULL DEFAULT '',
  message_snapshot TEXT,
  stats TEXT,
  compaction_summary TEXT,
  data TEXT NOT NULL
);
CREATE UNIQUE INDEX message_fts_rowid_unique ON message (fts_rowid);
CREATE UNIQUE INDEX message_topic_root_unique ON message (topic_id) WHERE role = 'root';
CREATE INDEX message_tree_idx ON message (topic_id, created_at, id, parent_id, siblings_group_id, role, status, model_id, deleted_at, outline);
CREATE INDEX message_parent_id_idx ON message (parent_id);
CREATE INDEX message_created_at_idx ON message (created_at, id);
CREATE INDEX message_pending_idx ON message (id) WHERE status = 'pending';

CREATE TABLE chat_message_file_ref (
  id TEXT PRIMARY KEY NOT NULL,
  file_entry_id TEXT NOT NULL REFERENCES file_entry (id) ON DELETE CASCADE,
  source_id TEXT NOT NULL REFERENCES message (id) ON DELETE CASCADE,
  role TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);
CREATE UNIQUE INDEX chat_message_file_ref_source_file_role_unique ON chat_message_file_ref (source_id, file_entry_id, role);
CREATE INDEX chat_message_file_ref_file_entry_id_idx ON chat_message_file_ref (file_entry_id);

CREATE TABLE mini_app (
  app_id TEXT PRIMARY KEY NOT NULL,
  preset_mini_app_id TEXT,
  name TEXT NOT NULL,
  url TEXT NOT NULL,
  logo_key TEXT,
  bordered INTEGER NOT NULL DEFAULT 1,
  background TEXT,
  supported_regions TEXT,
  configuration TEXT,
  name_key TEXT,
  status TEXT NOT NULL DEFAULT 'enabled',
  order_key TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);
CREATE INDEX mini_app_status_order_key_idx ON mini_app (status, order_key);

CREATE TABLE mini_app_logo_file_ref (
  id TEXT PRIMARY KEY NOT NULL,
  file_entry_id TEXT NOT NULL REFERENCES file_entry (id) ON DELETE CASCADE,
  source_id TEXT NOT NULL REFERENCES mini_app (app_id) ON DELETE CASCADE,
  role TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);
CREATE UNIQUE INDEX mini_app_logo_file_ref_source_id_unique ON mini_app_logo_file_ref (source_id);
CREATE INDEX mini_app_logo_file_ref_file_entry_id_idx ON mini_app_logo_file_ref (file_entry_id);

CREATE TABLE painting (
  id TEXT PRIMARY KEY NOT NULL,
  provider_id TEXT NOT NULL,
  model_id TEXT,
  prompt TEXT NOT NULL DEFAULT '',
  order_key TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);
CREATE INDEX painting_order_key_idx ON painting (order_key);

CREATE TABLE painting_file_ref (
  id TEXT PRIMARY KEY NOT NULL,
  file_entry_id TEXT NOT NULL REFERENCES file_entry (id) ON DELETE CASCADE,
  source_id TEXT NOT NULL REFERENCES painting (id) ON DELETE CASCADE,
  role TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);
CREATE UNIQUE INDEX painting_file_ref_source_file_role_unique ON painting_file_ref (source_id, file_entry_id, role);
CREATE INDEX painting_file_ref_file_entry_id_idx ON painting_file_ref (file_entry_id);
