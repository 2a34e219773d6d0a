import type { DataPart } from '@shared/data/message'
import { useTranslation } from 'react-i18next'

import { useMessageListState, useMessageParts } from '@renderer/components/message-list'
import { useTopicStreamSlice } from '@renderer/hooks/topics'
import { classifyTurn } from '@renderer/services/turnState'

import type { ShownMessage } from '../parts/types'
import { type Remedy, RemedyButton } from './RemedyButton'

interface CutBlockProps {
  reason: DataPart<'cut'>['data']['reason']
  message: ShownMessage
}

/** An answer that looks complete, and is not. */
export function CutBlock({ reason, message }: CutBlockProps) {
  const { t } = useTranslation()
  const hasText = useMessageParts(message.id).some((part) => part.type === 'text' && part.text.trim())
  const isLast = useIsLast(message)
  const again: Remedy[] = ['another-model', 'retry']
  const remedies: Remedy[] = reason === 'length' && hasText ? (isLast ? ['continue'] : []) : again
  return (
    <div
      role="note"
      data-ui="chat.cut-block"
      className="flex flex-wrap items-center gap-2 text-sm text-muted-foreground"
    >
      <span className="me-1">
        {t(reason === 'length' ? 'message.chat.completion.too_long' : 'message.chat.completion.withheld')}
      </span>
      {remedies.map((remedy) => (
        <RemedyButton key={remedy} remedy={remedy} message={message} />
      ))}
    </div>
  )
}

/** Nobody has asked anything since, and nobody is answering. */
function useIsLast({ id, topicId }: ShownMessage): boolean {
  const isLast = useMessageListState(
    ({ messages }) =>
      messages.findLastIndex(({ role }) => role === 'user') < messages.findIndex((other) => other.id === id),
  )
  const isTurnActive = useTopicStreamSlice(topicId, (turn) => classifyTurn(turn?.status).isTurnActive)
  return isLast === true && !isTurnActive
}
