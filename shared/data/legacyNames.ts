/** What the previous generation called its things: for taking them over, and for clearing them away afterwards. */

/** In its agents database; each of them may be absent. */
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
 * Where things stood in the state of its window, by our own words: a slice, and members with full stops between them.
 * Null: nobody knows, so they are looked for by what they hold (`main/data/migration/sources/findLegacyState.ts`).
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

/** The tables of its window that are taken over; it may have had others. */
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

/** Where its last version is to be had. Empty: nowhere that we know. */
export const LEGACY_DOWNLOAD_PAGE = ''
