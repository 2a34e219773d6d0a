import { isDataApiNotFoundError } from '@shared/data/api/errors'
import type { Topic } from '@shared/data/topic'
import { useCallback, useEffect, useEffectEvent, useMemo, useRef } from 'react'
import { useTranslation } from 'react-i18next'

import { useCommandHandler } from '@renderer/command'
import { hasDraft } from '@renderer/components/composer/drafts'
import { ReadFailure } from '@renderer/components/error/ReadFailure'
import { toast } from '@renderer/components/kit'
import { RenamePopup } from '@renderer/components/resource-actions'
import { ConversationSidebarToggleButton } from '@renderer/components/resource-list'
import { useAssistants } from '@renderer/hooks/assistants'
import { mapApiTopicToRendererTopic, useTopicById, useTopicMutations } from '@renderer/hooks/topics'
import { usePersistCache } from '@renderer/hooks/useCache'
import { usePreference } from '@renderer/hooks/usePreference'
import { formatErrorMessage } from '@renderer/services/errors'
import { openRoute } from '@renderer/services/openRoute'
import {
  ConversationShell,
  ConversationTopBarPortalHost,
  RightPanelViewport,
  useConversationCenterSurface,
  useConversationShellPaneState,
} from '@renderer/shell/conversation-shell'
import { urlForTopic } from '@renderer/shell/navigation/conversationRoute'
import { useCloseCurrentTab } from '@renderer/shell/navigation/useCloseCurrentTab'
import { useTabSelfVisuals } from '@renderer/shell/navigation/useTabSelfVisuals'
import { resolveChatEntryTopicId } from '@renderer/shell/sources/entryResolvers'
import { useAssistantTopics } from '@renderer/shell/sources/ResourceViewSourceProvider'
import { parseChatRouteSearch } from '@renderer/shell/tabs/routes'
import { useRouteSearch, useTabNavigate } from '@renderer/shell/tabs/useRoute'
import { useWindowFrame } from '@renderer/shell/window/WindowFrame'

import { TopicHistory } from '../history/TopicHistory'
import { Conversation } from './Conversation'
import { TopicRightPaneProvider, TopicRightPaneShortcuts } from './topicPanels'
import { TopicListMenu } from './topics/TopicListMenu'
import { useConversationLists } from './topics/useConversationLists'

/** The conversations and the one that is open, or one alone. */
export function ChatPage() {
  const { topicId, view } = useRouteSearch(parseChatRouteSearch)
  const { mode } = useWindowFrame()
  const isAlone = topicId !== undefined && (view === 'message' || mode === 'window')
  return isAlone ? <SingleConversation topicId={topicId} /> : <Conversations topicId={topicId} />
}

/** A window for one conversation stays with it. */
const openTopic = (topicId: string) => openRoute('/app/chat', { topicId })

