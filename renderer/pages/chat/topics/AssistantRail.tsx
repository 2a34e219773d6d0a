import type { Assistant } from '@shared/data/assistant'
import type { Topic } from '@shared/data/topic'
import { BotIcon, SquarePenIcon } from 'lucide-react'
import { type ReactNode, useMemo } from 'react'
import { useTranslation } from 'react-i18next'

import type { DropPayload } from '@renderer/components/grouped-list'
import { renderAssistantEntityIcon } from '@renderer/components/entity-icon'
import { toast } from '@renderer/components/kit'
import { type EntityRailItem, ResourceEntityRail, ResourceList } from '@renderer/components/resource-list'
import { useAssistants } from '@renderer/hooks/assistants'
import { useGroups } from '@renderer/hooks/groups'
import { usePins } from '@renderer/hooks/pins'
import { useReorder } from '@renderer/hooks/reorder'
import { usePreference } from '@renderer/hooks/usePreference'
import { formatErrorMessageWithPrefix } from '@renderer/services/errors'

import { useAssistantMenu } from './useAssistantMenu'

/** Stands for the topics whose assistant is gone. */
export const UNLINKED_ASSISTANT_ENTITY_ID = 'unlinked'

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
  const menu = useAssistantMenu({ onCleared: onNewTopic })
  const { iconType } = menu
  const { moveItem } = useReorder('/assistants', { query: { limit: 500 } })

  const known = useMemo(() => new Set(assistants.map(({ id }) => id)), [assistants])
  const hasUnlinked = topics.some(({ assistantId }) => !known.has(assistantId ?? ''))
  const toItem = (assistant: Assistant): EntityRailItem => {
    const { id, name, orderKey, groupId } = assistant
    const group = groups.find((candidate) => candidate.id === groupId)
    const label = t('chat.conversation.new')
    return {
      id,
      name,
      orderKey,
      pinned: pinnedIds.includes(id),
      groupId: group?.id,
      groupName: group?.name,
      groupOrderKey: group?.orderKey,
      icon: renderAssistantEntityIcon(iconType, assistant),
      trailingAction: (
        <ResourceList.GroupHeaderActionButton
          aria-label={`${label}: ${name}`}
          title={label}
          onClick={() => onNewTopic(id)}
        >
          <SquarePenIcon aria-hidden />
        </ResourceList.GroupHeaderActionButton>
      ),
    }
  }
  const items: EntityRailItem[] = [
    ...pinnedIds.flatMap((id) => assistants.find((assistant) => assistant.id === id) ?? []),
    ...assistants.filter(({ id }) => !pinnedIds.includes(id)),
  ].map(toItem)
  if (hasUnlinked) {
    items.push({
      id: UNLINKED_ASSISTANT_ENTITY_ID,
      name: t('chat.topics.group.unknown_assistant'),
      tooltip: t('chat.topics.group.unknown_assistant_tip'),
      icon: <BotIcon aria-hidden size={16} className="text-icon" />,
      reorderable: false,
    })
  }
  const assistantOf = ({ id }: EntityRailItem) => assistants.find((assistant) => assistant.id === id)
  const drop = (payload: DropPayload) => {
    if (payload.type !== 'item' || payload.overType !== 'item') return
    const anchor = payload.position === 'before' ? { before: payload.overId } : { after: payload.overId }
    moveItem(payload.activeId, anchor).catch((error: unknown) =>
      toast.error(formatErrorMessageWithPrefix(error, t('assistants.reorder.error.failed'))),
    )
  }
  return (
    <nav aria-label={t('globalSearch.groups.assistant')} className="group/list h-full">
      <ResourceEntityRail
        variant="assistant"
        items={items}
        selectedId={activeId}
        isGrouped={isGrouped}
        onSelect={onOpen}
        ariaLabel={t('globalSearch.groups.assistant')}
        getActions={(item) => {
          const assistant = assistantOf(item)
          return assistant ? menu.getActions(assistant) : []
        }}
        onAction={(item, action) => {
          const assistant = assistantOf(item)
          if (assistant) menu.run(assistant, action)
        }}
        draggable={!isGrouped}
        canDragItem={({ reorderable, pinned }) => reorderable !== false && !pinned}
        canDropItem={({ overId }) => overId !== UNLINKED_ASSISTANT_ENTITY_ID}
        onMove={drop}
        header={
          <div className="flex h-(--navbar-height) shrink-0 items-center gap-0.5 px-2">
            <ResourceList.Search
              aria-label={t('common.search')}
              placeholder={t('globalSearch.groups.assistant')}
            />
            {headerActions}
          </div>
        }
      />
    </nav>
  )
}
