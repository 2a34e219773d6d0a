import { useEffect, useMemo, useRef } from 'react'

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

import { readDraft } from './composer/drafts'
import { Conversation } from './Conversation'
import { TopicList } from './TopicList'

/** The conversations and the one that is open. */
export function ChatPage({ onOpenSettings }: { onOpenSettings: (route: string) => void }) {
  const { topics, isLoading, error, refetch } = useTopics({ loadAll: true })
  const { assistants } = useAssistants()
  const { createTopic } = useTopicMutations()
  const [lastId, setLastId] = usePersistCache('ui.chat.last_used_topic_id')
  const { topic: last, isLoading: isLastLoading } = useTopicById(lastId)
  const isCreating = useRef(false)

  // The list has most topics at hand, so that nothing flickers while one is read.
  const listed = topics.find(({ id }) => id === lastId)
  const stored = last ?? listed ?? (isLastLoading ? undefined : topics[0])
  const topic = useMemo(() => stored && mapApiTopicToRendererTopic(stored), [stored])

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
      setLastId((unused ?? (await createTopic({ assistantId }))).id)
    } catch (error) {
      void toast.error(formatErrorMessage(error))
    } finally {
      isCreating.current = false
    }
  }
  useCommandHandler('topic.create', () => void create())
  const isEmpty = !isLoading && !isLastLoading && !error && topics.length === 0
  useEffect(() => {
    if (isEmpty) void create()
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- once for each time that the last one has gone.
  }, [isEmpty])

  return (
    <div data-ui="chat.page" className="flex h-dvh bg-sidebar">
      <TopicList
        topics={topics}
        activeId={topic?.id}
        onOpen={(id) => setLastId(id ?? null)}
        failure={topic && error && <ReadFailure error={error} onRetry={refetch} className="shrink-0 p-2" />}
      />
      <main className="min-w-0 flex-1 border-l bg-background">
        {!topic && error && <ReadFailure error={error} onRetry={refetch} />}
        {topic && <Conversation key={topic.id} topic={topic} onOpenSettings={onOpenSettings} />}
      </main>
    </div>
  )
}
