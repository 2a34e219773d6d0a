import { loggerService } from '@renderer/services/LoggerService'

import type { Archive } from '../office/archive'
import { type DrawnDocument, OfficePreview } from '../office/OfficePreview'
import type { FilePreviewPluginProps } from '../plugins'
import { drawSlide } from './drawSlide'
import { PresentationFile } from './PresentationFile'
import { box } from './xml'

const logger = loggerService.withContext('PowerPointFilePreview')

export default function PowerPointFilePreview(props: FilePreviewPluginProps) {
  return (
    <OfficePreview {...props} owner="pptx" draw={(archive) => drawPresentation(archive, props.filePath)} />
  )
}

/** Slides are drawn when they come near, so that a long presentation opens with its first ones. */
async function drawPresentation(archive: Archive, filePath: string): Promise<DrawnDocument> {
  const file = new PresentationFile(archive)
  const { paths, width, height } = await file.getSlides()
  const pages = paths.map(() => box({ width, height, position: 'relative', fontFamily: 'sans-serif' }))
  const draw = async (index: number) => {
    try {
      pages[index]!.append(...(await drawSlide(file, paths[index]!)))
    } catch (error) {
      logger.warn('Failed to render PPTX preview slide', { filePath, slide: index + 1, error })
    }
  }
  const nearby = new IntersectionObserver(
    (entries) => {
      for (const { isIntersecting, target } of entries) {
        if (!isIntersecting) continue
        nearby.unobserve(target)
        void draw(pages.indexOf(target as HTMLElement))
      }
    },
    { scrollMargin: '200%' },
  )
  for (const page of pages) nearby.observe(page)
  return { pages }
}
