import { Readability } from '@mozilla/readability'
import { parseHTML } from 'linkedom'

import { htmlToMarkdown } from '../../core/htmlToMarkdown.ts'
import type { ReadablePage } from './readableWorker.ts'

/** The article of a web page as Markdown, without menus, advertisements and scripts. */
export function readPage(html: string, url?: string): ReadablePage {
  if (!/<[a-z!]/i.test(html)) return { title: '', content: html.trim() }
  const document = parsePage(html, url)
  const title = document.title.trim()
  const body = document.body.cloneNode(true) as HTMLElement // The search for the article takes the page apart.
  const article = new Readability<string>(document).parse()
  const content = article?.content ? htmlToMarkdown(article.content) : htmlToMarkdown(body)
  return { title: article?.title?.trim() || title, content }
}

/** Everything that it says, menus included. */
export function convertPage(html: string, form: 'markdown' | 'text'): ReadablePage {
  const { title, body } = parsePage(html)
  if (form === 'markdown') return { title, content: htmlToMarkdown(body) }
  for (const element of body.querySelectorAll('script, style')) element.remove()
  return { title, content: (body.textContent ?? '').replace(/\s+/g, ' ').trim() }
}

function parsePage(html: string, url?: string): Document {
  const isWhole = /<(html|body)[\s>]/i.test(html)
  const { document } = parseHTML(isWhole ? html : `<html><head></head><body>${html}</body></html>`)
  if (url && !document.querySelector('base')) {
    const base = document.createElement('base')
    base.setAttribute('href', url) // Links of the text lead somewhere without the page, too.
    document.head.prepend(base)
  }
  return document
}
