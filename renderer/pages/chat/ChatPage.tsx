import { isDataApiNotFoundError } from '@shared/data/api/errors'
import type { Topic } from '@shared/data/topic'
import { useCallback, useEffect, useMemo, useRef } from 'react'
import { useTranslation } from 'react-i18next'

import { useCommandHandler } from '@renderer/command'
import { RenamePopup } from '@renderer/components/action-menus'
import { hasDraft } from '@renderer/components/composer/drafts'
import { ReadFailure } from '@renderer/components/error/ReadFailure'
import { getTopicBranch } from '@renderer/conversation/tree/TopicBranch'
import { useAssistantsApi } from '@renderer/hooks/assistants'
import { mapApiTopicToRendererTopic, useTopicById, useTopicMutations } from '@renderer/hooks/topics'
import { usePersistCache } from '@renderer/hooks/useCache'
import { EVENT_NAMES, EventEmitter } from '@renderer/services/EventEmitter'
import { openRoute } from '@renderer/services/openRoute'
import { tellFailure } from '@renderer/services/tellFailure'
import {
  ConversationPage,
  SingleConversation,
  useConversationEntry,
  useConversationPage,
} from '@renderer/shell/conversation-shell'
import { urlForTopic } from '@renderer/shell/navigation/conversationRoute'
import { useTabSelfVisuals } from '@renderer/shell/navigation/useTabSelfVisuals'
import { resolveChatEntryTopicId } from '@renderer/shell/sources/entryResolvers'
import { useAssistantTopics } from '@renderer/shell/sources/ResourceViewSourceProvider'
import { parseChatRouteSearch } from '@renderer/shell/tabs/routes'
import { useRouteSearch, useTabNavigate } from '@renderer/shell/tabs/useRoute'
import { useWindowFrame } from '@renderer/shell/window/WindowFrame'

import { TopicHistory } from './topics/TopicHistory'
import { Conversation } from './Conversation'
import { TopicRightPaneProvider, TopicRightPaneShortcuts } from './topicPanels'
import { TopicListMenu } from './topics/TopicListMenu'
import { useConversationLists } from './topics/useConversationLists'

/** The conversations and the one that is open, or one alone. */
export function ChatPage() {
  const { topicId, view } = useRouteSearch(parseChatRouteSearch)
  const { mode } = useWindowFrame()
  const isAlone = topicId !== undefined && (view === 'message' || mode === 'window')
  return isAlone ? <SingleTopic topicId={topicId} /> : <Conversations topicId={topicId} />
}

/** A window for one conversation stays with it. */
const openTopic = (topicId: string) => openRoute('/app/chat', { topicId })

function SingleTopic({ topicId }: { topicId: string }) {
  const { topic: stored, error, refetch } = useTopicById(topicId)
  return (
    <TopicRightPaneProvider topic={stored} onOpenTopic={openTopic}>
      <SingleConversation
        isGone={isDataApiNotFoundError(error)}
        error={error}
        onRetry={refetch}
        topRightTool={<TopicRightPaneShortcuts />}
      >
        {stored && <OpenTopic stored={stored} />}
      </SingleConversation>
    </TopicRightPaneProvider>
  )
}

