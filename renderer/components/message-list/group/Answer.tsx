import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import { cn } from '@renderer/components/kit'
import { getEndText } from '@renderer/components/message/layout/endText'
import { getMessageListItemModelName } from '@renderer/services/messages/messageListItem'

import { useMessageListState, useMessageParts, useMessageRenderConfig } from '../context'
import { MessageTokens } from '../tokens/MessageTokens'
import { MessageToolbar, SEEN_AT_HAND } from '../toolbar/MessageToolbar'
import type { MessageListItem } from '../types'
import { MessageBody } from './MessageBody'
import { SelectableMessage } from './SelectableMessage'
import { SpeakerHeading } from './SpeakerHeading'

interface AnswerProps {
  message: MessageListItem
  /** Who answered, where several models did. */
  header?: ReactNode
  /** The second view of a message that stands in the list, too. */
  isCopy?: boolean
}

export function Answer({ message, header, isCopy = false }: AnswerProps) {
  const isComing = useMessageListState((state) => state.getMessageActivityState(message).isProcessing)
  const isAsking = useMessageListState((state) => state.getMessageActivityState(message).isApprovalAnchor)
  const { messageStyle } = useMessageRenderConfig()
  const { t } = useTranslation()
  const name = getMessageListItemModelName(message)
  return (
    <article
      id={isCopy ? undefined : `message-${message.id}`}
      data-message-id={isCopy ? undefined : message.id}
      aria-label={name}
      aria-roledescription={t('chat.message.role.answer')}
      // Screen readers say nothing of what is busy, and must not keep a question to themselves.
      aria-busy={isComing && !isAsking}
      className="group/message min-w-0 pt-2 outline-none"
    >
      {header ?? <SpeakerHeading name={name || t('chat.message.role.answer')} />}
      <SelectableMessage
        messageId={message.id}
        className={cn('message-text', messageStyle === 'bubble' && 'rounded-2xl border bg-card px-4 py-3')}
        footer={
          // Its place is kept, so that nothing moves when the answer is complete.
          isComing ? (
            <div className="h-8" />
          ) : (
            <AnswerToolbar message={message} isNamed={header !== undefined} />
          )
        }
      >
        <MessageBody message={message} />
      </SelectableMessage>
    </article>
  )
}

interface AnswerToolbarProps {
  message: MessageListItem
  /** Who answered stands above it. */
  isNamed: boolean
}

function AnswerToolbar({ message, isNamed }: AnswerToolbarProps) {
  const { t } = useTranslation()
  const parts = useMessageParts(message.id)
  const isLast = useMessageListState(({ messages }) => messages.at(-1)?.id === message.id)
  const hasFailed = parts.some(({ type }) => type === 'data-error')
  // Tomorrow nobody will remember why it ends in the middle.
  const hasText = parts.some((part) => part.type === 'text' && part.text)
  const cut = hasText ? getEndText(message, parts) : undefined
  return (
    <MessageToolbar message={message} isKept={cut !== undefined || (isLast && !isNamed && !hasFailed)}>
      {cut && <span className={DETAIL}>{t(cut)}</span>}
      <div className={cn('flex min-w-0 items-center', SEEN_AT_HAND)}>
        {!isNamed && <span className={DETAIL}>{getMessageListItemModelName(message)}</span>}
        <MessageTokens message={message} />
      </div>
    </MessageToolbar>
  )
}

const DETAIL = 'truncate px-1.5 text-xs text-muted-foreground'
