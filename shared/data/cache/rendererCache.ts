import type { ReleaseInfo } from '../../ipc/appUpdater'

/** Cache of the windows. The main process only passes on changes of the persist tier. */

// ---- persist tier: kept over restarts, the same in all windows ------------------------------------------

export interface RendererPersistCacheSchema {
  'ui.agent.last_used_agent_id': string | null
  'ui.agent.last_used_session_id': string | null
  'ui.agent.last_used_workspace': { type: 'system' } | { type: 'user'; workspaceId: string } | null
  'ui.chat.last_used_topic_id': string | null
  /** Newest first. */
  'ui.composer.input_history': string[]
  /** Collapsed groups in the lists of topics ("topic") and sessions ("session"). */
  'ui.conversation.folded_groups': Record<string, string[]>
  /** In pixels. */
  'ui.conversation.pane_width': number
  'ui.emoji.recently_used': string[]
  /** Recent test searches by knowledge base id. */
  'ui.knowledge.recall_history': Record<string, { id: string; query: string }[]>
  /** Reading and editing positions by "note." and the path of the note; the newest last. */
  'ui.notes.last_places': Record<string, object>
  /** Absent where the user never opened or closed the pane. */
  'ui.right_pane.open': { chat?: boolean; agent?: boolean }
  'ui.right_pane.width': number
  'ui.search.recents': SearchRecent[]
  /** In pixels; 0 hides the sidebar, 50 shows icons alone. */
  'ui.sidebar.width': number
  'ui.tabs.pinned': TabRecord[]
  'ui.tabs.session': { normalTabs: TabRecord[]; activeTabId: string }
}

/** Default values. Stored keys that are missing here are dropped. */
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
  /** Translation key of the title, so that it follows the language; absent for names. */
  titleKey?: string
  /** "emoji:" and an emoji, the logo id of a mini app, or an image; absent: the icon of the route. */
  icon?: string
  isPinned?: boolean
  /** The tab is only a record; its page is not mounted. */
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
