import { useMemo } from 'react'

import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

import { getSidebarApp } from '../sidebar/sidebarApps'
import { useTabActions } from '../tabs/TabsProvider'
import { useWindowFrame } from '../window/WindowFrame'

const logger = loggerService.withContext('ConversationNavigation')

/** Opens conversations of an app: topics of "assistants", sessions of "agents". */
export function useConversationNavigation(appId: string) {
  const tabs = useTabActions()
  const { mode } = useWindowFrame()
  return useMemo(() => {
    const route = getSidebarApp(appId)?.conversationRoute
    const canOpenTab = tabs !== null && mode !== 'window'

    /** Answers the id of the new tab; nothing where there are no tabs. */
    const openConversationTab = (key: string, title: string): string | undefined =>
      route && canOpenTab ? tabs.openTab(route.urlForKey(key), { title, forceNew: true }) : undefined

    const openConversationWindow = (key: string, title: string): void => {
      if (!route) return
      const tab = { id: crypto.randomUUID(), url: route.urlForKey(key), title, type: 'route' } as const
      ipcApi
        .request('tab.detach', tab)
        .catch((error: unknown) => logger.error('Failed to open a conversation in a window', error))
    }
    /** In a tab, or from a window of its own in another one. */
    const openConversation = (key: string, title: string): void => {
      if (canOpenTab) openConversationTab(key, title)
      else openConversationWindow(key, title)
    }
    return { openConversationTab, openConversation, openConversationWindow }
  }, [appId, tabs, mode])
}