function SingleConversation({ topicId }: { topicId: string }) {
  const { topic: stored, error, refetch } = useTopicById(topicId)
  const close = useCloseCurrentTab()
  const isDeleted = isDataApiNotFoundError(error)
  useEffect(() => {
    if (isDeleted) close()
  }, [isDeleted, close])
  return (
    <TopicRightPaneProvider topic={stored} onOpenTopic={openTopic}>
      <ConversationShell
        topBar={<ConversationTopBarPortalHost />}
        topRightTool={<TopicRightPaneShortcuts />}
        showTopRightToolWhenPaneOpen
        rightPane={<RightPanelViewport />}
        center={
          stored ? (
            <OpenTopic stored={stored} />
          ) : (
            error && !isDeleted && <ReadFailure error={error} onRetry={refetch} />
          )
        }
      />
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

  const isNowhere = topicId === undefined || (isDataApiNotFoundError(readError) && isFullyLoaded)
  const enter = useEffectEvent(async (isWanted: () => boolean) => {
    try {
      const id = await resolveChatEntryTopicId()
      if (!isWanted()) return
      if (id) navigate(urlForTopic(id), { replace: true })
      else await create()
    } catch (failure) {
      toast.error(formatErrorMessage(failure))
    }
  })
  useEffect(() => {
    if (!isNowhere) return
    let isWanted = true
    void enter(() => isWanted)
    return () => {
      isWanted = false
    }
  }, [isNowhere])

  const [, setLastId] = usePersistCache('ui.chat.last_used_topic_id')
  const shownId = topic?.id
  useEffect(() => {
    if (shownId) setLastId(shownId)
  }, [shownId, setLastId])

  const [isListShown, setIsListShown] = usePreference('topic.tab.show')
  const pane = useConversationShellPaneState({
    persistedPaneOpen: isListShown,
    // The setter has told of a failure in the log, and the list shows what is stored.
    setPersistedPaneOpen: (isOpen) => void setIsListShown(isOpen).catch(() => {}),
  })
  const surface = useConversationCenterSurface({ conversationKey: shownId ?? '' })
  const { list, resourcePane } = useConversationLists({
    topics,
    topic,
    onOpen: open,
    onNewTopic: create,
    menu: <TopicListMenu onOpenHistory={surface.toggleHistory} />,
    failure: topic && error && <ReadFailure error={error} onRetry={refetch} className="shrink-0 p-2" />,
  })
  const sidebarToggle = (
    <ConversationSidebarToggleButton
      sidebarOpen={pane.shellPaneOpen}
      onSidebarToggle={pane.toggleShellPane}
      tooltipPlacement="bottom"
    />
  )
  const shell = {
    pane: list,
    paneOpen: pane.shellPaneOpen,
    onPaneCollapse: () => pane.setShellPaneOpen(false),
    onPaneAutoCollapseChange: pane.handlePaneAutoCollapseChange,
  }
  return (
    <TopicRightPaneProvider
      key={resourcePane ? 'right' : 'left'}
      topic={topic}
      resourcePane={resourcePane}
      present={!surface.historyActive}
      onOpenTopic={open}
    >
      {surface.historyActive ? (
        <ConversationShell
          {...shell}
          center={
            <TopicHistory
              topics={topics}
              activeId={shownId}
              isLoading={source.isLoadingAll}
              onShow={open}
              onOpen={(id) => {
                surface.closeSurface()
                open(id)
              }}
              onClose={surface.closeSurface}
              toolbarLeading={sidebarToggle}
            />
          }
        />
      ) : (
        <ConversationShell
          {...shell}
          topBar={<ConversationTopBarPortalHost>{sidebarToggle}</ConversationTopBarPortalHost>}
          topRightTool={<TopicRightPaneShortcuts />}
          showTopRightToolWhenPaneOpen
          rightPane={<RightPanelViewport />}
          center={
            topic ? <OpenTopic stored={topic} /> : error && <ReadFailure error={error} onRetry={refetch} />
          }
        />
      )}
    </TopicRightPaneProvider>
  )
}

/** Opens a new topic, or one that nobody has written in: it is as good. */
function useCreateTopic(
  topics: readonly Topic[],
  shownAssistantId: string | null | undefined,
  open: (topicId: string) => void,
): (assistantId?: string) => Promise<void> {
  const { assistants } = useAssistants()
  const { createTopic } = useTopicMutations()
  const isCreating = useRef(false)
  return async (chosenAssistantId) => {
    if (isCreating.current) return
    isCreating.current = true
    try {
      const assistantId = chosenAssistantId ?? shownAssistantId ?? assistants[0]?.id
      const unused = topics.find(
        (other) =>
          other.activeNodeId === null &&
          !other.name &&
          other.assistantId === assistantId &&
          !hasDraft(other.id),
      )
      open((unused ?? (await createTopic({ assistantId }))).id)
    } catch (error) {
      toast.error(formatErrorMessage(error))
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
    await patchTopic(stored.id, { name, isNameManuallyEdited: true }).catch((error: unknown) =>
      toast.error(formatErrorMessage(error)),
    )
  })
  const topic = useMemo(() => mapApiTopicToRendererTopic(stored), [stored])
  useTabSelfVisuals({ title: topic.name || t('chat.conversation.new'), appId: 'assistants' })
  return <Conversation key={topic.id} topic={topic} />
}
