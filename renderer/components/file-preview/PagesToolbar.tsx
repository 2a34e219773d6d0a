import { ChevronLeftIcon, ChevronRightIcon, RotateCcwIcon, ZoomInIcon, ZoomOutIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { Separator } from '@renderer/components/kit'
import { formatPercent } from '@renderer/i18n/formats'

import { FilePreviewToolbar, FilePreviewToolbarButton } from './toolbar'

interface PagesToolbarProps {
  /** Whose pages: part of the names of what is shown. */
  owner: 'pdf' | 'docx' | 'pptx'
  /** The first is 1; 0 as long as there are none. */
  currentPage: number
  pageCount: number
  /** 1 is the size that the document has on paper. */
  zoom: number
  onGoTo: (page: number) => void
  onZoomOut: () => void
  onZoomIn: () => void
  onResetZoom: () => void
}

const OWNERS = {
  pdf: 'ui.pdf-file-preview-toolbar',
  docx: 'ui.word-file-preview-toolbar',
  pptx: 'ui.power-point-file-preview',
}

/** Leafs through a document and brings it closer. */
export function PagesToolbar({
  owner,
  currentPage,
  pageCount,
  zoom,
  onGoTo,
  onZoomOut,
  onZoomIn,
  onResetZoom,
}: PagesToolbarProps) {
  const { t } = useTranslation()
  const hasPages = pageCount > 0
  const named = (part: string) => ({
    'data-ui': `${OWNERS[owner]}.${owner}-preview-${part}`,
    'data-testid': `${owner}-preview-${part}`,
    className: 'px-1 text-center text-xs text-muted-foreground tabular-nums',
  })
  return (
    <FilePreviewToolbar aria-label={t('preview.label')}>
      <FilePreviewToolbarButton
        label={t('common.previous')}
        disabled={currentPage <= 1}
        onClick={() => onGoTo(currentPage - 1)}
      >
        <ChevronLeftIcon aria-hidden />
      </FilePreviewToolbarButton>
      <span {...named('page-indicator')} aria-live="polite" aria-hidden={!hasPages}>
        {currentPage} / {pageCount}
      </span>
      <FilePreviewToolbarButton
        label={t('common.next')}
        disabled={currentPage >= pageCount}
        onClick={() => onGoTo(currentPage + 1)}
      >
        <ChevronRightIcon aria-hidden />
      </FilePreviewToolbarButton>
      <Separator orientation="vertical" className="mx-1.5 h-4" />
      <FilePreviewToolbarButton label={t('preview.zoom_out')} disabled={!hasPages} onClick={onZoomOut}>
        <ZoomOutIcon aria-hidden />
      </FilePreviewToolbarButton>
      <span {...named('zoom-value')}>{formatPercent(zoom)}</span>
      <FilePreviewToolbarButton label={t('preview.zoom_in')} disabled={!hasPages} onClick={onZoomIn}>
        <ZoomInIcon aria-hidden />
      </FilePreviewToolbarButton>
      <FilePreviewToolbarButton label={t('preview.reset')} disabled={!hasPages} onClick={onResetZoom}>
        <RotateCcwIcon aria-hidden />
      </FilePreviewToolbarButton>
    </FilePreviewToolbar>
  )
}
