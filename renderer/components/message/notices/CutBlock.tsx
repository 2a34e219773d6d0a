import type { DataPart } from '@shared/data/message'
import { useTranslation } from 'react-i18next'

import { useMessageParts } from '@renderer/components/message-list'

import type { ShownMessage } from '../parts/types'
import { type Remedy, RemedyButton } from './RemedyButton'

type Reason = DataPart<'cut'>['data']['reason']

interface CutBlockProps {
  reason: Reason
  message: ShownMessage
}

const TEXTS = {
  length: 'message.chat.completion.too_long',
  'content-filter': 'message.chat.completion.withheld',
  steps: 'message.chat.completion.too_many_steps',
  interrupted: 'message.chat.completion.interrupted',
} satisfies Record<Reason, string>

/** An answer that looks complete, and is not. */
export function CutBlock({ reason, message }: CutBlockProps) {
  const { t } = useTranslation()
  const hasText = useMessageParts(message.id).some((part) => part.type === 'text' && part.text.trim())
  const hasMore = reason === 'steps' || (reason !== 'content-filter' && hasText)
  const remedies: Remedy[] = hasMore ? ['continue'] : ['another-model', 'retry']
  return (
    <div
      role="note"
      data-ui="chat.cut-block"
      className="flex flex-wrap items-center gap-2 text-sm text-muted-foreground"
    >
      <span className="me-1">{t(TEXTS[reason])}</span>
      {remedies.map((remedy) => (
        <RemedyButton key={remedy} remedy={remedy} message={message} />
      ))}
    </div>
  )
}
