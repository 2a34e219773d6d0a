import { useMemo } from 'react'

import { MessageErrorBoundary } from '@renderer/components/error/MessageErrorBoundary'
import { cn, LoadingIcon } from '@renderer/components/kit'
import { MessageContent } from '@renderer/components/message'
import { ReadOut } from '@renderer/components/message/ReadOut'
import {
  MessageContentProvider,
  type MessageListItem,
  toLetters,
  useMessageListRenderConfig,
  useMessagePlatformActions,
} from '@renderer/components/message-list'
import { getRenderableText } from '@renderer/services/generate/messageText'
import { toMessageListItem, type UiMessage } from '@renderer/services/messages/messageListItem'

interface ShortMessagesProps {
  /** The oldest first. */
  messages: readonly UiMessage[]
  /** The last question has no whole answer yet. */
  isLoading: boolean
  /** The answer has begun to come; until then something turns below the question. */
  hasOutput: boolean
  /** The question was put together from a feature and a text that the person knows. */
  hidesFirst?: boolean
  /** Asks the question of a failed answer once more. */
  onRetry?: (answerId: string) => void
}

const NOWHERE = { assistantId: '', topicId: '' }

/**
 * A short conversation without all that surrounds a kept one. The view opens at its end and stays there while text
 * comes, unless somebody has scrolled away: put it into an element that scrolls and has `flex-col-reverse`.
 */
export function ShortMessages({
  messages,
  isLoading,
  hasOutput,
  hidesFirst = false,
  onRetry,
}: ShortMessagesProps) {
  const { renderConfig } = useMessageListRenderConfig()
  const platformActions = useMessagePlatformActions()
  const actions = useMemo(
    () => ({ ...platformActions, ...(onRetry && { regenerateMessage: onRetry }) }),
    [platformActions, onRetry],
  )
  const items = useMemo(() => messages.map((message) => toMessageListItem(message, NOWHERE)), [messages])
  const parts = useMemo(() => Object.fromEntries(messages.map(({ id, parts }) => [id, parts])), [messages])
  return (
    <MessageContentProvider
      messages={items}
      partsByMessageId={parts}
      renderConfig={renderConfig}
      actions={actions}
    >
      <div className="flex flex-col gap-3" style={toLetters(renderConfig)}>
        {items.slice(hidesFirst ? 1 : 0).map((item) => (
          <ShortMessage key={item.id} message={item} />
        ))}
        {isLoading && !hasOutput && <LoadingIcon size={16} className="text-muted-foreground" />}
      </div>
      <ReadOut
        coming={isLoading ? 'answer' : ''}
        getMarkdown={() => getRenderableText(messages.at(-1)?.parts)}
      />
    </MessageContentProvider>
  )
}

function ShortMessage({ message }: { message: MessageListItem }) {
  const isQuestion = message.role === 'user'
  return (
    <div
      data-ui="quick-assistant.message-item"
      className={cn(
        'max-w-200 message-text',
        isQuestion ? 'self-end rounded-lg bg-muted px-3 py-2' : 'w-full',
      )}
    >
      <MessageErrorBoundary>
        <MessageContent message={message} />
      </MessageErrorBoundary>
    </div>
  )
}
