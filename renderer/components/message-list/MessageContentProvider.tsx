import { type ReactNode, useMemo } from 'react'

import type { RendererTopic } from '@renderer/hooks/topics'

import { MessageListProvider } from './context'
import { defaultMessageRenderConfig, type MessageRenderConfig } from './preferences'
import type { MessageListActions, MessageListItem, MessageListState, PartsByMessageId } from './types'
import { getCachedMessageUiState, updateCachedMessageUiState } from './uiState'

interface MessageContentProviderProps {
  messages: readonly MessageListItem[]
  partsByMessageId: PartsByMessageId
  topic?: RendererTopic | undefined
  renderConfig?: Partial<MessageRenderConfig>
  actions?: MessageListActions
  children: ReactNode
}

const NO_ACTIONS: MessageListActions = {}

/** For messages that stand outside a list: they are shown, and nothing more. */
export function MessageContentProvider({
  messages,
  partsByMessageId,
  topic,
  renderConfig,
  actions = NO_ACTIONS,
  children,
}: MessageContentProviderProps) {
  const value = useMemo(() => {
    const state: MessageListState = {
      topic,
      messages,
      partsByMessageId,
      hasOlder: false,
      messageNavigation: 'none',
      renderConfig: { ...defaultMessageRenderConfig, ...renderConfig },
      selection: { enabled: false, isMultiSelectMode: false, selectedMessageIds: [] },
      getMessageActivityState({ status }) {
        const isProcessing = status === 'pending'
        return { isProcessing, isStreamTarget: isProcessing, isApprovalAnchor: false }
      },
      messageUiStateCache: {
        getMessageUiState: getCachedMessageUiState,
        updateMessageUiState: updateCachedMessageUiState,
      },
    }
    return { state, actions, meta: { selectionLayer: false } }
  }, [messages, partsByMessageId, topic, renderConfig, actions])
  return <MessageListProvider value={value}>{children}</MessageListProvider>
}
