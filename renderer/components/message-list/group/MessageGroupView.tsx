import { memo } from 'react'

import type { MessageGroup } from '../groups'
import { Answer } from './Answer'
import { Question } from './Question'

/** A question, or all answers to one. */
export const MessageGroupView = memo(function MessageGroupView({
  group: [key, items],
}: {
  group: MessageGroup
}) {
  return (
    // No margins: the list adds up the heights of its groups.
    <div data-message-key={key} className="flow-root">
      {items.map((message) =>
        message.role === 'user' ? (
          <Question key={message.id} message={message} />
        ) : (
          <Answer key={message.id} message={message} hasCompany={items.length > 1} />
        ),
      )}
    </div>
  )
})
