import { buildAgentSessionTopicId } from '@shared/data/agent'

import { dropDraft } from '@renderer/components/composer/drafts'

import { allTabs } from '../tabs/tabList'
import { useTabActions } from '../tabs/TabsProvider'
import { conversationRoutes } from './conversationRoute'

/**
 * Takes the drafts and tabs of deleted conversations away: topics of "assistants", sessions of "agents". The active tab is
 * left to its page, which shows another conversation.
 */
export function useForgetConversations(app: keyof typeof conversationRoutes) {
  const tabs = useTabActions()
  return (ids: readonly string[]): void => {
    for (const id of ids) dropDraft(app === 'agents' ? buildAgentSessionTopicId(id) : id)
    if (!tabs) return
    const { keyFromUrl } = conversationRoutes[app]
    const list = tabs.getList()
    const gone = allTabs(list).filter(
      ({ id, type, url }) =>
        type === 'route' && id !== list.activeTabId && ids.includes(keyFromUrl(url) ?? ''),
    )
    tabs.closeTabs(gone.map(({ id }) => id))
  }
}
