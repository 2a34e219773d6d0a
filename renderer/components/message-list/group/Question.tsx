import type { MessagePart } from '@shared/data/message'
import { use, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { DrawsWholeContext } from '@renderer/components/message/DrawsWholeContext'
import { LabelledRule } from '@renderer/components/message/notices/LabelledRule'
import { CollapsibleUserMessageContent } from '@renderer/components/message/question/CollapsibleUserMessageContent'
import { previewQuestion } from '@renderer/components/message/question/questionPreview'
import { useTopicStreamSlice } from '@renderer/hooks/topics'
import { classifyTurn } from '@renderer/services/turnState'

import { MessagePartsScopeProvider, useMessageListState, useMessageParts } from '../context'
import { MessageTokens } from '../tokens/MessageTokens'
import { MessageToolbar } from '../toolbar/MessageToolbar'
import type { MessageListItem } from '../types'
import { MessageBody } from './MessageBody'
import { SelectableMessage } from './SelectableMessage'
import { SpeakerHeading } from './SpeakerHeading'

export function Question({ message }: { message: MessageListItem }) {
  const { t } = useTranslation()
  const parts = useMessageParts(message.id)
  const isLast = useMessageListState(({ messages }) => messages.at(-1)?.id === message.id)
  // The turn was stopped before anybody could answer.
  const isUnanswered = useTopicStreamSlice(
    message.topicId,
    (turn) => isLast === true && !classifyTurn(turn?.status).isStreamLive,
  )

  if (message.isContextBoundary) {
    return (
      <LabelledRule role="separator" data-message-id={message.id} className="py-4">
        {t('chat.message.context_boundary')}
      </LabelledRule>
    )
  }
  return (
    <article
      id={`message-${message.id}`}
      data-message-id={message.id}
      aria-label={t('common.you')}
      aria-roledescription={t('chat.message.role.question')}
      className="group/message flex flex-col items-end pt-4 outline-none"
    >
      <SpeakerHeading name={t('common.you')} />
      <SelectableMessage
        messageId={message.id}
        className="max-w-[85%] rounded-2xl bg-secondary message-text px-4 py-2.5 text-secondary-foreground"
        footer={
          <MessageToolbar message={message} isKept={isUnanswered} isUnanswered={isUnanswered}>
            <MessageTokens message={message} />
          </MessageToolbar>
        }
      >
        <QuestionBody message={message} parts={parts} />
      </SelectableMessage>
    </article>
  )
}

/** A pasted text must not push its answer out of sight. */
function QuestionBody({ message, parts }: { message: MessageListItem; parts: MessagePart[] }) {
  const preview = useMemo(() => previewQuestion(parts), [parts])
  const [isExpanded, setIsExpanded] = useState(false)
  const isWhole = use(DrawsWholeContext) || preview === parts
  if (isWhole) return <MessageBody message={message} />
  return (
    <CollapsibleUserMessageContent isExpanded={isExpanded} onToggle={() => setIsExpanded(!isExpanded)}>
      <MessagePartsScopeProvider messageId={message.id} parts={isExpanded ? parts : preview}>
        <MessageBody message={message} />
      </MessagePartsScopeProvider>
    </CollapsibleUserMessageContent>
  )
}
