import type { Element } from 'hast'

import { blobToDataUrl, getImageBlobFromSource } from '@renderer/services/images'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('Markdown')

/** As others than this page want it: without its colours, and with its pictures in the text itself. */
export async function markdownToPlainHtml(markdown: string): Promise<string> {
  const { markdownToHtml } = await import('../code/highlight/markdownToHtml')
  const page = document.createElement('template')
  page.innerHTML = await markdownToHtml(markdown, writeCode)
  // As on the page: "5 m¹" looks like a power.
  for (const number of page.content.querySelectorAll('[data-footnote-ref]'))
    number.textContent = `[${number.textContent}]`
  // Markdown knows no table without a head.
  for (const head of page.content.querySelectorAll('thead:not(:has(th:not(:empty)))')) head.remove()
  const files = [...page.content.querySelectorAll('img')].filter(({ src }) => src.startsWith('file:'))
  await Promise.all(
    files.map((image) => {
      const { src } = image
      image.removeAttribute('src')
      return embedPicture(image, src)
    }),
  )
  for (const block of page.content.children) block.setAttribute('dir', 'auto')
  return page.innerHTML
}

/** Word processors show a picture as large as it is, also beyond their paper. */
const PAPER_WIDTH = 600

/** Nobody else reaches the files of this computer, so the picture goes along. */
export async function embedPicture(image: HTMLImageElement, file: string): Promise<void> {
  try {
    const picture = await getImageBlobFromSource(file)
    // A text may call any file a picture: what can't be drawn stays here.
    const isDrawing = picture.type === 'image/svg+xml'
    if (!isDrawing && (await createImageBitmap(picture)).width > PAPER_WIDTH) image.width = PAPER_WIDTH
    image.src = await blobToDataUrl(picture)
  } catch (error) {
    logger.warn('A picture is copied without its content', error as Error)
  }
}

const writeCode = (code: string): Promise<Element> => {
  const text = { type: 'text' as const, value: code }
  const inner: Element = { type: 'element', tagName: 'code', properties: {}, children: [text] }
  return Promise.resolve({ type: 'element', tagName: 'pre', properties: {}, children: [inner] })
}

/**
 * Markdown for whoever takes text, and a formatted one for mails and documents; `readable` is without what only we
 * understand.
 */
export async function copyMarkdown(markdown: string, readable = markdown): Promise<void> {
  await writeClipboard(markdown, await markdownToPlainHtml(readable))
}

/** Without HTML it is the text alone. */
export const writeClipboard = (text: string, html: string): Promise<void> => {
  const blob = (type: string, content: string) => new Blob([content], { type })
  const items = {
    'text/plain': blob('text/plain', text),
    ...(html && { 'text/html': blob('text/html', html) }),
  }
  return navigator.clipboard.write([new ClipboardItem(items)])
}
