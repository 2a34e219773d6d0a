import type { HandlersOf } from '@shared/ipc/define'
import type { linkPreviewRoutes } from '@shared/ipc/linkPreview'

import { loggerService } from '../core/logger'
import {
  fetchRemote,
  MAX_REDIRECTS,
  readText,
  type RemoteContent,
  type RemoteFetchOptions,
  type RemoteNetwork,
} from './remoteFetch'
import { PAGE_REQUEST_HEADERS, USER_AGENT } from './requestHeaders'

const logger = loggerService.withContext('LinkPreviews')

const LIMITS = { timeoutMs: 5000, maxRedirects: MAX_REDIRECTS }
const PAGE = {
  ...LIMITS,
  maxBytes: 2 * 1024 ** 2,
  headers: PAGE_REQUEST_HEADERS,
  expects: /^(?:text\/html|application\/xhtml)/,
}
/** Not SVG, which could hold more than a picture. */
const IMAGE = {
  ...LIMITS,
  maxBytes: 4 * 1024 ** 2,
  headers: { 'User-Agent': USER_AGENT, Accept: 'image/*' },
  expects: /^image\/(?!svg)/,
}
const X_POST = {
  timeoutMs: 10_000,
  maxRedirects: 2,
  maxBytes: 256 * 1024,
  headers: { 'User-Agent': USER_AGENT, Accept: 'application/json' },
  expects: /^application\/json/,
}

/** What is fetched for the cards of links, by the view that asked. */
export class LinkPreviews {
  private readonly running = new Map<string, Set<AbortController>>()

  constructor(private readonly network?: RemoteNetwork) {}

  async fetchPage(url: string, requestId: string): Promise<string> {
    const page = await this.fetch(url, requestId, PAGE)
    return page ? readText(page) : ''
  }

  async fetchImage(url: string, requestId: string): Promise<string> {
    const image = await this.fetch(url, requestId, IMAGE)
    return image ? `data:${image.type.split(';', 1)[0]};base64,${image.bytes.toString('base64')}` : ''
  }

  async fetchXPost(url: string, requestId: string): Promise<string> {
    const query = new URLSearchParams({ url, omit_script: '1', dnt: '1' })
    return (
      (await this.fetch(`https://publish.x.com/oembed?${query}`, requestId, X_POST))?.bytes.toString() ?? ''
    )
  }

  cancel(requestId: string): void {
    for (const controller of this.running.get(requestId) ?? []) controller.abort()
  }

  private async fetch(
    url: string,
    requestId: string,
    options: RemoteFetchOptions,
  ): Promise<RemoteContent | undefined> {
    const controller = new AbortController()
    const own = this.running.get(requestId) ?? new Set()
    this.running.set(requestId, own.add(controller))
    try {
      return await fetchRemote(url, { ...options, signal: controller.signal }, this.network)
    } catch (error) {
      // Addresses that lead nowhere are common; the card shows the address then.
      if (!controller.signal.aborted) logger.debug('No preview of a link', { url, error })
      return undefined
    } finally {
      own.delete(controller)
      if (own.size === 0) this.running.delete(requestId)
    }
  }
}

const previews = new LinkPreviews()

export const linkPreviewHandlers: HandlersOf<typeof linkPreviewRoutes> = {
  'link_preview.fetch_page': async ({ url, requestId }) => ({
    html: await previews.fetchPage(url, requestId),
  }),
  'link_preview.fetch_image': async ({ url, requestId }) => ({
    dataUrl: await previews.fetchImage(url, requestId),
  }),
  'link_preview.fetch_x_post': async ({ url, requestId }) => ({
    json: await previews.fetchXPost(url, requestId),
  }),
  'link_preview.cancel': ({ requestId }) => previews.cancel(requestId),
}
