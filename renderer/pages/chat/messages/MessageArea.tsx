import type { MouseEvent } from 'react'

import { ToolRequests } from '@renderer/components/composer/requests/ToolRequests'
import { MessageListProvider } from '@renderer/components/message-list'
import { MessageList } from '@renderer/components/message-list/MessageList'
import { SelectionContextMenu } from '@renderer/components/message/selection'
import { useConversationListValue } from '@renderer/conversation/useConversationListValue'

function keepFromFields(event: MouseEvent): void {
  const isField = (event.target as Element).closest('input, textarea, [contenteditable=true]')
  if (isField) event.stopPropagation()
}

/** Stands apart from the composer, because it changes with every frame while an answer comes. */
export function MessageArea(conversation: Parameters<typeof useConversationListValue>[0]) {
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
