import type { Topic } from '@shared/data/topic'
import { ActivityIcon, GitBranchIcon, ListIcon } from 'lucide-react'
import { lazy, type ReactNode, Suspense, useMemo } from 'react'
import { useTranslation } from 'react-i18next'

import { usePreference } from '@renderer/hooks/usePreference'
import {
  RESOURCE_PANE_TAB,
  type RightPanelCapability,
  RightPanelProvider,
  RightPanelShortcut,
  useClassicLayoutRightPaneOpen,
} from '@renderer/shell/conversation-shell'
import { wishForMessage } from '@renderer/shell/navigation/wishedMessage'
import { useCurrentTabId } from '@renderer/shell/tabs/TabsProvider'

import { BRANCH_PANEL_ID, TRACE_PANEL_ID } from './panelIds'

const TracePane = lazy(async () => ({
  default: (await import('@renderer/components/trace/TracePane')).TracePane,
}))
const TopicBranchPanel = lazy(async () => ({
  default: (await import('./branches/TopicBranchPanel')).TopicBranchPanel,
}))

interface TopicPanelScope {
  /** The list of chats, in the layout that has it here. */
  resourcePane: ReactNode
  topicId: string | undefined
  traceId: string | null | undefined
  isDeveloper: boolean
  onShowMessage: (messageId: string) => void
  onOpenTopic: (topicId: string) => void
}

/** What can stand beside a topic. */
const topicPanels: readonly RightPanelCapability<TopicPanelScope>[] = [
  {
    resolve: ({ resourcePane }, t) =>
      resourcePane
        ? { id: RESOURCE_PANE_TAB, instanceKey: RESOURCE_PANE_TAB, title: t('chat.topics.title') }
        : null,
    component: ({ scope }) => scope.resourcePane,
  },
  {
    resolve: ({ topicId }, t) =>
      topicId === undefined
        ? null
        : {
            id: BRANCH_PANEL_ID,
            instanceKey: topicId,
            title: t('chat.message.flow.title'),
            canMaximize: true,
          },
    component: ({ scope: { topicId, onShowMessage, onOpenTopic } }) => (
      <Suspense>
        <TopicBranchPanel topicId={topicId!} onShowMessage={onShowMessage} onOpenTopic={onOpenTopic} />
      </Suspense>
    ),
  },
  {
    resolve: ({ topicId, isDeveloper }, t) =>
      topicId !== undefined && isDeveloper
        ? { id: TRACE_PANEL_ID, instanceKey: topicId, title: t('trace.label'), canMaximize: true }
        : null,
    component: ({ scope: { topicId, traceId } }) => (
      <Suspense>
        <TracePane topicId={topicId!} traceId={traceId} />
      </Suspense>
    ),
  },
]

interface TopicRightPaneProviderProps {
  topic: Topic | undefined
  /** Stays the same function. */
  onOpenTopic: (topicId: string) => void
  resourcePane?: ReactNode
  present?: boolean
  children: ReactNode
}

export function TopicRightPaneProvider({
  topic,
  onOpenTopic,
  resourcePane,
  present,
  children,
}: TopicRightPaneProviderProps) {
  const tabId = useCurrentTabId()
  const topicId = topic?.id
  const traceId = topic?.traceId
  const [isDeveloper] = usePreference('app.developer_mode.enabled')
  const isClassic = resourcePane !== undefined
  const [isListOpen, setIsListOpen] = useClassicLayoutRightPaneOpen('chat', {
    enabled: isClassic,
    defaultOpen: true,
  })
  const scope = useMemo(
    () => ({
      topicId,
      traceId,
      isDeveloper,
      resourcePane,
      onOpenTopic,
      onShowMessage: (messageId: string) =>
        tabId && topicId && wishForMessage(tabId, { conversationId: topicId, messageId }),
    }),
    [topicId, traceId, isDeveloper, tabId, resourcePane, onOpenTopic],
  )
  return (
    <RightPanelProvider
      capabilities={topicPanels}
      scope={scope}
      defaultPanelId={isClassic ? RESOURCE_PANE_TAB : BRANCH_PANEL_ID}
      defaultOpen={isListOpen}
      onOpenChange={(isOpen) => setIsListOpen(isOpen)}
      present={present}
    >
      {children}
    </RightPanelProvider>
  )
}

export function TopicRightPaneShortcuts() {
  const { t } = useTranslation()
  return (
    <>
      <RightPanelShortcut
        tab={RESOURCE_PANE_TAB}
        label={t('chat.topics.title')}
        icon={<ListIcon size={18} />}
      />
      <RightPanelShortcut
        tab={BRANCH_PANEL_ID}
        label={t('chat.message.flow.title')}
        icon={<GitBranchIcon size={18} />}
      />
      <RightPanelShortcut tab={TRACE_PANEL_ID} label={t('trace.label')} icon={<ActivityIcon size={18} />} />
    </>
  )
}
