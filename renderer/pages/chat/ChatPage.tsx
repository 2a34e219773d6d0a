import { isDataApiNotFoundError } from '@shared/data/api/errors'
import type { Topic } from '@shared/data/topic'
import { useEffect, useMemo, useRef } from 'react'
import { useTranslation } from 'react-i18next'

import { useCommandHandler } from '@renderer/command'
import { ReadFailure } from '@renderer/components/error/ReadFailure'
import { toast } from '@renderer/components/kit'
import { useAssistants } from '@renderer/hooks/assistants'
import {
  mapApiTopicToRendererTopic,
  useTopicById,
  useTopicMutations,
  useTopics,
} from '@renderer/hooks/topics'
import { usePersistCache } from '@renderer/hooks/useCache'
import { formatErrorMessage } from '@renderer/services/errors'
import { urlForTopic } from '@renderer/shell/navigation/conversationRoute'
import { useCloseCurrentTab } from '@renderer/shell/navigation/useCloseCurrentTab'
import { useTabSelfVisuals } from '@renderer/shell/navigation/useTabSelfVisuals'
import { PageFrame } from '@renderer/shell/page/PageFrame'
import { parseChatRouteSearch } from '@renderer/shell/tabs/routes'
import { useRouteSearch, useTabNavigate } from '@renderer/shell/tabs/useRoute'
import { useWindowFrame } from '@renderer/shell/window/WindowFrame'

import { readDraft } from './composer/drafts'
import { Conversation } from './Conversation'
import { TopicList } from './TopicList'

/** The conversations and the one that is open, or one alone. */
export function ChatPage() {
  const { topicId, view } = useRouteSearch(parseChatRouteSearch)
  const { mode } = useWindowFrame()
  const isAlone = topicId !== undefined && (view === 'message' || mode === 'window')
  return isAlone ? <SingleConversation topicId={topicId} /> : <Conversations topicId={topicId} />
}

function SingleConversation({ topicId }: { topicId: string }) {
  const { topic: stored, error, refetch } = useTopicById(topicId)
  const close = useCloseCurrentTab()
  const isDeleted = isDataApiNotFoundError(error)
  useEffect(() => {
    if (isDeleted) close()
  }, [isDeleted, close])
  return (
    <PageFrame>
      {stored && <OpenTopic stored={stored} />}
      {!stored && error && !isDeleted && <ReadFailure error={error} onRetry={refetch} />}
    </PageFrame>
  )
}

function Conversations({ topicId }: { topicId: string | undefined }) {
  const { topics, isLoading, error, refetch } = useTopics({ loadAll: true })
  const { assistants } = useAssistants()
  const { createTopic } = useTopicMutations()
  const navigate = useTabNavigate()
  const [lastId, setLastId] = usePersistCache('ui.chat.last_used_topic_id')
  const wantedId = topicId ?? lastId
  const { topic: wanted, isLoading: isWantedLoading } = useTopicById(wantedId)
  const isCreating = useRef(false)

  // The list has most topics at hand, so that nothing flickers while one is read.
  const listed = topics.find(({ id }) => id === wantedId)
  const topic = wanted ?? listed ?? (isWantedLoading ? undefined : topics[0])
  const shownId = topic?.id
  useEffect(() => {
    if (!shownId) return
    setLastId(shownId)
    if (shownId !== topicId) navigate(urlForTopic(shownId), { replace: true })
  }, [shownId, topicId, setLastId, navigate])
  const open = (id: string | undefined) => navigate(id ? urlForTopic(id) : '/app/chat')

  const create = async () => {
    if (isCreating.current) return
    isCreating.current = true
    try {
      const assistantId = topic?.assistantId ?? assistants[0]?.id
      // One that nobody has written in is as good as a new one.
      const unused = topics.find(
        (other) =>
          other.activeNodeId === null &&
          !other.name &&
          other.assistantId === assistantId &&
          !readDraft(other.id),
      )
      open((unused ?? (await createTopic({ assistantId }))).id)
    } catch (error) {
      void toast.error(formatErrorMessage(error))
    } finally {
      isCreating.current = false
    }
  }
  useCommandHandler('topic.create', () => void create())
  const isEmpty = !isLoading && !isWantedLoading && !error && topics.length === 0
  useEffect(() => {
    if (isEmpty) void create()
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- once for each time that the last one has gone.
  }, [isEmpty])

  const list = (
    <TopicList
      topics={topics}
      activeId={shownId}
      onOpen={open}
      failure={topic && error && <ReadFailure error={error} onRetry={refetch} className="shrink-0 p-2" />}
    />
  )
  return (
    <PageFrame list={list}>
      {!topic && error && <ReadFailure error={error} onRetry={refetch} />}
      {topic && <OpenTopic stored={topic} />}
    </PageFrame>
  )
}

function OpenTopic({ stored }: { stored: Topic }) {
  const { t } = useTranslation()
  const topic = useMemo(() => mapApiTopicToRendererTopic(stored), [stored])
  useTabSelfVisuals({ title: topic.name || t('chat.conversation.new') })
  return <Conversation key={topic.id} topic={topic} />
}
