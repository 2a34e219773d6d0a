CREATE TABLE knowledge_base (
  id TEXT PRIMARY KEY NOT NULL,
  name TEXT NOT NULL,
  group_id TEXT REFERENCES "group" (id) ON DELETE SET NULL,
  dimensions INTEGER,
  embedding_model_id TEXT REFERENCES user_model (id),
  status TEXT NOT NULL DEFAULT 'completed',
  error TEXT,
  rerank_model_id TEXT REFERENCES user_model (id) ON DELETE SET NULL,
  file_processor_id TEXT,
  chunk_size INTEGER NOT NULL DEFAULT 1024,
  chunk_overlap INTEGER NOT NULL DEFAULT 200,
  chunk_strategy TEXT NOT NULL DEFAULT 'structured',
  chunk_separator TEXT NOT NULL DEFAULT '\n\n',
  threshold REAL,
  document_count INTEGER,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL
);
CREATE INDEX knowledge_base_group_id_idx ON knowledge_base (group_id);
CREATE INDEX knowledge_base_embedding_model_id_idx ON knowledge_base (embedding_model_id);
CREATE INDEX knowledge_base_rerank_model_id_idx ON knowledge_base (rerank_model_id);

CREATE TABLE knowledge_item (
  id TEXT PRIMARY KEY NOT NULL,
  base_id TEXT NOT NULL REFERENCES knowledge_base (id) ON DELETE CASCADE,
  group_id TEXT REFERENCES knowledge_item (id) ON DELETE CASCADE,
  type TEXT NOT NULL,
  data TEXT NOT NULL,
  status TEXT NOT NULL,
  error TEXT,
  created_at INTEGER NOT NULL,
  updated_at INTEGER NOT NULL,
  CONSTRAINT knowledge_item_type_check CHECK (type IN ('file', 'url', 'note', 'directory')),
  CONSTRAINT knowledge_item_status_check CHECK (status IN ('preparing', 'processing', 'reading', 'embedding', 'completed', 'failed', 'deleting')),
  CONSTRAINT knowledge_item_error_check CHECK ((status = 'failed') = (error IS NOT NULL AND error <> ''))
);
CREATE INDEX knowledge_item_base_id_group_id_idx ON knowledge_item (base_id, group_id);
CREATE INDEX knowledge_item_group_id_idx ON knowledge_item (group_id);
CREATE INDEX knowledge_item_status_idx ON knowledge_item (status);
