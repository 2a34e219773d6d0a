CREATE TABLE app_state (
  key TEXT PRIMARY KEY NOT NULL,
  value TEXT NOT NULL,
  description TEXT,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);

CREATE TABLE preference (
  scope TEXT NOT NULL,
  key TEXT NOT NULL,
  value TEXT,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  PRIMARY KEY (scope, key)
);

CREATE TABLE "group" (
  id TEXT PRIMARY KEY NOT NULL,
  entity_type TEXT NOT NULL,
  name TEXT NOT NULL,
  order_key TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);
CREATE INDEX group_entity_type_order_key_idx ON "group" (entity_type, order_key);

CREATE TABLE tag (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  color TEXT,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);
CREATE UNIQUE INDEX tag_name_unique ON tag (name);

CREATE TABLE entity_tag (
  entity_type TEXT NOT NULL,
  entity_id TEXT NOT NULL,
  tag_id TEXT NOT NULL REFERENCES tag (id) ON DELETE CASCADE,
  created_at INTEGER NOT NULL,
  PRIMARY KEY (entity_type, entity_id, tag_id)
);
CREATE INDEX entity_tag_tag_id_idx ON entity_tag (tag_id);

CREATE TABLE pin (
  id TEXT PRIMARY KEY NOT NULL,
  entity_type TEXT NOT NULL,
  entity_id TEXT NOT NULL,
  order_key TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);
CREATE UNIQUE INDEX pin_entity_type_entity_id_unique ON pin (entity_type, entity_id);
CREATE INDEX pin_entity_type_order_key_idx ON pin (entity_type, order_key);

CREATE TABLE prompt (
  id TEXT PRIMARY KEY NOT NULL,
  title TEXT NOT NULL,
  content TEXT NOT NULL,
  order_key TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);
CREATE INDEX prompt_order_key_idx ON prompt (order_key);

CREATE TABLE note (
  root_path TEXT NOT NULL,
  path TEXT NOT NULL,
  is_starred INTEGER NOT NULL DEFAULT 0,
  is_expanded INTEGER NOT NULL DEFAULT 0,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  PRIMARY KEY (root_path, path)
);

CREATE TABLE translate_language (
  lang_code TEXT PRIMARY KEY NOT NULL,
  value TEXT NOT NULL,
  emoji TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);

CREATE TABLE translate_history (
  id TEXT PRIMARY KEY NOT NULL,
  source_text TEXT NOT NULL,
  target_text TEXT NOT NULL,
  source_language TEXT,
  target_language TEXT,
  star INTEGER NOT NULL DEFAULT 0,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);
CREATE INDEX translate_history_created_at_idx ON translate_history (created_at, id);
