import { MessageErrorBoundary } from '@renderer/components/error'
import { MessageContent } from '@renderer/components/message'

import type { MessageListItem } from '../types'

/** One that can't be drawn leaves the others alone. */
export function MessageBody({ message }: { message: MessageListItem }) {
  return (
    <MessageErrorBoundary>
      <MessageContent message={message} />
    </MessageErrorBoundary>
  )
}
