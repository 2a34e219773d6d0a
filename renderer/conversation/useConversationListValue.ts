import { useCallback, useMemo, useSyncExternalStore } from 'react'

import { type RendererTopic, TopicType } from '@renderer/hooks/topics'
import { toMessageListItem, type UiMessage } from '@renderer/services/messages/messageListItem'

import { messageTranslations } from './actions/MessageTranslations'
import { useExecutionOverlay } from './stream/useExecutionOverlay'
import { isRenderableConversationMessage } from './tree/messageTree'
import type { TopicMessages } from './tree/useTopicMessages'

import { defaultMessageRenderConfig } from '@renderer/components/message-list/preferences'
import type {
  MessageListActions,
  MessageListItem,
  MessageListMeta,
  MessageListState,
  MessageListValue,
} from '@renderer/components/message-list/types'
import {
  getCachedMessageUiState,
  updateCachedMessageUiState,
} from '@renderer/components/message-list/uiState'

import type { useConversationRuntime } from './useConversationRuntime'
import { useMessageStreamingLayers } from './useMessageStreamingLayers'

interface ListValueOptions {
  topic: RendererTopic
  history: Pick<TopicMessages, 'uiMessages' | 'siblingsMap' | 'hasOlder'>
  runtime: Pick<ReturnType<typeof useConversationRuntime>, 'activeExecutions' | 'awaitingApprovalAnchors'>
  actions: MessageListActions
  meta?: MessageListMeta
  /** Laid over what a conversation has by itself. */
  state?: Partial<MessageListState>
}

/**
 * The value of a conversation for `MessageListProvider`. It changes with every frame while an answer comes: call it in the
 * component around the list, away from the composer.
 */
export function useConversationListValue({
  topic,
  history,
  runtime: { activeExecutions, awaitingApprovalAnchors },
  actions,
  meta = NO_META,
  state,
}: ListValueOptions): MessageListValue {
  const { uiMessages, siblingsMap, hasOlder } = history
  const { overlay, liveAssistants } = useExecutionOverlay(topic.id)
  const messages = useListItems(uiMessages, topic)
  const translationOverlay = useSyncExternalStore(
    messageTranslations.subscribe,
    messageTranslations.getOverlay,
  )
  const { partsByMessageId, streamingLayers } = useMessageStreamingLayers({
    messages: uiMessages,
    overlay,
    liveAssistants,
    executions: activeExecutions,
  })

  const getMessageActivityState = useCallback<MessageListState['getMessageActivityState']>(
    ({ id, status }) => {
      const isMeant = (anchor: { anchorMessageId: string }) => anchor.anchorMessageId === id
      const isApprovalAnchor = awaitingApprovalAnchors.some(isMeant)
      const isProcessing = status === 'pending' || isApprovalAnchor || activeExecutions.some(isMeant)
      return { isProcessing, isStreamTarget: isProcessing, isApprovalAnchor }
    },
    [activeExecutions, awaitingApprovalAnchors],
  )
  const getMessageSiblings = useCallback(
    ({ id }: MessageListItem) => {
      const group = siblingsMap[id]
      return group && { group, activeIndex: group.findIndex((sibling) => sibling.id === id) }
    },
    [siblingsMap],
  )

  return useMemo(
    () => ({
      state: {
        ...DEFAULT_STATE,
        topic,
        messages,
        partsByMessageId,
        streamingLayers,
        hasOlder,
        getMessageActivityState,
        getMessageSiblings,
        translationOverlay,
        aiUsageMessageKind: topic.type === TopicType.Session ? 'agent-session' : 'chat',
        ...state,
      },
      actions,
      meta,
    }),
    [
      topic,
      messages,
      partsByMessageId,
      streamingLayers,
      hasOlder,
      getMessageActivityState,
      getMessageSiblings,
      translationOverlay,
      state,
      actions,
      meta,
    ],
  )
}

const NO_META: MessageListMeta = { selectionLayer: false }

const DEFAULT_STATE = {
  messageNavigation: 'none',
  renderConfig: defaultMessageRenderConfig,
  selection: { enabled: false, isMultiSelectMode: false, selectedMessageIds: [] },
  messageUiStateCache: {
    getMessageUiState: getCachedMessageUiState,
    updateMessageUiState: updateCachedMessageUiState,
  },
} satisfies Partial<MessageListState>

/** A message keeps its item until it is stored anew: while it is written, its parts alone change. */
function useListItems(
  messages: readonly UiMessage[],
  { id: topicId, assistantId }: RendererTopic,
): readonly MessageListItem[] {
  const toItem = useMemo(
    () => rememberItems({ topicId, assistantId: assistantId ?? '' }),
    [topicId, assistantId],
  )
  return useMemo(() => messages.filter(isRenderableConversationMessage).map(toItem), [messages, toItem])
}

function rememberItems(place: Parameters<typeof toMessageListItem>[1]) {
  const items = new WeakMap<UiMessage, MessageListItem>()
  return (message: UiMessage): MessageListItem => {
    const item = items.get(message) ?? toMessageListItem(message, place)
    items.set(message, item)
    return item
  }
}
