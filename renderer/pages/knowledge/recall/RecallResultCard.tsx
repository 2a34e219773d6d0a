import type { KnowledgeSearchResult } from '@shared/data/knowledge'
import { toError } from '@shared/utils/errorMessage'
import { useTranslation } from 'react-i18next'

import { Passage } from '@renderer/components/message/citations/Passage'
import { cleanMarkdownContent } from '@renderer/components/message/markdown/source/plainText'
import { ipcApi } from '@renderer/services/ipcApi'
import { tellFailure } from '@renderer/services/tellFailure'

import { ItemIcon } from '../items/ItemIcon'
import { useKnowledgePage } from '../useKnowledgePage'
import { formatRecallPercent } from './scores'

interface RecallResultCardProps {
  result: KnowledgeSearchResult
  /** From 0. */
  index: number
}

/** A passage with its document; a press shows all of it, its title the document. */
export function RecallResultCard({ result, index }: RecallResultCardProps) {
  const { t } = useTranslation()
  const { setFilePreview } = useKnowledgePage()
  const { title, pageContent, score, scoreKind, metadata } = result
  const text = cleanMarkdownContent(pageContent)
  const showDocument = async () => {
    try {
      const filePath = await ipcApi.request('knowledge.get_file_path', { itemId: metadata.itemId })
      setFilePreview({ fileName: title, filePath })
    } catch (error) {
      tellFailure(toError(error), 'knowledge.data_source.preview.failed')
    }
  }
  return (
    <article className="flex flex-col gap-1.5 border-t px-4 py-3 text-sm">
      <div className="flex items-center gap-2 text-xs text-muted-foreground">
        <span className="w-4 shrink-0 tabular-nums">{index + 1}</span>
        <ItemIcon type={metadata.itemType} title={title} />
        <button
          type="button"
          dir="auto"
          title={t('knowledge.data_source.actions.preview_source')}
          className="min-w-0 truncate text-left font-medium text-foreground hover:underline"
          onClick={() => void showDocument()}
        >
          {title}
        </button>
        {scoreKind === 'relevance' && (
          <span className="ml-auto shrink-0 tabular-nums">{formatRecallPercent(score)}</span>
        )}
      </div>
      <div className="pl-6">
        <Passage text={text} className="line-clamp-4" />
      </div>
    </article>
  )
}
