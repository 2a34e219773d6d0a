import type { Element } from 'hast'

import { keepDigits } from '../selection/keepDigits'
import { sayDirections } from '../selection/sayDirections'

/** As others than this page want it: without its colours. */
export async function markdownToPlainHtml(markdown: string): Promise<string> {
  const { markdownToHtml } = await import('../code/highlight/markdownToHtml')
  const page = document.createElement('template')
  page.innerHTML = await markdownToHtml(markdown, writeCode)
  // As on the page: "5 m¹" looks like a power.
  for (const number of page.content.querySelectorAll('[data-footnote-ref]'))
    number.textContent = `[${number.textContent}]`
  sayDirections(page.content)
  keepDigits(page.content)
  return page.innerHTML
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
