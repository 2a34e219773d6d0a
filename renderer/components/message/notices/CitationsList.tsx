import { FileSearchIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { FallbackFavicon, getWebHostname } from '@renderer/components/links'
import { useOptionalMessageListActions } from '@renderer/components/message-list'

import type { CitationRecord } from '../citations/record'

const MAX_ICONS = 3

/** How many sources an answer has; pressed, it shows them. */
export function CitationsList({ citations }: { citations: readonly CitationRecord[] }) {
  const { t } = useTranslation()
  const openPanel = useOptionalMessageListActions()?.openCitationsPanel
  if (citations.length === 0) return null
  return (
    <button
      type="button"
      data-ui="chat.citations-list"
      disabled={!openPanel}
      className="inline-flex h-7 items-center gap-2 self-start rounded-full mt-2 border px-2.5 text-xs text-muted-foreground enabled:hover:bg-accent"
      onClick={() => openPanel?.({ citations })}
    >
      <span className="flex gap-1">
        {citations.slice(0, MAX_ICONS).map((citation) => (
          <CitationIcon key={`${citation.number}:${citation.url || citation.title}`} citation={citation} />
        ))}
      </span>
      <span aria-hidden className="h-3 border-l" />
      {t('message.citation', { count: citations.length })}
    </button>
  )
}

function CitationIcon({ citation: { type, url, title } }: { citation: CitationRecord }) {
  const host = type === 'websearch' && getWebHostname(url)
  return (
    <span title={title} className="flex size-4 items-center justify-center">
      {host ? (
        <FallbackFavicon hostname={host} className="rounded-full" />
      ) : (
        <FileSearchIcon size={12} aria-hidden />
      )}
    </span>
  )
}
