import type { ReleaseInfo } from '../../ipc/appUpdater'

/** What the windows keep for themselves. The main process only passes changes of the persist tier on. */

// ---- persist tier: kept over restarts, the same in all windows ------------------------------------------

export interface RendererPersistCacheSchema {
  'ui.agent.last_used_agent_id': string | null
  'ui.agent.last_used_session_id': string | null
  'ui.agent.last_used_workspace': { type: 'system' } | { type: 'user'; workspaceId: string } | null
  'ui.chat.last_used_topic_id': string | null
  /** Newest first. */
  'ui.composer.input_history': string[]
  /** Groups of the lists of topics and sessions, by "topic" and "session". */
  'ui.conversation.folded_groups': Record<string, string[]>
  /** Pixels. */
  'ui.conversation.pane_width': number
  'ui.emoji.recently_used': string[]
  /** By knowledge base. */
  'ui.knowledge.recall_history': Record<string, { id: string; query: string }[]>
  /** By `note.` and the path of the note; the newest last. */
  'ui.notes.last_places': Record<string, object>
  /** Absent where the user never chose. */
  'ui.right_pane.open': { chat?: boolean; agent?: boolean }
  'ui.right_pane.width': number
  'ui.search.recents': SearchRecent[]
  /** 0 hides the sidebar, 50 shows icons alone. */
  'ui.sidebar.width': number
  'ui.tabs.pinned': TabRecord[]
  'ui.tabs.session': { normalTabs: TabRecord[]; activeTabId: string }
}

/** Also fixes the set of keys: others that are found in the storage are dropped. */
export const DefaultRendererPersistCache: RendererPersistCacheSchema = {
  'ui.agent.last_used_agent_id': null,
  'ui.agent.last_used_session_id': null,
  'ui.agent.last_used_workspace': null,
  'ui.chat.last_used_topic_id': null,
  'ui.composer.input_history': [],
  'ui.conversation.folded_groups': {},
  'ui.conversation.pane_width': 240,
  'ui.emoji.recently_used': [],
  'ui.knowledge.recall_history': {},
  'ui.notes.last_places': {},
  'ui.right_pane.open': {},
  'ui.right_pane.width': 280,
  'ui.search.recents': [],
  'ui.sidebar.width': 50,
  'ui.tabs.pinned': [],
  'ui.tabs.session': { normalTabs: [], activeTabId: '' },
}

export interface TabRecord {
  /** "home" is the main window's home tab. */
  id: string
  type: 'route' | 'webview'
  url: string
  title: string
  /** The text that the title is, which follows the language; absent where it is a name. */
  titleKey?: string
  /** "emoji:" and an emoji, the logo id of a mini app, or an image; absent: the route's own. */
  icon?: string
  isPinned?: boolean
  /** Kept as a record, with no page mounted for it. */
  isDormant?: boolean
  lastAccessTime?: number
  metadata?: Record<string, unknown>
}

export type SearchRecent = { title: string; lastAccessTime: number } & (
  | { type: 'route'; url: string; icon?: string }
  | { type: 'topic'; topicId: string }
  | { type: 'session'; sessionId: string }
)

// ---- memory tier: one window, until it closes -----------------------------------------------------------

export interface MemoryCacheSchema {
  'app.dist.update_state': {
    checking: boolean
    downloading: boolean
    downloaded: boolean
    available: boolean
    downloadProgress: number
    info: ReleaseInfo | null
    manualCheck: boolean
    ignore: boolean
  }
  'app.path.resources': string | null
  'mini_app.current_id': string | null
  'mini_app.keep_alive': { appId: string; url: string }[]
  'topic.newly_renamed': string[]
  'topic.renaming': string[]
}

export const DefaultMemoryCache: MemoryCacheSchema = {
  'app.dist.update_state': {
    checking: false,
    downloading: false,
    downloaded: false,
    available: false,
    downloadProgress: 0,
    info: null,
    manualCheck: false,
    ignore: false,
  },
  'app.path.resources': null,
  'mini_app.current_id': null,
  'mini_app.keep_alive': [],
  'topic.newly_renamed': [],
  'topic.renaming': [],
}
