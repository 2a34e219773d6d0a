import type { TabRecord } from '@shared/data/cache'
import { createContext, type ReactNode, useContext } from 'react'

import { isMessageOnlyConversationUrl } from '../navigation/conversationRoute'
import { getSidebarApp, tabBelongsToApp } from '../sidebar/sidebarApps'
import { useTabs } from '../tabs/TabsProvider'
import { type AgentSessionsSource, useCommittedAgentSessionsSource } from './useCommittedAgentSessionsSource'
import {
  type AssistantTopicsSource,
  useCommittedAssistantTopicsSource,
} from './useCommittedAssistantTopicsSource'
import { useStable } from './useStable'

const AssistantTopicsSourceContext = createContext<AssistantTopicsSource | null>(null)
const AgentSessionsSourceContext = createContext<AgentSessionsSource | null>(null)

/** Whether the list of an app's conversations is in view. */
export function shouldLoadResourceViewSource(
  tabs: readonly TabRecord[],
  activeTabId: string,
  appId: string,
): boolean {
  const app = getSidebarApp(appId)
  const active = tabs.find(({ id }) => id === activeTabId)
  return (
    app !== undefined &&
    active?.type === 'route' &&
    !active.isDormant &&
    tabBelongsToApp(app, active.url) &&
    !isMessageOnlyConversationUrl(active.url)
  )
}

/** Reads the conversations once for all tabs of a window, and only while a tab shows their list. */
export function ResourceViewSourceProvider({ children }: { children: ReactNode }) {
  const { tabs, activeTabId } = useTabs()
  const shows = (appId: string) => shouldLoadResourceViewSource(tabs, activeTabId, appId)
  const topics = useStable(useCommittedAssistantTopicsSource(shows('assistants')))
  const sessions = useStable(useCommittedAgentSessionsSource(shows('agents')))
  return (
    <AssistantTopicsSourceContext value={topics}>
      <AgentSessionsSourceContext value={sessions}>{children}</AgentSessionsSourceContext>
    </AssistantTopicsSourceContext>
  )
}

export const useAssistantTopics = (): AssistantTopicsSource => need(useContext(AssistantTopicsSourceContext))
export const useAgentSessions = (): AgentSessionsSource => need(useContext(AgentSessionsSourceContext))

function need<Source>(source: Source | null): Source {
  if (!source) throw new Error('Lists of conversations are read in tabs alone')
  return source
}
