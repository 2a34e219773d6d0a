import { memo } from 'react'

import type { MessageListItem } from '@renderer/components/message-list'

import { Answer } from './Answer'
import { Question } from './Question'

/** A question, or all answers to one. Outside the window it costs no layout. */
export const MessageGroupView = memo(function MessageGroupView({
  items,
}: {
  items: readonly MessageListItem[]
}) {
  return (
    <div className="[contain-intrinsic-size:auto_120px] [content-visibility:auto]">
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
