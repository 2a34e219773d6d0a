import type { Topic } from '@shared/data/topic'
import { SquarePenIcon } from 'lucide-react'
import { type ReactNode, useCallback, useEffect, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { CommandTooltip, useCommandRuntime } from '@renderer/command'
import type { DropPayload } from '@renderer/components/grouped-list'
import { ResourceListMoreButton } from '@renderer/components/action-menus'
import {
  type ResourceGroup,
  ResourceList,
  type RevealRequest,
  useResourceListPinnedState,
  useToday,
  withSoleGroupLabelHidden,
} from '@renderer/components/conversation-list'
import { renderAssistantEntityIcon } from '@renderer/components/entity-icon'
import { useAssistants } from '@renderer/hooks/assistants'
import { useGroups } from '@renderer/hooks/groups'
import { usePins } from '@renderer/hooks/pins'
import { useReorder } from '@renderer/hooks/reorder'
import { useTopicMutations } from '@renderer/hooks/topics'
import { useLatest } from '@renderer/hooks/useLatest'
import { usePreference } from '@renderer/hooks/usePreference'
import { labelled } from '@renderer/i18n/formats'
import { EVENT_NAMES, EventEmitter } from '@renderer/services/EventEmitter'
import { loggerService } from '@renderer/services/LoggerService'
import { tellFailure } from '@renderer/services/tellFailure'
import {
  ConversationList,
  ConversationRow,
  type ConversationRowActions,
} from '@renderer/shell/conversation-shell'
import { useCurrentTabId } from '@renderer/shell/tabs/TabsProvider'

import {
  createTagSections,
  getAssistantIdFromGroup,
  getTagFromSection,
  groupTopicsByAssistant,
  groupTopicsByTime,
  PINNED_GROUP_ID,
  sortAssistantsByTag,
} from './groups'
import { planTopicMove, type TopicMove } from './topicMoves'
import { useAssistantMenu } from './useAssistantMenu'
import { useTopicKeys } from './useTopicKeys'
import { useTopicMenu } from './useTopicMenu'

const logger = loggerService.withContext('TopicList')

interface TopicListProps {
  topics: readonly Topic[]
  activeId: string | undefined
  /** Without one the last topic is gone. */
  onOpen: (topicId: string | undefined) => void
  onNewTopic: (assistantId: string) => unknown
  /** Stand beside the search. */
  headerActions?: ReactNode
  /** Some couldn't be read. */
  hasFailed?: boolean
  /** Says why. */
  failure?: ReactNode
}

const idOf = ({ id }: Topic) => id

export function TopicList({
  topics: stored,
  activeId,
  onOpen,
  onNewTopic,
  headerActions,
  hasFailed,
  failure,
}: TopicListProps) {
  const { t } = useTranslation()
  const commands = useCommandRuntime()
  const menu = useTopicMenu()
  const pins = usePins('topic')
  const { pinnedIds, isPinned, togglePinned } = useResourceListPinnedState({
    pinnedIds: pins.pinnedIds,
    onTogglePin: pins.togglePinSoon,
  })
  const { topics, move } = useTopicMoves(stored)
  const { grouped, isByAssistant, assistants, sectionBy, isArranging } = useGroupedTopics(topics, pinnedIds)
  const { ordered } = grouped
  const groupBy = useMemo(
    () => withSoleGroupLabelHidden(grouped.groupBy, grouped.ordered, { ignoreGroupIds: [PINNED_GROUP_ID] }),
    [grouped],
  )
  useTopicKeys(ordered, activeId, onOpen)

  const openNeighbour = (gone: Topic) => {
    if (gone.id !== activeId) return
    const index = ordered.findIndex(({ id }) => id === gone.id)
    onOpen((ordered[index + 1] ?? ordered[index - 1])?.id)
  }
  const latest = useLatest({ menu, openNeighbour, isPinned, togglePinned })
  const actions = useMemo<ConversationRowActions<Topic>>(() => {
    // Once it is gone, a newer list no longer tells what stood beside it.
    const leaving = (topic: Topic) => {
      const { openNeighbour: openNext } = latest.current
      return () => openNext(topic)
    }
    return {
      getActions: (topic, startRename) =>
        latest.current.menu.getActions(topic, {
          isPinned: latest.current.isPinned(topic.id),
          togglePin: () => latest.current.togglePinned(topic.id),
          startRename,
          onRemoved: leaving(topic),
        }),
      remove: (topic) => latest.current.menu.remove(topic, leaving(topic)),
    }
  }, [latest])
  const revealRequest = useRevealRequest()
  const nameOf = useCallback((topic: Topic) => topic.name || t('chat.conversation.new'), [t])
  const renderTopic = useCallback(
    (topic: Topic) => (
      <ConversationRow item={topic} name={nameOf(topic)} topicId={topic.id} actions={actions} />
    ),
    [nameOf, actions],
  )

  const assistantMenu = useAssistantMenu({ onCleared: onNewTopic })
  const assistantOf = useCallback(
    ({ id }: ResourceGroup) => assistants.find((assistant) => assistant.id === getAssistantIdFromGroup(id)),
    [assistants],
  )
  const header = useLatest({ assistantMenu, onNewTopic })
  const { iconType } = assistantMenu
  const getGroupHeaderIcon = useCallback(
    (group: ResourceGroup) => {
      const assistant = assistantOf(group)
      return assistant && renderAssistantEntityIcon(iconType, assistant)
    },
    [assistantOf, iconType],
  )
  const getGroupHeaderAction = useCallback(
    (group: ResourceGroup) => {
      const assistant = assistantOf(group)
      if (!assistant) return null
      const label = labelled(t('chat.conversation.new'), assistant.name)
      return (
        <>
          <ResourceListMoreButton
            name={assistant.name}
            getActions={() => header.current.assistantMenu.getActions(assistant)}
          />
          <ResourceList.GroupHeaderActionButton
            data-ui="chat.topic-list.action.create"
            aria-label={label}
            title={t('chat.conversation.new')}
            onClick={() => header.current.onNewTopic(assistant.id)}
          >
            <SquarePenIcon aria-hidden />
          </ResourceList.GroupHeaderActionButton>
        </>
      )
    },
    [assistantOf, header, t],
  )

  const { moveItem: moveAssistant } = useReorder('/assistants', { query: { limit: 500 } })
  const { moveItem: moveTag } = useReorder('/groups', { query: { entityType: 'assistant' } })
  const drop = (payload: DropPayload<ResourceGroup>) => {
    if (payload.type === 'item') {
      const planned = planTopicMove(grouped, { ...payload, targetGroupId: payload.targetGroup.id })
      if (planned) move(planned)
      return
    }
    const ids = [payload.activeGroup.id, payload.overGroup.id]
    const isTag = ids.every(getTagFromSection)
    const [active, over] = ids.map(isTag ? getTagFromSection : getAssistantIdFromGroup)
    if (!active || !over) return
    const anchor = payload.sourceIndex < payload.targetIndex ? { after: over } : { before: over }
    const moveItem = isTag ? moveTag : moveAssistant
    moveItem(active, anchor).catch((error: unknown) => tellFailure(error, 'assistants.reorder.error.failed'))
  }

  return (
    <ConversationList
      name="chat.topic-list"
      label={t('chat.topics.title')}
      searchLabel={t('history.records.search.topics')}
      emptyText={t('chat.topics.empty.title')}
      isArranging={pins.isLoading || isArranging}
      buttons={
        <>
          {headerActions}
          <CommandTooltip command="topic.create" placement="bottom">
            <ResourceList.HeaderActionButton
              aria-label={t('chat.conversation.new')}
              onClick={() => commands.execute('topic.create')}
            >
              <SquarePenIcon aria-hidden />
            </ResourceList.HeaderActionButton>
          </CommandTooltip>
        </>
      }
      hasFailed={hasFailed}
      failure={failure}
      variant="topic"
      items={ordered}
      getItemId={idOf}
      getItemLabel={nameOf}
      groupBy={groupBy}
      sectionBy={sectionBy}
      selectedId={activeId}
      revealRequest={revealRequest}
      getGroupHeaderIcon={isByAssistant ? getGroupHeaderIcon : undefined}
      getGroupHeaderAction={isByAssistant ? getGroupHeaderAction : undefined}
      onSelectItem={onOpen}
      onRename={menu.rename}
      renderItem={renderTopic}
      drag={{
        draggable: isByAssistant,
        dragCapabilities: { groups: true },
        canDragItem: (topic) => !isPinned(topic.id),
        canDragGroup: ({ id }) => kindOfGroup(id) !== undefined,
        canDropGroup: ({ activeGroup, overGroup }) =>
          kindOfGroup(activeGroup.id) === kindOfGroup(overGroup.id),
        canDropItem: ({ overGroup }) => getAssistantIdFromGroup(overGroup.id) !== undefined,
        onMove: drop,
      }}
    />
  )
}

/** Assistants change places with assistants, their groups with groups. */
const kindOfGroup = (id: string) =>
  getAssistantIdFromGroup(id) ? 'assistant' : getTagFromSection(id) ? 'tag' : undefined

function useGroupedTopics(topics: readonly Topic[], pinnedIds: readonly string[]) {
  const { t } = useTranslation()
  const today = useToday()
  const { assistants, isLoading: areAssistantsLoading } = useAssistants()
  const { pinnedIds: pinnedAssistantIds, isLoading: arePinsLoading } = usePins('assistant')
  const { groups: tags, isLoading: areTagsLoading } = useGroups('assistant')
  const [isByTag] = usePreference('ui.topic_list.group_by_tag')
  const [mode] = usePreference('ui.topic_list.display_mode')
  const isByAssistant = mode === 'assistant'
  const inOrder = useMemo(() => {
    const pinned = pinnedAssistantIds.flatMap(
      (id) => assistants.find((assistant) => assistant.id === id) ?? [],
    )
    const ordered = [...pinned, ...assistants.filter((assistant) => !pinned.includes(assistant))]
    return isByTag ? sortAssistantsByTag(ordered, tags) : ordered
  }, [assistants, pinnedAssistantIds, isByTag, tags])
  const sectionBy = useMemo(
    () => (isByAssistant && isByTag ? createTagSections(assistants, tags, pinnedIds) : undefined),
    [isByAssistant, isByTag, assistants, tags, pinnedIds],
  )
  const grouped = useMemo(() => {
    const options = { topics, pinnedIds, t }
    return isByAssistant
      ? groupTopicsByAssistant({ ...options, assistants: inOrder })
      : groupTopicsByTime({ ...options, today })
  }, [topics, pinnedIds, inOrder, isByAssistant, today, t])
  const isArranging = areAssistantsLoading || arePinsLoading || areTagsLoading
  return { grouped, isByAssistant, assistants, sectionBy, isArranging }
}

/** A topic that was dropped stands in its new place at once, and goes back when that can't be stored. */
function useTopicMoves(stored: readonly Topic[]) {
  const { moveTopic } = useTopicMutations()
  const [moved, setMoved] = useState<TopicMove>()
  const topics = useMemo(
    // The store answers with another record, which then holds.
    () => (moved ? stored.map((topic) => (topic === moved.topic ? moved.shown : topic)) : stored),
    [stored, moved],
  )
  const move = (planned: TopicMove) => {
    const { topic, anchor, assistantId } = planned
    const base = moved?.shown === topic ? moved.topic : topic
    setMoved({ ...planned, topic: base })
    moveTopic(topic.id, { anchor, assistantId }).catch((error: unknown) => {
      setMoved(undefined)
      logger.error('Failed to reorder topic by assistant group', error)
    })
  }
  return { topics, move }
}

/** The row of a conversation to which somebody was led shows, whatever the list was searched for. */
function useRevealRequest(): RevealRequest | undefined {
  const tabId = useCurrentTabId()
  const [request, setRequest] = useState<RevealRequest>()
  useEffect(
    () =>
      EventEmitter.on(EVENT_NAMES.REVEAL_ACTIVE_RESOURCE_LIST, (asked: { tabId: string; itemId: string }) => {
        if (asked.tabId !== tabId) return
        setRequest({ requestId: crypto.randomUUID(), itemId: asked.itemId, clearQuery: true })
      }),
    [tabId],
  )
  return request
}
