import type { Topic } from '@shared/data/topic'
import type { ReactNode } from 'react'

import { useAssistants } from '@renderer/hooks/assistants'
import { usePreference } from '@renderer/hooks/usePreference'
import { findLatestUpdated } from '@renderer/shell/conversation-shell'

import { AssistantRail, UNLINKED_ASSISTANT_ENTITY_ID } from './AssistantRail'
import { TopicList } from './TopicList'

interface ConversationListsOptions {
  topics: readonly Topic[]
  /** The one that is open. */
  topic: Topic | undefined
  onOpen: (topicId: string | undefined) => void
  onNewTopic: (assistantId: string) => unknown
  /** Stands at the top of the list. */
  menu: ReactNode
  failure: ReactNode
}

/** The chats at the left; or, where the user wants it so, the assistants there and their chats at the right. */
export function useConversationLists({
  topics,
  topic,
  onOpen,
  onNewTopic,
  menu,
  failure,
}: ConversationListsOptions): { list: ReactNode; resourcePane?: ReactNode } {
  const [position] = usePreference('ui.topic_list.position')
  const { assistants } = useAssistants()
  const common = { activeId: topic?.id, onOpen, onNewTopic, failure }
  if (position === 'left') return { list: <TopicList {...common} topics={topics} headerActions={menu} /> }

  const entityOf = ({ assistantId }: Topic) =>
    assistants.some(({ id }) => id === assistantId) ? assistantId! : UNLINKED_ASSISTANT_ENTITY_ID
  const entityId = topic && entityOf(topic)
  const topicsOf = (id: string | undefined) => topics.filter((other) => entityOf(other) === id)
  return {
    list: (
      <AssistantRail
        topics={topics}
        activeId={entityId}
        onNewTopic={onNewTopic}
        headerActions={menu}
        onOpen={(id) => {
          const latest = findLatestUpdated(topicsOf(id))
          if (latest) onOpen(latest.id)
          else onNewTopic(id)
        }}
      />
    ),
    resourcePane: <TopicList {...common} topics={topicsOf(entityId)} />,
  }
}