function Conversations({ topicId }: { topicId: string | undefined }) {
  const source = useAssistantTopics()
  const { topics, isFullyLoaded, refetch } = source
  const error = source.error ?? source.refreshError
  const navigate = useTabNavigate()
  const open = useCallback(
    (id: string | undefined) => navigate(id ? urlForTopic(id) : '/app/chat'),
    [navigate],
  )
  const { topic: read, error: readError } = useTopicById(topicId)
  // The list has most topics at hand, so that nothing flickers while one is read.
  const topic = read ?? topics.find(({ id }) => id === topicId)
  const create = useCreateTopic(topics, topic?.assistantId, open)
  useCommandHandler('topic.create', () => void create())

  useConversationEntry({
    isNowhere: topicId === undefined || (isDataApiNotFoundError(readError) && isFullyLoaded),
    async findEntry() {
      const id = await resolveChatEntryTopicId()
      return id && urlForTopic(id)
    },
    onNone: create,
  })

  const [, setLastId] = usePersistCache('ui.chat.last_used_topic_id')
  const shownId = topic?.id
  useEffect(() => {
    if (shownId) setLastId(shownId)
  }, [shownId, setLastId])

  const page = useConversationPage(shownId, open, 'assistant')
  const { list, resourcePane } = useConversationLists({
    topics,
    topic,
    onOpen: page.open,
    onNewTopic: create,
    menu: <TopicListMenu onOpenHistory={page.toggleHistory} resourceMenuItems={page.resourceMenuItems} />,
    hasFailed: Boolean(error),
    failure: topic && error && <ReadFailure error={error} onRetry={refetch} className="shrink-0 p-2" />,
  })
  return (
    <TopicRightPaneProvider
      key={resourcePane ? 'right' : 'left'}
      topic={topic}
      resourcePane={resourcePane}
      present={page.isConversationShown}
      onOpenTopic={open}
    >
      <ConversationPage
        page={page}
        list={list}
        history={<TopicHistory {...page.historyProps} topics={topics} isLoading={source.isLoadingAll} />}
        topRightTool={<TopicRightPaneShortcuts />}
        onStartWith={create}
        center={
          topic ? <OpenTopic stored={topic} /> : error && <ReadFailure error={error} onRetry={refetch} />
        }
      />
    </TopicRightPaneProvider>
  )
}

/** Opens a new topic, or one that nobody has written in: it is as good. */
function useCreateTopic(
  topics: readonly Topic[],
  shownAssistantId: string | null | undefined,
  open: (topicId: string) => void,
): (assistantId?: string) => Promise<void> {
  const { assistants, hasLoaded } = useAssistantsApi()
  const { createTopic, refreshTopics } = useTopicMutations()
  const isCreating = useRef(false)
  return async (chosenAssistantId) => {
    if (isCreating.current) return
    isCreating.current = true
    try {
      // Chats keep the id of an assistant that was deleted.
      const shown = hasLoaded ? assistants.find(({ id }) => id === shownAssistantId)?.id : shownAssistantId
      const assistantId = chosenAssistantId ?? shown ?? assistants[0]?.id
      const unused = topics.find(
        (other) =>
          other.activeNodeId === null &&
          !other.name &&
          other.assistantId === assistantId &&
          !hasDraft(other.id) &&
          // The list hears of a first message a moment later.
          getTopicBranch(other.id).view.items.length === 0,
      )
      if (unused) {
        open(unused.id)
        // It may be open already.
        EventEmitter.emit(EVENT_NAMES.FOCUS_CHAT_COMPOSER, { topicId: unused.id })
        return
      }
      // Who begins a chat writes at once, and must not have to wait for the lists.
      open((await createTopic({ assistantId })).id)
      await refreshTopics()
    } catch (error) {
      tellFailure(error)
    } finally {
      isCreating.current = false
    }
  }
}

function OpenTopic({ stored }: { stored: Topic }) {
  const { t } = useTranslation()
  const { patchTopic } = useTopicMutations()
  useCommandHandler('topic.rename', async () => {
    const name = await RenamePopup.show({
      title: t('chat.topics.edit.title'),
      tip: t('chat.topics.edit.title_tip'),
      name: stored.name,
    })
    if (name === null || name === stored.name) return
    await patchTopic(stored.id, { name, isNameManuallyEdited: true }).catch(tellFailure)
  })
  const topic = useMemo(() => mapApiTopicToRendererTopic(stored), [stored])
  useTabSelfVisuals({ title: topic.name, titleKey: 'chat.conversation.new', appId: 'assistants' })
  return <Conversation key={topic.id} topic={topic} />
}
