import { useCallback, useDeferredValue, useEffect, useMemo, useRef } from 'react'
import { useTranslation } from 'react-i18next'

import { ComposerCore } from '@renderer/components/composer/ComposerCore'
import { ComposerOverridesProvider } from '@renderer/components/composer/overrides'
import { useDraftEditor } from '@renderer/components/composer/drafts'
import { ReadFailure } from '@renderer/components/error/ReadFailure'
import {
  type MessageListActions,
  type MessageListRuntime,
  useMessageListCapabilities,
} from '@renderer/components/message-list'
import { type SendInput, useChatRuntimeState } from '@renderer/conversation/actions/useChatRuntimeState'
import { findTopicMessages } from '@renderer/conversation/findTopicMessages'
import { useLocateMessage } from '@renderer/conversation/useLocateMessage'
import { useTopicMessages } from '@renderer/conversation/tree/useTopicMessages'
import { useAssistantApiById } from '@renderer/hooks/assistants'
import type { RendererTopic } from '@renderer/hooks/topics'
import {
  ConversationGreeting,
  ConversationStageCenter,
  MessageListInitialLoading,
} from '@renderer/shell/conversation-shell'

import { Composer } from './composer/Composer'
import { useMessageEditing } from './composer/useMessageEditing'
import { MessageArea } from './messages/MessageArea'
import { useMessageActions } from './messages/useMessageActions'
import { useShowWishedMessage } from './useShowWishedMessage'

interface ConversationProps {
  topic: RendererTopic
}

/** One topic: what was said, and the place to go on. */
export function Conversation({ topic }: ConversationProps) {
  const { t } = useTranslation()
  const { assistant } = useAssistantApiById(topic.assistantId)
  const history = useTopicMessages(topic.id)
  const runtime = useChatRuntimeState({ topicId: topic.id, history })
  const list = useRef<MessageListRuntime>(null)
  const locateMessage = useLocateMessage(list, history)
  // Who opens a conversation to write needn't wait until its messages are drawn.
  const isComposerThere = useDeferredValue(true, false)
  const isLoading = history.isLoading || !isComposerThere
  useShowWishedMessage(topic.id, isLoading, locateMessage)
  const capabilities = useMessageListCapabilities()
  const editor = useDraftEditor(topic.id)
  const editing = useMessageEditing(editor)
  const { startEditing } = editing
  const { isTurnActive } = runtime
  const messageActions = useMessageActions({ topic, history, isTurnActive, startEditing })
  const { loadOlder, loadUntil } = history
  const actions = useMemo<MessageListActions>(
    () => ({
      ...capabilities.actions,
      ...messageActions,
      loadOlder,
      loadUntil: ({ messageId, createdAt }) => loadUntil(messageId, createdAt),
      findMessages: (query) => findTopicMessages(topic.id, query),
      locateMessage,
      bindRuntime(runtimeOfList) {
        list.current = runtimeOfList
        return () => (list.current = null)
      },
    }),
    [topic.id, capabilities.actions, messageActions, loadOlder, loadUntil, locateMessage],
  )
  const { isFulfilled, markSeen, send } = runtime
  useEffect(() => {
    if (isFulfilled) markSeen()
  }, [isFulfilled, markSeen])

  const sendNow = useCallback(
    async (input: SendInput) => {
      // The question appears there as soon as it is stored.
      list.current?.scrollToBottom()
      const acknowledgement = await send(input)
      list.current?.scrollToBottom()
      return acknowledgement !== undefined && acknowledgement.mode !== 'blocked'
    },
    [send],
  )

  const hasMessages = history.uiMessages.length > 0
  const isUnread = history.error !== undefined && !hasMessages
  // Of a new topic that is known before its messages are read.
  const isEmpty = !hasMessages && !isUnread && (!history.isLoading || topic.activeNodeId === null)
  return (
    <ComposerOverridesProvider>
      <ConversationStageCenter
        placement={isEmpty ? 'home' : 'docked'}
        greeting={<ConversationGreeting avatar={assistant?.emoji} title={t('chat.empty.title')} />}
        main={
          isUnread ? (
            <ReadFailure error={history.error!} onRetry={history.refresh} />
          ) : isLoading ? (
            <MessageListInitialLoading />
          ) : (
            <MessageArea
              topic={topic}
              history={history}
              runtime={runtime}
              actions={actions}
              state={capabilities.state}
            />
          )
        }
        composer={
          <ComposerCore
            fallback={
              <Composer
                topic={topic}
                history={history}
                editor={editor}
                editing={editing}
                isTurnActive={isTurnActive}
                onLocate={locateMessage}
                onSend={sendNow}
                onStop={runtime.stop}
              />
            }
          />
        }
      />
    </ComposerOverridesProvider>
  )
}
