import { ContentPopup } from '@renderer/components/kit'
import { ipcApi } from '@renderer/services/ipcApi'
import { openRoute } from '@renderer/services/openRoute'
import { tellFailure } from '@renderer/services/tellFailure'

import type { KnowledgeDocumentRef } from './record'

interface KnowledgeDocumentTitleProps {
  title: string
  /** Older answers don't know it. */
  document: KnowledgeDocumentRef | undefined
}

/** Names the document of a passage, and shows it as the base keeps it. */
export function KnowledgeDocumentTitle({ title, document }: KnowledgeDocumentTitleProps) {
  if (!document) return <span className="truncate">{title}</span>
  const open = async () => {
    try {
      const path = await ipcApi.request('knowledge.get_file_path', document)
      ContentPopup.hide() // The list of sources would cover it.
      openRoute('/app/file-preview', { path })
    } catch (error) {
      tellFailure(error, 'knowledge.data_source.preview.failed')
    }
  }
  return (
    <button type="button" className="truncate hover:underline" onClick={() => void open()}>
      {title}
    </button>
  )
}
