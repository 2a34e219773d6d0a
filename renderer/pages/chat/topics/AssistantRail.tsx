import type { Topic } from '@shared/data/topic'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import { pinnedFirst } from '@renderer/components/assistants/selector'
import { renderAssistantEntityIcon } from '@renderer/components/entity-icon'
import { useAssistants } from '@renderer/hooks/assistants'
import { useGroups } from '@renderer/hooks/groups'
import { usePins } from '@renderer/hooks/pins'
import { useReorder } from '@renderer/hooks/reorder'
import { usePreference } from '@renderer/hooks/usePreference'
import { EntityRail } from '@renderer/shell/conversation-shell'

import { useAssistantMenu } from './useAssistantMenu'

interface AssistantRailProps {
  topics: readonly Topic[]
  activeId: string | undefined
  onOpen: (assistantId: string) => void
  onNewTopic: (assistantId: string) => unknown
  headerActions?: ReactNode
}

/** The assistants, in the layout that has their chats at the right. */
export function AssistantRail({ topics, activeId, onOpen, onNewTopic, headerActions }: AssistantRailProps) {
  const { t } = useTranslation()
  const { assistants } = useAssistants()
  const { groups } = useGroups('assistant')
  const { pinnedIds } = usePins('assistant')
  const [isGrouped] = usePreference('ui.topic_list.group_by_tag')
  const { iconType, getActions } = useAssistantMenu({ onCleared: onNewTopic })
  const { moveItem } = useReorder('/assistants', { query: { limit: 500 } })
  const known = new Set(assistants.map(({ id }) => id))
  const hasUnlinked = topics.some(({ assistantId }) => !known.has(assistantId ?? ''))
  return (
    <EntityRail
      kind="assistant"
      label={t('globalSearch.groups.assistant')}
      items={pinnedFirst(assistants, pinnedIds).map((assistant) => {
        const group = groups.find(({ id }) => id === assistant.groupId)
        return {
          id: assistant.id,
          name: assistant.name,
          orderKey: assistant.orderKey,
          pinned: pinnedIds.includes(assistant.id),
          groupId: group?.id,
          groupName: group?.name,
          groupOrderKey: group?.orderKey,
          icon: renderAssistantEntityIcon(iconType, assistant),
        }
      })}
      unlinked={
        hasUnlinked
          ? {
              name: t('chat.topics.group.unknown_assistant'),
              tooltip: t('chat.topics.group.unknown_assistant_tip'),
            }
          : undefined
      }
      activeId={activeId}
      onOpen={onOpen}
      newLabel={t('chat.conversation.new')}
      onNew={onNewTopic}
      getActions={(id) => {
        const assistant = assistants.find((candidate) => candidate.id === id)
        return assistant ? getActions(assistant) : []
      }}
      onMove={moveItem}
      isGrouped={isGrouped}
      headerActions={headerActions}
    />
  )
}
