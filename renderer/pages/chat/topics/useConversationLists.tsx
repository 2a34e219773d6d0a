import type { Topic } from '@shared/data/topic'
import type { ReactNode } from 'react'

import { useAssistants } from '@renderer/hooks/assistants'
import { usePreference } from '@renderer/hooks/usePreference'
import { arrangeConversationLists, UNLINKED_ENTITY_ID } from '@renderer/shell/conversation-shell'

import { AssistantRail } from './AssistantRail'
import { TopicList } from './TopicList'

interface ConversationListsOptions {
  topics: readonly Topic[]
  /** The one that is open. */
  topic: Topic | undefined
  onOpen: (topicId: string | undefined) => void
  onNewTopic: (assistantId: string) => unknown
  /** Stands at the top of the list. */
  menu: ReactNode
  /** Not all of the topics could be read. */
  hasFailed: boolean
  failure: ReactNode
}

/** The chats at the left; or, where the user wants it so, the assistants there and their chats at the right. */
export function useConversationLists({
  topics,
  topic,
  onOpen,
  onNewTopic,
  menu,
  hasFailed,
  failure,
}: ConversationListsOptions): { list: ReactNode; resourcePane?: ReactNode } {
  const [position] = usePreference('ui.topic_list.position')
  const { assistants } = useAssistants()
  return arrangeConversationLists({
    position,
    items: topics,
    active: topic,
    entityOf: ({ assistantId }) =>
      assistants.some(({ id }) => id === assistantId) ? assistantId! : UNLINKED_ENTITY_ID,
    onOpen,
    onNew: onNewTopic,
    renderList: (listed) => (
      <TopicList
        topics={listed}
        activeId={topic?.id}
        onOpen={onOpen}
        onNewTopic={onNewTopic}
        headerActions={position === 'left' && menu}
        hasFailed={hasFailed}
        failure={failure}
      />
    ),
    renderRail: (rail) => (
      <AssistantRail {...rail} topics={topics} onNewTopic={onNewTopic} headerActions={menu} />
    ),
  })
}
