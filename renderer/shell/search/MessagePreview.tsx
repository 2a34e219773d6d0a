import { splitKeywordsToTerms, termPattern } from '@shared/data/search'
import { useEffect, useMemo, useRef } from 'react'

import { ReadFailure } from '@renderer/components/error/ReadFailure'
import { Scrollbar } from '@renderer/components/kit'
import { MessageContent, type ShownMessage } from '@renderer/components/message'
import {
  defaultMessageRenderConfig,
  MessageListProvider,
  type MessageListState,
  useMessagePlatformActions,
} from '@renderer/components/message-list'
import { useQuery } from '@renderer/hooks/dataApi'

import { highlightPreviewMatches } from './highlightPreview'
import type { MessageSearchResult } from './types'

/** The whole of a found message, with the words marked and the first of them in view. */
export function MessagePreview({ result, query }: { result: MessageSearchResult; query: string }) {
  const { messageId } = result
  const topicMessage = useQuery('/messages/:id', {
    params: { id: messageId },
    enabled: result.sourceType === 'topic',
    fetchOptions: { keepPreviousData: false },
  })
  const sessionMessage = useQuery('/agent-sessions/:sessionId/messages/:messageId', {
    params: { sessionId: result.sourceType === 'session' ? result.sessionId : '', messageId },
    enabled: result.sourceType === 'session',
    fetchOptions: { keepPreviousData: false },
  })
  const { data: message, error, refetch } = result.sourceType === 'topic' ? topicMessage : sessionMessage
  const actions = useMessagePlatformActions()
  const parts = message?.data.parts
  const value = useMemo(
    () => ({
      state: {
        partsByMessageId: { [messageId]: parts ?? [] },
        renderConfig: defaultMessageRenderConfig,
      } as unknown as MessageListState,
      actions,
      meta: { selectionLayer: false },
    }),
    [messageId, parts, actions],
  )

  const body = useRef<HTMLDivElement>(null)
  useEffect(() => {
    const terms = splitKeywordsToTerms(query).map(termPattern)
    if (!parts || !body.current || !terms.length) return undefined
    return highlightPreviewMatches(body.current, new RegExp(terms.join('|'), 'giu'))
  }, [parts, query])

  if (error) return <ReadFailure error={error} onRetry={refetch} />
  if (!message) return null
  const shown: ShownMessage = {
    id: messageId,
    role: message.role === 'assistant' ? 'assistant' : 'user',
    topicId: '',
    assistantId: '',
    parentId: null,
    status: 'success',
    createdAt: message.createdAt,
  }
  return (
    <Scrollbar className="size-full px-5">
      <MessageListProvider value={value}>
        <div ref={body} className="py-4 text-base">
          <MessageContent message={shown} />
        </div>
      </MessageListProvider>
    </Scrollbar>
  )
}
