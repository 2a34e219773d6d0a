import { useTranslation } from 'react-i18next'

import { ChatMarkdown } from '../markdown/ChatMarkdown'
import { Disclosure } from '../parts/disclosure/Disclosure'

interface CompactBlockProps {
  id: string
  /** The summary that took the place of older messages. */
  content: string
  compactedContent?: string
}

export function CompactBlock({ id, content, compactedContent }: CompactBlockProps) {
  const { t } = useTranslation()
  return (
    <div data-ui="chat.compact-block" className="flex flex-col gap-2 text-sm text-muted-foreground">
      <Disclosure
        summary={
          <span className="flex items-center gap-2">
            <span aria-hidden>📦</span>
            {t('message.message.compact.title')}
          </span>
        }
      >
        <ChatMarkdown block={{ id, status: 'success', content }} />
      </Disclosure>
      {compactedContent && <p className="wrap-anywhere whitespace-pre-wrap">{compactedContent}</p>}
    </div>
  )
}
