import type { MessagePart } from '@shared/data/message'
import { CopyIcon, PencilIcon, RefreshCwIcon } from 'lucide-react'
import { useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { CollapsibleUserMessageContent } from '@renderer/components/message/question/CollapsibleUserMessageContent'
import { previewQuestion } from '@renderer/components/message/question/questionPreview'
import { useTopicStreamSlice } from '@renderer/hooks/topics'
import { classifyTurn } from '@renderer/services/turnState'

import {
  MessagePartsScopeProvider,
  useMessageListActions,
  useMessageListState,
  useMessageParts,
} from '../context'
import { textOf } from '../textOf'
import type { MessageListItem } from '../types'
import { MessageBody } from './MessageBody'
import { MessageButton, MessageButtons, VersionSwitch } from './MessageButtons'

export function Question({ message }: { message: MessageListItem }) {
  const { t } = useTranslation()
  const { copyText, editAndResend, regenerateMessage, renderMessageEditor } = useMessageListActions()
  const parts = useMessageParts(message.id)
  const isLast = useMessageListState(({ messages }) => messages.at(-1)?.id === message.id)
  // The turn was stopped before anybody could answer.
  const isUnanswered = useTopicStreamSlice(
    message.topicId,
    (turn) => isLast === true && !classifyTurn(turn?.status).isStreamLive,
  )
  const [isEditing, setIsEditing] = useState(false)
  const text = textOf(parts)

  if (isEditing) {
    return renderMessageEditor?.({
      text,
      onCancel: () => setIsEditing(false),
      onSend(edited) {
        setIsEditing(false)
        void editAndResend?.(message.id, replaceText(parts, edited))
      },
    })
  }
  return (
    <article
      data-message-id={message.id}
      aria-label={t('common.you')}
      className="group/message flex flex-col items-end pt-4"
    >
      <div className="max-w-[85%] rounded-2xl bg-secondary px-4 py-2.5 text-base text-secondary-foreground">
        <QuestionBody message={message} parts={parts} />
      </div>
      <MessageButtons isKept={isUnanswered}>
        <VersionSwitch message={message} />
        <MessageButton label={t('common.copy')} icon={CopyIcon} onClick={() => void copyText?.(text)} />
        {renderMessageEditor && (
          <MessageButton label={t('common.edit')} icon={PencilIcon} onClick={() => setIsEditing(true)} />
        )}
        {isUnanswered && (
          <MessageButton
            label={t('chat.message.actions.regenerate')}
            icon={RefreshCwIcon}
            onClick={() => void regenerateMessage?.(message.id)}
          />
        )}
      </MessageButtons>
    </article>
  )
}

/** A pasted text must not push its answer out of sight. */
function QuestionBody({ message, parts }: { message: MessageListItem; parts: MessagePart[] }) {
  const preview = useMemo(() => previewQuestion(parts), [parts])
  const [isExpanded, setIsExpanded] = useState(false)
  if (preview === parts) return <MessageBody message={message} />
  return (
    <CollapsibleUserMessageContent isExpanded={isExpanded} onToggle={() => setIsExpanded(!isExpanded)}>
      <MessagePartsScopeProvider messageId={message.id} parts={isExpanded ? parts : preview}>
        <MessageBody message={message} />
      </MessagePartsScopeProvider>
    </CollapsibleUserMessageContent>
  )
}

/** One text in place of all; files and the like stay. */
const replaceText = (parts: readonly MessagePart[], text: string): MessagePart[] => [
  { type: 'text', text },
  ...parts.filter((part) => part.type !== 'text'),
]
