import { BundledDataFactory } from './library'

import { createFilePathHandle } from '@shared/data/file'
import { toError } from '@shared/utils/errorMessage'
import { getDocument, PasswordException, type PDFDocumentLoadingTask } from 'pdfjs-dist'
import { EventBus, LinkTarget, PDFLinkService, PDFViewer } from 'pdfjs-dist/web/pdf_viewer.mjs'

import { loggerService } from '@renderer/services/LoggerService'

import { PdfFileRangeTransport, PdfRangeTooLargeError } from './PdfFileRangeTransport'
import { createPinch } from './pinch'

const logger = loggerService.withContext('PdfFilePreview')

const DEFAULT_PDF_SCALE = 'page-width'
const ZOOM_DRAWING_DELAY = 400
/** Small: before anything is shown the library looks at the head of every page, and each stands beside its pictures. */
const PIECE_BYTES = 16 * 1024

/** Where a reader is in a document. */
export interface PdfPlace {
  pageNumber: number
  left: number
  top: number
  /** A number, or a rule such as "page-width". */
  scale: string
}

export type PdfFailure = 'error' | 'too_large' | 'locked'

interface PdfEvents {
  onPages: (count: number) => void
  onPage: (page: number) => void
  onZoom: (scale: number) => void
  onPlace: (place: PdfPlace) => void
  /** The document can't be shown, or no longer. */
  onFailure: (reason: PdfFailure) => void
}

export interface ShownPdf {
  goTo: (page: number) => void
  zoomIn: () => void
  zoomOut: () => void
  resetZoom: () => void
  close: () => void
}

interface PdfSource {
  filePath: string
  size: number
  /** Where to begin; absent: at the top. */
  place?: PdfPlace
}

/** Draws a PDF file into a scrolling box, and fetches of it what is in sight. */
export function showPdf(
  container: HTMLDivElement,
  { filePath, size, place }: PdfSource,
  events: PdfEvents,
): ShownPdf {
  const closing = new AbortController()
  const { signal } = closing
  const eventBus = new EventBus()
  const linkService = new PDFLinkService({
    eventBus,
    externalLinkTarget: LinkTarget.BLANK,
    externalLinkRel: 'noopener noreferrer',
  })
  const viewer = new PDFViewer({
    container,
    eventBus,
    linkService,
    // The colours of the page itself would be lost, so only for those who need the system's.
    pageColors: matchMedia('(forced-colors: active)').matches
      ? { background: 'Canvas', foreground: 'CanvasText' }
      : undefined,
  })
  linkService.setViewer(viewer)

  let transport: PdfFileRangeTransport | undefined
  let task: PDFDocumentLoadingTask | undefined
  const end = () => {
    closing.abort()
    transport?.abort()
    viewer.setDocument(null)
    linkService.setDocument(null)
    task?.destroy().catch((error: unknown) => {
      logger.error(`Failed to destroy PDF loading task: ${filePath}`, toError(error))
    })
  }
  const fail = (error: unknown) => {
    if (signal.aborted) return
    end()
    if (error instanceof PdfRangeTooLargeError) {
      const { begin, end: last, maxRangeLength, rangeLength } = error
      const range = { begin, end: last, filePath, maxRangeLength, rangeLength }
      logger.warn('PDF preview exceeded the safe assembled range limit', range)
      events.onFailure('too_large')
    } else {
      logger.error(`Failed to load PDF preview: ${filePath}`, toError(error))
      events.onFailure(error instanceof PasswordException ? 'locked' : 'error')
    }
  }

  eventBus.on('pagesinit', () => {
    viewer.currentScaleValue = place?.scale ?? DEFAULT_PDF_SCALE
    if (place) {
      const target = [null, { name: 'XYZ' }, place.left, place.top, null]
      viewer.scrollPageIntoView({ pageNumber: place.pageNumber, destArray: target })
    }
    namePages(viewer)
    events.onPages(viewer.pagesCount)
    events.onPage(viewer.currentPageNumber)
  })
  eventBus.on('pagechanging', ({ pageNumber }: { pageNumber: number }) => events.onPage(pageNumber))
  eventBus.on('scalechanging', ({ scale }: { scale: number }) => events.onZoom(scale))
  eventBus.on('updateviewarea', ({ location }: { location: PdfPlace }) => {
    const { pageNumber, left, top } = location
    events.onPlace({ pageNumber, left, top, scale: viewer.currentScaleValue })
  })

  const pinch = createPinch()
  const turnWheel = (event: WheelEvent) => {
    if (!event.ctrlKey && !event.metaKey) return
    event.preventDefault()
    const scaleFactor = pinch(event)
    if (scaleFactor === undefined) return
    const origin = [event.clientX, event.clientY]
    viewer.updateScale({ scaleFactor, drawingDelay: ZOOM_DRAWING_DELAY, origin })
  }
  container.addEventListener('wheel', turnWheel, { passive: false, signal })
  const resizing = new ResizeObserver(() => {
    const scale = viewer.currentScaleValue
    const isRule = Number.isNaN(Number(scale))
    if (container.clientWidth && viewer.pdfDocument && isRule) viewer.currentScaleValue = scale
  })
  resizing.observe(container)
  signal.addEventListener('abort', () => resizing.disconnect())

  const load = async () => {
    transport = new PdfFileRangeTransport(createFilePathHandle(filePath), size, fail)
    task = getDocument({
      range: transport,
      rangeChunkSize: PIECE_BYTES,
      disableAutoFetch: true,
      disableStream: true,
      BinaryDataFactory: BundledDataFactory,
    })
    const document = await task.promise
    if (signal.aborted) return
    linkService.setDocument(document)
    viewer.setDocument(document)
  }
  load().catch(fail)

  const delayed = { drawingDelay: ZOOM_DRAWING_DELAY }
  return {
    goTo: (page) => void (viewer.currentPageNumber = page),
    zoomIn: () => viewer.increaseScale(delayed),
    zoomOut: () => viewer.decreaseScale(delayed),
    resetZoom: () => void (viewer.currentScaleValue = DEFAULT_PDF_SCALE),
    close: end,
  }
}

/** The viewer names them in English only. Screen readers hear what the toolbar shows. */
function namePages(viewer: PDFViewer) {
  for (let page = 0; page < viewer.pagesCount; page += 1) {
    const { div } = viewer.getPageView(page) as { div: HTMLElement }
    div.removeAttribute('data-l10n-id')
    div.removeAttribute('data-l10n-args')
    div.ariaLabel = `${page + 1} / ${viewer.pagesCount}`
  }
}
