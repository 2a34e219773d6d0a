CREATE TABLE user_provider (
  provider_id TEXT PRIMARY KEY NOT NULL,
  preset_provider_id TEXT,
  name TEXT NOT NULL,
  logo_key TEXT,
  endpoint_configs TEXT,
  default_chat_endpoint TEXT,
  api_keys TEXT,
  auth_config TEXT,
  api_features TEXT,
  provider_settings TEXT,
  is_enabled INTEGER NOT NULL DEFAULT 0,
  order_key TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);
CREATE INDEX user_provider_order_key_idx ON user_provider (order_key);

CREATE TABLE user_model (
  id TEXT PRIMARY KEY NOT NULL,
  provider_id TEXT NOT NULL REFERENCES user_provider (provider_id) ON DELETE CASCADE,
  model_id TEXT NOT NULL,
  preset_model_id TEXT,
  name TEXT,
  description TEXT,
  "group" TEXT,
  capabilities TEXT,
  input_modalities TEXT,
  output_modalities TEXT,
  endpoint_types TEXT,
  context_window INTEGER,
  max_input_tokens INTEGER,
  max_output_tokens INTEGER,
  supports_streaming INTEGER,
  reasoning TEXT,
  parameters TEXT,
  pricing TEXT,
  is_enabled INTEGER NOT NULL DEFAULT 1,
  is_hidden INTEGER NOT NULL DEFAULT 0,
  is_deprecated INTEGER NOT NULL DEFAULT 0,
  order_key TEXT NOT NULL,
  notes TEXT,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  CONSTRAINT user_model_custom_config_check CHECK (preset_model_id IS NOT NULL OR (name IS NOT NULL AND capabilities IS NOT NULL AND supports_streaming IS NOT NULL))
);
CREATE UNIQUE INDEX user_model_provider_model_unique ON user_model (provider_id, model_id);
CREATE INDEX user_model_preset_idx ON user_model (preset_model_id);
CREATE INDEX user_model_provider_enabled_idx ON user_model (provider_id, is_enabled);
CREATE INDEX user_model_provider_id_order_key_idx ON user_model (provider_id, order_key);

CREATE TABLE provider_logo_file_ref (
  id TEXT PRIMARY KEY NOT NULL,
  file_entry_id TEXT NOT NULL REFERENCES file_entry (id) ON DELETE CASCADE,
  source_id TEXT NOT NULL REFERENCES user_provider (provider_id) ON DELETE CASCADE,
  role TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);
CREATE UNIQUE INDEX provider_logo_file_ref_source_id_unique ON provider_logo_file_ref (source_id);
CREATE INDEX provider_logo_file_ref_file_entry_id_idx ON provider_logo_file_ref (file_entry_id);

CREATE TABLE mcp_server (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  type TEXT,
  description TEXT,
  base_url TEXT,
  command TEXT,
  registry_url TEXT,
  args TEXT,
  env TEXT,
  headers TEXT,
  provider TEXT,
  provider_url TEXT,
  logo_url TEXT,
  tags TEXT,
  long_running INTEGER,
  timeout INTEGER,
  dxt_version TEXT,
  dxt_path TEXT,
  reference TEXT,
  search_key TEXT,
  config_sample TEXT,
  disabled_tools TEXT,
  disabled_auto_approve_tools TEXT,
  should_config INTEGER,
  sort_order INTEGER DEFAULT 0,
  is_active INTEGER NOT NULL DEFAULT 0,
  install_source TEXT,
  is_trusted INTEGER,
  trusted_at INTEGER,
  installed_at INTEGER,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  CONSTRAINT mcp_server_type_check CHECK (type IS NULL OR type IN ('stdio', 'sse', 'streamableHttp', 'inMemory')),
  CONSTRAINT mcp_server_install_source_check CHECK (install_source IS NULL OR install_source IN ('builtin', 'manual', 'protocol', 'unknown'))
);
CREATE INDEX mcp_server_name_idx ON mcp_server (name);
CREATE INDEX mcp_server_is_active_idx ON mcp_server (is_active);
CREATE INDEX mcp_server_sort_order_idx ON mcp_server (sort_order);

CREATE TABLE ai_usage_record (
  id TEXT PRIMARY KEY NOT NULL,
  request_id TEXT NOT NULL,
  record_kind TEXT NOT NULL,
  request_count INTEGER NOT NULL,
  message_kind TEXT,
  message_id TEXT,
  provider_id TEXT,
  provider_name TEXT,
  model_id TEXT,
  model_name TEXT,
  source_type TEXT,
  source_id TEXT,
  source_name TEXT,
  source_icon TEXT,
  modality TEXT NOT NULL,
  api_key_id TEXT,
  api_key_label TEXT,
  api_key_masked TEXT,
  api_key_attribution TEXT NOT NULL,
  auth_method TEXT,
  input_tokens INTEGER,
  output_tokens INTEGER,
  total_tokens INTEGER,
  reasoning_tokens INTEGER,
  no_cache_tokens INTEGER,
  cache_read_tokens INTEGER,
  cache_write_tokens INTEGER,
  image_count INTEGER,
  cost REAL,
  cost_currency TEXT,
  cost_source TEXT,
  cost_breakdown TEXT,
  pricing_snapshot TEXT,
  time_first_token_ms INTEGER,
  time_completion_ms INTEGER,
  time_thinking_ms INTEGER,
  created_at INTEGER NOT NULL
);
CREATE UNIQUE INDEX ai_usage_record_request_id_unique ON ai_usage_record (request_id);
CREATE INDEX ai_usage_record_message_idx ON ai_usage_record (message_kind, message_id);
CREATE INDEX ai_usage_record_created_at_idx ON ai_usage_record (created_at, id);
