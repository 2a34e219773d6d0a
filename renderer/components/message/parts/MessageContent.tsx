import { MessageScope, useMessageParts, useMessageRenderConfig } from '@renderer/components/message-list'
import { useTopicStreamSlice } from '@renderer/hooks/topics'
import { classifyTurn } from '@renderer/services/turnState'

import { useMessageCitations } from '../citations/useCitedText'
import { MessagePartsRendererContent } from '../layout/MessagePartsRendererContent'
import { useIsActiveTurnTarget } from '../markdown/reveal/useIsActiveTurnTarget'
import { CitationsList } from '../notices/CitationsList'
import type { ShownMessage } from './types'

/**
 * What a message says. Everything but the message itself comes from the `MessageListProvider` around it.
 *
 *     <MessageErrorBoundary><MessageContent message={message} /></MessageErrorBoundary>
 */
export function MessageContent({ message }: { message: ShownMessage }) {
  const { mentions = [] } = message
  return (
    <MessageScope value={message.id}>
      {mentions.length > 0 && (
        <div data-ui="chat.message-mentions" className="mb-1 flex flex-wrap gap-x-2 text-primary">
          {mentions.map(({ id, provider, name }) => (
            <span key={`${provider}::${id}`}>@{name}</span>
          ))}
        </div>
      )}
      <MessagePartsRenderer message={message} />
      {message.role === 'assistant' && message.status !== 'pending' && <Sources messageId={message.id} />}
    </MessageScope>
  )
}

function Sources({ messageId }: { messageId: string }) {
  const citations = useMessageCitations(messageId)
  return <CitationsList citations={citations} />
}

function MessagePartsRenderer({ message }: { message: ShownMessage }) {
  const { collapseCompletedToolHistory } = useMessageRenderConfig()
  return (
    <MessagePartsRendererContent
      message={message}
      messageParts={useMessageParts(message.id)}
      collapseCompletedToolHistory={collapseCompletedToolHistory}
      {...useTurnFlags(message)}
    />
  )
}

/** Whether the topic's turn is at this message, and whether pieces of it are coming. */
function useTurnFlags(message: ShownMessage) {
  const isTarget = useIsActiveTurnTarget(message)
  const status = useTopicStreamSlice(message.topicId, (turn) => (isTarget ? turn?.status : undefined))
  const turn = classifyTurn(status)
  const isActiveTurnProcessing = isTarget && (!status || turn.isTurnActive)
  const isLive = status ? turn.isStreamLive : message.status === 'pending'
  return { isActiveTurnProcessing, isStreamLive: isActiveTurnProcessing && isLive }
}
