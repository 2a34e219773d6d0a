import type { SearchRecent } from '@shared/data/cache'
import type { EntitySearchHit } from '@shared/data/entity'
import type { SearchedEntity, SessionMessageHit, TopicMessageHit } from '@shared/data/search'

export type MessageSearchResult = TopicMessageHit | SessionMessageHit
export type EntityResult = EntitySearchHit & { type: SearchedEntity }

export type GroupFooter =
  | { kind: 'expand-results'; groupId: string; remainingCount: number }
  | { kind: 'open-message-search' }

/** Every row of the panel; ids are unique in a list. */
export type GlobalSearchPanelItem =
  | { kind: 'recent'; id: string; recent: SearchRecent }
  | { kind: 'result'; id: string; result: EntityResult }
  | { kind: 'message-parent'; id: string; group: MessageSearchGroup }
  | { kind: 'message'; id: string; parentId: string; result: MessageSearchResult }
  | { kind: 'more'; id: string; parentId: string; remainingCount: number }
  | { kind: 'footer'; id: string; footer: GroupFooter }
  | { kind: 'message-load-more'; id: string }

export type PanelItemOf<Kind extends GlobalSearchPanelItem['kind']> = Extract<
  GlobalSearchPanelItem,
  { kind: Kind }
>

export type PanelGroupId = 'recent' | 'page' | 'message' | SearchedEntity

export interface GlobalSearchPanelGroup {
  id: PanelGroupId
  items: GlobalSearchPanelItem[]
  /** All that was found, where not all is shown. */
  total?: number
  footer?: GroupFooter
}

/** What was found in one conversation. */
export interface MessageSearchGroup {
  id: string
  sourceType: MessageSearchResult['sourceType']
  title: string
  total: number
  items: (PanelItemOf<'message'> | PanelItemOf<'more'>)[]
}

export const ENTITY_FILTERS = ['all', 'topic', 'session', 'assistant', 'agent', 'knowledge'] as const
export type EntityFilter = (typeof ENTITY_FILTERS)[number]

export const MESSAGE_SOURCE_FILTERS = ['all', 'topic', 'session'] as const
export type MessageSourceFilter = (typeof MESSAGE_SOURCE_FILTERS)[number]

export type PanelMode = 'search' | 'message-search'
