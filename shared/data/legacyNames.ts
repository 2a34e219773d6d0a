/** Names from the previous generation of the application, for importing its data and for deleting it afterwards. */

/** Tables of its agents database; each may be missing. */
export const LEGACY_AGENTS_TABLES = [
  'agents',
  'sessions',
  'skills',
  'agent_skills',
  'scheduled_tasks',
  'task_run_logs',
  'channels',
  'channel_task_subscriptions',
  'session_messages',
] as const

/**
 * Where its window state held each kind of data: a slice, and a path of members joined by ".". Null: unknown, so the
 * data is recognised by its content (`main/data/migration/sources/findLegacyState.ts`).
 */
export const LEGACY_STATE = {
  assistants: { slice: 'assistants', path: 'assistants' },
  defaultAssistant: { slice: 'assistants', path: 'defaultAssistant' },
  assistantPresets: { slice: 'assistants', path: 'presets' },
  providers: null,
  providerSettings: null,
  pinnedModels: null,
  defaultModel: null,
  quickModel: null,
  translateModel: null,
  topicNamingModel: null,
  mcpServers: null,
  miniAppsShown: null,
  miniAppsHidden: null,
  miniAppsPinned: null,
  knowledgeBases: null,
  noteMarks: null,
  notesFolder: null,
  shortcuts: null,
  webSearch: null,
  webSearchProviders: null,
  webSearchCompression: null,
  documentServices: null,
  ocrServices: null,
  openClaw: null,
  avatar: null,
  language: null,
  theme: null,
  zoom: null,
} satisfies Record<string, { slice: string; path: string } | null>

export type LegacyWord = keyof typeof LEGACY_STATE

/** Tables of its window's database that are imported; there may be others. */
export const LEGACY_TABLES = [
  'settings',
  'topics',
  'message_blocks',
  'files',
  'knowledge_notes',
  'translate_history',
  'translate_languages',
  'phrases',
] as const

/** Download page of its last version; empty while none is known. */
export const LEGACY_DOWNLOAD_PAGE = ''
