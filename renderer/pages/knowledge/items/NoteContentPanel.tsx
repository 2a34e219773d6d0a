import { useTranslation } from 'react-i18next'

import { ReadFailure } from '@renderer/components/error/ReadFailure'
import { Scrollbar } from '@renderer/components/kit'
import { useQuery } from '@renderer/hooks/dataApi'

/** The text of a note, as the base keeps it. */
export function NoteContentPanel({ itemId }: { itemId: string }) {
  const { t } = useTranslation()
  const { data: item, error, refetch } = useQuery('/knowledge-items/:id', { params: { id: itemId } })
  if (error) return <ReadFailure error={error} onRetry={refetch} />
  return (
    <Scrollbar data-ui="knowledge.item-note-content" className="min-h-0 flex-1">
      {item ? (
        <pre
          dir="auto"
          className="mx-auto max-w-180 px-6 pb-16 font-sans text-sm wrap-anywhere whitespace-pre-wrap"
        >
          {item.type === 'note' && item.data.content}
        </pre>
      ) : (
        <p className="py-6 text-center text-sm text-muted-foreground">{t('common.loading')}</p>
      )}
    </Scrollbar>
  )
}
