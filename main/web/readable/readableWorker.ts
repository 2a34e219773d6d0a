import { parentPort } from 'node:worker_threads'

import { readPage } from './readPage.ts'

export interface ReadingOrder {
  html: string
  url?: string
}
export type ReadingReply = { page: ReadablePage } | { failure: string }
export interface ReadablePage {
  title: string
  content: string
}

parentPort!.on('message', ({ html, url }: ReadingOrder) => {
  let reply: ReadingReply
  try {
    reply = { page: readPage(html, url) }
  } catch (error) {
    reply = { failure: String(error) }
  }
  parentPort!.postMessage(reply)
})
