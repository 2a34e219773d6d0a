import { clamp } from '@shared/utils/clamp'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { cn } from '@renderer/components/kit'
import { loggerService } from '@renderer/services/LoggerService'

import { LoadError } from '../FilePreviewPluginRenderer'
import { OpenElsewhere } from '../FilePreviewState'
import { FilePreviewLayout, PreviewLoading } from '../layout'
import { PagesToolbar } from '../PagesToolbar'
import type { FilePreviewPluginProps } from '../plugins'
import { useLoaded } from '../useLoaded'
import { Archive, ArchiveTooLargeError } from './archive'
import { findCurrentPage, followLink, PAPER, sanitizeHyperlinks } from './paper'

const logger = loggerService.withContext('OfficePreview')

const MOST_BYTES = 100 * 1024 * 1024
const ZOOM_STEP = 1.2
const MARGIN = 40

export interface DrawnDocument {
  styles?: readonly Node[]
  /** Each as large as its paper. */
  pages: readonly HTMLElement[]
}

interface OfficePreviewProps extends FilePreviewPluginProps {
  owner: 'docx' | 'pptx'
  /** Draws the file without showing it. */
  draw: (archive: Archive, bytes: Uint8Array<ArrayBuffer>) => Promise<DrawnDocument>
}

/** A document of pages: read whole, within limits, and shown on paper. */
export function OfficePreview({ owner, draw, filePath, fileName, metadata, refreshKey }: OfficePreviewProps) {
  const { t } = useTranslation()
  const drawn = useLoaded(`${filePath}\0${refreshKey}`, async () => {
    try {
      if (metadata.size > MOST_BYTES) throw new ArchiveTooLargeError(`${metadata.size} bytes`)
      const bytes = new Uint8Array(await window.api.fs.read(filePath))
      if (isLocked(bytes)) throw new LockedDocumentError('The document is locked with a password')
      return await draw(new Archive(bytes), bytes)
    } catch (error) {
      logger.error(`Failed to load ${owner.toUpperCase()} preview: ${filePath}`, error as Error)
      throw error
    }
  })
  if (drawn.status === 'error') {
    const reason = REASONS.find(([kind]) => drawn.error instanceof kind)?.[1]
    return (
      <FilePreviewLayout.Frame>
        {reason ? (
          <OpenElsewhere name="ui.office-preview.alert" filePath={filePath} title={t(reason)} />
        ) : (
          <LoadError name="ui.office-preview.alert" />
        )}
      </FilePreviewLayout.Frame>
    )
  }
  return <Pages owner={owner} title={fileName} drawn={drawn.status === 'ready' ? drawn.value : undefined} />
}

class LockedDocumentError extends Error {}

const REASONS = [
  [ArchiveTooLargeError, 'file_preview.too_large.title'],
  [LockedDocumentError, 'file_preview.locked.title'],
] as const

/** Office programs put a locked document into a container of the older kind. */
function isLocked(bytes: Uint8Array): boolean {
  const isOldContainer = [0xd0, 0xcf, 0x11, 0xe0].every((byte, index) => bytes[index] === byte)
  return isOldContainer && new TextDecoder('utf-16le').decode(bytes).includes('EncryptedPackage')
}

/** In pixels; Word's paper is measured in points. */
function readWidth(page: HTMLElement | undefined): number | undefined {
  const width = page?.attributeStyleMap.get('width')
  return width instanceof CSSNumericValue ? width.to('px').value : undefined
}

interface PagesProps {
  owner: 'docx' | 'pptx'
  title: string
  /** Absent while it is on its way. */
  drawn: DrawnDocument | undefined
}

const NO_PAGES: readonly HTMLElement[] = []

function Pages({ owner, title, drawn }: PagesProps) {
  const frame = useRef<HTMLIFrameElement>(null)
  const [paper, setPaper] = useState<Document | null>(null)
  const [width, setWidth] = useState(0)
  const [currentPage, setCurrentPage] = useState(0)
  const [chosenZoom, setZoom] = useState<number>()
  const pages = drawn?.pages ?? NO_PAGES
  const pageWidth = readWidth(pages[0]) ?? width
  const fit = Math.min(1, Math.max(0.1, (width - MARGIN) / pageWidth))
  const zoom = chosenZoom ?? fit

  const look = useEffectEvent(() => setCurrentPage(findCurrentPage(pages, frame.current!.clientHeight)))
  useEffect(() => {
    if (!paper || !drawn) return
    for (const page of drawn.pages) {
      page.classList.add('sheet')
      sanitizeHyperlinks(page)
    }
    // A tab that comes back has its pages already, and its place in them.
    if (drawn.pages[0]?.ownerDocument !== paper) {
      paper.head.append(...(drawn.styles ?? []))
      paper.body.append(...drawn.pages)
    }
    look()
    const closing = new AbortController()
    const { signal } = closing
    paper.addEventListener('scroll', () => look(), { signal, passive: true })
    paper.addEventListener(
      'click',
      (event) => followLink(event, (address) => void window.api.openExternal(address)),
      { signal },
    )
    // Shortcuts count here, too.
    paper.addEventListener(
      'keydown',
      (event) => {
        if (!frame.current?.dispatchEvent(new KeyboardEvent(event.type, event))) event.preventDefault()
      },
      { signal },
    )
    return () => closing.abort()
  }, [paper, drawn])

  useEffect(() => {
    const observer = new ResizeObserver(([entry]) => {
      if (entry!.contentRect.width > 0) setWidth(entry!.contentRect.width)
    })
    observer.observe(frame.current!)
    return () => observer.disconnect()
  }, [])

  useEffect(() => {
    paper?.body.style.setProperty('--zoom', String(zoom))
  }, [paper, zoom])

  const zoomBy = (factor: number) => setZoom(clamp(zoom * factor, 0.25, 4))
  return (
    <FilePreviewLayout.Frame>
      <PagesToolbar
        owner={owner}
        currentPage={currentPage}
        pageCount={pages.length}
        zoom={zoom}
        onGoTo={(page) => pages[page - 1]?.scrollIntoView()}
        onZoomIn={() => zoomBy(ZOOM_STEP)}
        onZoomOut={() => zoomBy(1 / ZOOM_STEP)}
        onResetZoom={() => setZoom(undefined)}
      />
      <div className="relative flex min-h-0 flex-1 bg-muted">
        <iframe
          ref={frame}
          title={title}
          sandbox="allow-same-origin"
          srcDoc={PAPER}
          // Of the same scheme as what is in it, or else the ground wouldn't be seen through it.
          className={cn('absolute inset-0 size-full border-0 scheme-light', !drawn && 'invisible')}
          onLoad={(event) => setPaper(event.currentTarget.contentDocument)}
        />
        {!drawn && <PreviewLoading name="ui.office-preview.status" />}
      </div>
    </FilePreviewLayout.Frame>
  )
}
