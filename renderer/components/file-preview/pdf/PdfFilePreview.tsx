import './pdf.css'

import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { cn } from '@renderer/components/kit'

import { LoadError } from '../FilePreviewPluginRenderer'
import { OpenElsewhere } from '../FilePreviewState'
import { FilePreviewLayout, PreviewLoading } from '../layout'
import { PagesToolbar } from '../PagesToolbar'
import type { FilePreviewPluginProps } from '../plugins'
import { type PdfFailure, type PdfPlace, type ShownPdf, showPdf } from './showPdf'

export default function PdfFilePreview({ filePath, metadata }: FilePreviewPluginProps) {
  const { t } = useTranslation()
  const [failure, setFailure] = useState<PdfFailure>()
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
        {failure === 'error' ? (
          <LoadError name="ui.pdf-preview-error.alert" />
        ) : (
          <OpenElsewhere
            name="ui.pdf-preview-too-large.alert"
            filePath={filePath}
            title={t(failure === 'locked' ? 'file_preview.locked.title' : 'file_preview.pdf.too_large.title')}
          />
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
