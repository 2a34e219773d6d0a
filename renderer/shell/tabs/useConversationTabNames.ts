import { useDataChange } from '@renderer/hooks/dataApi'
import { readConversationName } from '@renderer/services/conversationName'
import { loggerService } from '@renderer/services/LoggerService'

import { conversationRoutes } from '../navigation/conversationRoute'
import { allTabs } from './tabList'
import { useTabActions } from './TabsProvider'

const logger = loggerService.withContext('Tabs')

type App = keyof typeof conversationRoutes

/**
 * A page names its tab only while it is in front, but conversations get their names also behind other tabs, or while the
 * person goes on to one.
 */
export function useConversationTabNames(): void {
  const tabs = useTabActions()!
  const rename = async (app: App, id: string) => {
    const findTabs = () =>
      allTabs(tabs.getList()).filter(({ url }) => conversationRoutes[app].keyFromUrl(url) === id)
    if (findTabs().length === 0) return
    const title = await readConversationName(app, id)
    for (const tab of findTabs()) {
      if (title && title !== tab.title) tabs.updateTab(tab.id, { title, titleKey: undefined })
    }
  }
  useDataChange(['/topics/:topicId', '/agent-sessions/:sessionId'], (effects) => {
    for (const { endpoint, entityIds = [] } of effects) {
      const app = endpoint === '/topics/:topicId' ? 'assistants' : 'agents'
      for (const id of entityIds) {
        rename(app, id).catch((error: unknown) => logger.debug('A tab keeps its name', { app, id, error }))
      }
    }
  })
}
