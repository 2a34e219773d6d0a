import './pdf.css'

import { createFilePathHandle } from '@shared/data/file'
import { FileWarningIcon } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { cn, EmptyState, toast } from '@renderer/components/kit'
import { safeOpen } from '@renderer/services/safeOpen'

import { LoadError } from '../FilePreviewPluginRenderer'
import { FilePreviewLayout, PreviewLoading } from '../layout'
import { PagesToolbar } from '../PagesToolbar'
import type { FilePreviewPluginProps } from '../plugins'
import { type PdfPlace, type ShownPdf, showPdf } from './showPdf'

export default function PdfFilePreview({ filePath, metadata }: FilePreviewPluginProps) {
  const [failure, setFailure] = useState<'error' | 'too_large'>()
  const [pageCount, setPageCount] = useState(0)
  const [currentPage, setCurrentPage] = useState(0)
  const [zoom, setZoom] = useState(1)
  const container = useRef<HTMLDivElement>(null)
  const shown = useRef<ShownPdf>(null)
  /** A hidden tab gives its memory back, and opens the document again where it was. */
  const place = useRef<PdfPlace>(undefined)
  const { size } = metadata

  useEffect(() => {
    if (!container.current) return
    const pdf = showPdf(
      container.current,
      { filePath, size, place: place.current },
      {
        onPages: setPageCount,
        onPage: setCurrentPage,
        onZoom: setZoom,
        onPlace: (now) => void (place.current = now),
        onFailure: setFailure,
      },
    )
    shown.current = pdf
    return () => pdf.close()
  }, [filePath, size])

  if (failure) {
    return (
      <FilePreviewLayout.Frame>
        {failure === 'too_large' ? (
          <PdfPreviewTooLarge filePath={filePath} />
        ) : (
          <LoadError name="ui.pdf-preview-error.alert" />
        )}
      </FilePreviewLayout.Frame>
    )
  }
  return (
    <FilePreviewLayout.Frame>
      <PagesToolbar
        owner="pdf"
        currentPage={currentPage}
        pageCount={pageCount}
        zoom={zoom}
        onGoTo={(page) => shown.current?.goTo(page)}
        onZoomIn={() => shown.current?.zoomIn()}
        onZoomOut={() => shown.current?.zoomOut()}
        onResetZoom={() => shown.current?.resetZoom()}
      />
      <div className="relative flex min-h-0 flex-1">
        {/* The viewer measures its pages from here, so it has to stand by itself. */}
        <div
          ref={container}
          data-testid="file-preview-content"
          tabIndex={0}
          className={cn('pdf-pages absolute inset-0 overflow-auto outline-none', !pageCount && 'invisible')}
        >
          <div className="pdfViewer" />
        </div>
        {pageCount === 0 && <PreviewLoading name="ui.pdf-preview-loading.status" />}
      </div>
    </FilePreviewLayout.Frame>
  )
}

export function PdfPreviewTooLarge({ filePath }: { filePath: string }) {
  const { t } = useTranslation()
  const open = async () => {
    try {
      await safeOpen(createFilePathHandle(filePath))
    } catch {
      toast.error(t('file_preview.pdf.too_large.open_error')) // The log has the reason.
    }
  }
  return (
    <div data-ui="ui.pdf-preview-too-large.alert" role="alert" className="flex flex-1">
      <EmptyState
        icon={FileWarningIcon}
        title={t('file_preview.pdf.too_large.title')}
        description={t('file_preview.pdf.too_large.description')}
        actionLabel={t('file_preview.pdf.too_large.action')}
        onAction={() => void open()}
      />
    </div>
  )
}
