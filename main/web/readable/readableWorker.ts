import { parentPort } from 'node:worker_threads'

import { convertPage, readPage } from './readPage.ts'

/** All of a page, or the article in it. */
export type PageForm = 'article' | 'markdown' | 'text'
export interface ReadingOrder {
  html: string
  url?: string
  form?: PageForm
}
export type ReadingReply = { page: ReadablePage } | { failure: string }
export interface ReadablePage {
  title: string
  content: string
}

parentPort!.on('message', ({ html, url, form = 'article' }: ReadingOrder) => {
  let reply: ReadingReply
  try {
    reply = { page: form === 'article' ? readPage(html, url) : convertPage(html, form) }
  } catch (error) {
    reply = { failure: String(error) }
  }
  parentPort!.postMessage(reply)
})
