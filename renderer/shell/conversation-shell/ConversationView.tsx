import { type MouseEvent, type ReactNode, useCallback, useEffect, useMemo, useRef } from 'react'

import { ComposerCore } from '@renderer/components/composer/ComposerCore'
import { ComposerOverridesProvider } from '@renderer/components/composer/overrides'
import { ToolRequests } from '@renderer/components/composer/requests/ToolRequests'
import { ReadFailure } from '@renderer/components/error/ReadFailure'
import {
  type MessageListActions,
  MessageListProvider,
  type MessageListRuntime,
  useMessageListCapabilities,
} from '@renderer/components/message-list'
import { MessageList } from '@renderer/components/message-list/MessageList'
import { SelectionContextMenu } from '@renderer/components/message/selection'
import type { SendInput, useConversationRuntime } from '@renderer/conversation/useConversationRuntime'
import type { TopicMessages } from '@renderer/conversation/tree/useTopicMessages'
import { useConversationListValue } from '@renderer/conversation/useConversationListValue'
import { useLocateMessage } from '@renderer/conversation/useLocateMessage'
import type { RendererTopic } from '@renderer/hooks/topics'

import { ConversationStageCenter, MessageListInitialLoading } from './ConversationStage'
import { useShowWishedMessage } from './useShowWishedMessage'

type History = Pick<
  TopicMessages,
  'uiMessages' | 'siblingsMap' | 'hasOlder' | 'loadOlder' | 'loadUntil' | 'refresh' | 'isLoading' | 'error'
>

interface ComposerPlace {
  /** Nothing was said yet. */
  isEmpty: boolean
  onLocate: (messageId: string) => unknown
  /** Shows the end of the conversation, and what comes there. */
  onFollow: () => void
  /** Answers whether the message is on its way. */
  onSend: (input: SendInput) => Promise<boolean>
}

interface ConversationViewProps {
  /** The topic or session that the search means. */
  id: string
  topic: RendererTopic
  history: History
  runtime: Pick<
    ReturnType<typeof useConversationRuntime>,
    'activeExecutions' | 'awaitingApprovalAnchors' | 'isFulfilled' | 'markSeen' | 'send'
  >
  /** What its messages can do. Hand in the same while nothing has changed. */
  actions: MessageListActions
  /** Known before its messages are read. */
  isNew?: boolean
  /** The messages come later than the composer. */
  isDeferred?: boolean
  greeting: ReactNode
  renderComposer: (place: ComposerPlace) => ReactNode
}

/** What was said in a topic or a session, and the place to go on. */
export function ConversationView({
  id,
  topic,
  history,
  runtime,
  actions: own,
  isNew = false,
  isDeferred = false,
  greeting,
  renderComposer,
}: ConversationViewProps) {
  const list = useRef<MessageListRuntime>(null)
  const locateMessage = useLocateMessage(list, history)
  const isLoading = history.isLoading || isDeferred
  useShowWishedMessage(id, isLoading, locateMessage)
  const capabilities = useMessageListCapabilities()
  const { loadOlder, loadUntil } = history
  const actions = useMemo<MessageListActions>(
    () => ({
      ...capabilities.actions,
      ...own,
      loadOlder,
      loadUntil: ({ messageId, createdAt }) => loadUntil(messageId, createdAt),
      locateMessage,
      bindRuntime(runtimeOfList) {
        list.current = runtimeOfList
        return () => (list.current = null)
      },
    }),
    [capabilities.actions, own, loadOlder, loadUntil, locateMessage],
  )
  const { isFulfilled, markSeen, send } = runtime
  useEffect(() => {
    if (isFulfilled) markSeen()
  }, [isFulfilled, markSeen])
  const onFollow = useCallback(() => list.current?.scrollToBottom(), [])
  const onSend = useCallback(
    async (input: SendInput) => {
      // The question appears there as soon as it is stored.
      onFollow()
      const acknowledgement = await send(input)
      onFollow()
      return acknowledgement.mode !== 'blocked'
    },
    [send, onFollow],
  )

  const hasMessages = history.uiMessages.length > 0
  const isUnread = history.error !== undefined && !hasMessages
  const isEmpty = !hasMessages && !isUnread && (!history.isLoading || isNew)
  return (
    <ComposerOverridesProvider>
      <ConversationStageCenter
        placement={isEmpty ? 'home' : 'docked'}
        greeting={greeting}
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
          // Who chooses messages doesn't write.
          <div hidden={capabilities.state.selection.isMultiSelectMode}>
            <ComposerCore
              fallback={
                <ComposerAt
                  isEmpty={isEmpty}
                  onLocate={locateMessage}
                  onFollow={onFollow}
                  onSend={onSend}
                  renderComposer={renderComposer}
                />
              }
            />
          </div>
        }
      />
    </ComposerOverridesProvider>
  )
}

const ComposerAt = ({
  renderComposer,
  ...place
}: ComposerPlace & Pick<ConversationViewProps, 'renderComposer'>) => renderComposer(place)

/** Stands apart from the composer, because it changes with every frame while an answer comes. */
function MessageArea(conversation: Parameters<typeof useConversationListValue>[0]) {
  return (
    <MessageListProvider value={useConversationListValue(conversation)}>
      <SelectionContextMenu>
        <div className="contents">
          {/* Whoever edits a question wants the menu of a text field. */}
          <div className="contents" onContextMenu={keepFromFields}>
            <MessageList enableSearch />
          </div>
        </div>
      </SelectionContextMenu>
      <ToolRequests />
    </MessageListProvider>
  )
}

function keepFromFields(event: MouseEvent): void {
  const isField = (event.target as Element).closest('input, textarea, [contenteditable=true]')
  if (isField) event.stopPropagation()
}
