import { ToolRequests } from '@renderer/components/composer/requests/ToolRequests'
import { MessageListProvider } from '@renderer/components/message-list'
import { MessageList } from '@renderer/components/message-list/MessageList'
import { SelectionContextMenu } from '@renderer/components/message/selection'
import { useConversationListValue } from '@renderer/conversation/useConversationListValue'

/** Stands apart from the composer, because it changes with every frame while an answer comes. */
export function SessionMessageArea(conversation: Parameters<typeof useConversationListValue>[0]) {
  return (
    <MessageListProvider value={useConversationListValue(conversation)}>
      <SelectionContextMenu>
        <div className="contents">
          <MessageList />
        </div>
      </SelectionContextMenu>
      <ToolRequests />
    </MessageListProvider>
  )
}
