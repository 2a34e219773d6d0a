import type { Topic } from '@shared/data/topic'
import { GitBranchIcon } from 'lucide-react'
import { lazy, type ReactNode, Suspense, useMemo } from 'react'
import { useTranslation } from 'react-i18next'

import i18n from '@renderer/i18n'
import {
  type RightPanelCapability,
  RightPanelProvider,
  RightPanelShortcut,
} from '@renderer/shell/conversation-shell'
import { wishForMessage } from '@renderer/shell/navigation/wishedMessage'
import { useCurrentTabId } from '@renderer/shell/tabs/TabsProvider'

const BRANCH_PANEL_ID = 'branch'

const TopicBranchPanel = lazy(async () => ({
  default: (await import('./branches/TopicBranchPanel')).TopicBranchPanel,
}))

interface TopicPanelScope {
  topicId: string | undefined
  onShowMessage: (messageId: string) => void
  onOpenTopic: (topicId: string) => void
}

/** What can stand beside a topic. */
const topicPanels: readonly RightPanelCapability<TopicPanelScope>[] = [
  {
    resolve: ({ topicId }) =>
      topicId === undefined
        ? null
        : {
            id: BRANCH_PANEL_ID,
            instanceKey: topicId,
            title: i18n.t('chat.message.flow.title'),
            canMaximize: true,
          },
    component: ({ scope: { topicId, ...actions } }) => (
      <Suspense>
        <TopicBranchPanel topicId={topicId!} {...actions} />
      </Suspense>
    ),
  },
]

interface TopicRightPaneProviderProps {
  topic: Topic | undefined
  /** Stays the same function. */
  onOpenTopic: (topicId: string) => void
  present?: boolean
  children: ReactNode
}

export function TopicRightPaneProvider({
  topic,
  onOpenTopic,
  present,
  children,
}: TopicRightPaneProviderProps) {
  const tabId = useCurrentTabId()
  const topicId = topic?.id
  const scope = useMemo(
    () => ({
      topicId,
      onOpenTopic,
      onShowMessage: (messageId: string) =>
        tabId && topicId && wishForMessage(tabId, { conversationId: topicId, messageId }),
    }),
    [topicId, tabId, onOpenTopic],
  )
  return (
    <RightPanelProvider
      capabilities={topicPanels}
      scope={scope}
      defaultPanelId={BRANCH_PANEL_ID}
      present={present}
    >
      {children}
    </RightPanelProvider>
  )
}

export function TopicRightPaneShortcuts() {
  const { t } = useTranslation()
  return (
    <RightPanelShortcut
      tab={BRANCH_PANEL_ID}
      label={t('chat.message.flow.title')}
      icon={<GitBranchIcon size={18} />}
    />
  )
}
