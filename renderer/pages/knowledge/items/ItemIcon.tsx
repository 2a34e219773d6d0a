import type { KnowledgeItemType } from '@shared/data/knowledge'
import { FolderClosedIcon, GlobeIcon, NotebookTextIcon } from 'lucide-react'

import { FileIcon } from '@renderer/components/file-icon'

const GLYPHS = { directory: FolderClosedIcon, url: GlobeIcon, note: NotebookTextIcon }

export function ItemIcon({ type, title = '' }: { type: KnowledgeItemType; title?: string }) {
  const look = { size: 16, className: 'shrink-0 text-icon' }
  if (type === 'file') return <FileIcon name={title} {...look} />
  const Glyph = GLYPHS[type]
  return <Glyph aria-hidden {...look} />
}
