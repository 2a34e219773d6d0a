import { CopyIcon, RefreshCwIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { ModelAvatar } from '@renderer/components/kit'
import {
  getMessageListItemModel,
  getMessageListItemModelName,
} from '@renderer/services/messages/messageListItem'

import { useMessageListActions, useMessageListState, useMessageParts } from '../context'
import { textOf } from '../textOf'
import type { MessageListItem } from '../types'
import { MessageBody } from './MessageBody'
import { MessageButton, MessageButtons, VersionSwitch } from './MessageButtons'

interface AnswerProps {
  message: MessageListItem
  /** Several models answered; each says which one it is. */
  hasCompany: boolean
}

export function Answer({ message, hasCompany }: AnswerProps) {
  const isComing = useMessageListState((state) => state.getMessageActivityState(message).isProcessing)
  const isAsking = useMessageListState((state) => state.getMessageActivityState(message).isApprovalAnchor)
  const name = getMessageListItemModelName(message)
  return (
    <article
      data-message-id={message.id}
      aria-label={name}
      // Screen readers say nothing of what is busy, and must not keep a question to themselves.
      aria-busy={isComing && !isAsking}
      className="group/message pt-2"
    >
      {hasCompany && (
        <div className="mb-2 flex items-center gap-2 text-sm font-medium">
          <ModelAvatar model={getMessageListItemModel(message)} size={20} />
          {name}
        </div>
      )}
      <div className="text-base">
        <MessageBody message={message} />
      </div>
      {/* Its place is kept, so that nothing moves when the answer is complete. */}
      {isComing ? <div className="h-8" /> : <AnswerButtons message={message} name={name} />}
    </article>
  )
}

function AnswerButtons({ message, name }: { message: MessageListItem; name: string }) {
  const { t } = useTranslation()
  const { copyText, regenerateMessage } = useMessageListActions()
  const parts = useMessageParts(message.id)
  const text = textOf(parts)
  // Tomorrow nobody will remember why it ends in the middle. A failure has a part that tells the reason.
  const hasReason = parts.some(({ type }) => type === 'data-error')
  const cut = text && !hasReason ? CUT[message.status] : undefined
  return (
    <MessageButtons isKept={cut !== undefined}>
      {text && (
        <MessageButton label={t('common.copy')} icon={CopyIcon} onClick={() => void copyText?.(text)} />
      )}
      <MessageButton
        label={t('chat.message.actions.regenerate')}
        icon={RefreshCwIcon}
        onClick={() => void regenerateMessage?.(message.id)}
      />
      <VersionSwitch message={message} />
      <span className="px-1.5 text-xs text-muted-foreground">{cut ? `${name} · ${t(cut)}` : name}</span>
    </MessageButtons>
  )
}

/** How an answer can end before its end. */
const CUT: Record<string, string> = {
  paused: 'message.chat.completion.paused',
  error: 'message.chat.completion.interrupted',
}
