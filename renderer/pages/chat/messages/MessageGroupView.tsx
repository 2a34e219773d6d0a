import { memo } from 'react'

import type { MessageGroup } from '@renderer/components/message-list'

import { Answer } from './Answer'
import { Question } from './Question'

/** A question, or all answers to one. Outside the window it costs no layout. */
export const MessageGroupView = memo(function MessageGroupView({
  group: [key, items],
}: {
  group: MessageGroup
}) {
  return (
    // It cuts off what sticks out, so that it leaves room for the frame around a button that has the focus.
    <div
      data-message-key={key}
      className="-mx-3 -mb-1 px-3 pb-1 [contain-intrinsic-size:auto_120px] [content-visibility:auto]"
    >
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
