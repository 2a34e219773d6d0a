import type { citationRoutes } from '@shared/ipc/citation'
import type { HandlersOf } from '@shared/ipc/define'

import { loggerService } from '../core/logger'
import { extractPreviewText } from './readable/readablePages'
import { fetchRemoteText, type RemoteNetwork, sanitizeRemoteUrl } from './remoteFetch'
import { PAGE_REQUEST_HEADERS } from './requestHeaders'

const logger = loggerService.withContext('CitationPreviews')

const FETCH_TIMEOUT_MS = 15_000
const MAX_RESPONSE_BYTES = 2 * 1024 ** 2
const MAX_PREVIEW_LENGTH = 300
const MAX_REDIRECTS = 5
const MAX_RUNNING = 4

interface QueuedPreview {
  requestId: string
  url: string
  controller: AbortController
  answer(content: string): void
}

/** The first words of pages that answers cite. Views ask for all of them at once, so most wait for their turn. */
export class CitationPreviews {
  private readonly previews = new Set<QueuedPreview>()
  private readonly queue: QueuedPreview[] = []
  private running = 0

  constructor(private readonly network?: RemoteNetwork) {}

  fetch(url: string, requestId: string): Promise<string> {
    if (!isPublicPage(url)) return Promise.resolve('')
    return new Promise((answer) => {
      const preview = { requestId, url, controller: new AbortController(), answer }
      this.previews.add(preview)
      this.queue.push(preview)
      this.runNext()
    })
  }

  cancel(requestId: string): void {
    for (const preview of this.previews) if (preview.requestId === requestId) preview.controller.abort()
  }

  private runNext(): void {
    if (this.running >= MAX_RUNNING) return
    const preview = this.queue.shift()
    if (!preview) return
    this.running++
    void this.fetchQueuedPreview(preview).then((content) => {
      this.running--
      this.previews.delete(preview)
      preview.answer(content)
      this.runNext()
    })
  }

  private async fetchQueuedPreview({ url, controller: { signal } }: QueuedPreview): Promise<string> {
    if (signal.aborted) return ''
    const limits = {
      timeoutMs: FETCH_TIMEOUT_MS,
      maxBytes: MAX_RESPONSE_BYTES,
      maxRedirects: MAX_REDIRECTS,
    }
    try {
      const page = await fetchRemoteText(
        url,
        { headers: PAGE_REQUEST_HEADERS, signal, ...limits },
        this.network,
      )
      return await extractPreviewText(page, { inputKind: 'html', maxLength: MAX_PREVIEW_LENGTH, signal })
    } catch (error) {
      if (!signal.aborted) logger.error('Failed to fetch citation preview', { url, error })
      return ''
    }
  }
}

function isPublicPage(url: string): boolean {
  try {
    sanitizeRemoteUrl(url)
    return true
  } catch {
    return false // Answers cite whatever they like; there is nothing to show for it.
  }
}

const previews = new CitationPreviews()

export const citationHandlers: HandlersOf<typeof citationRoutes> = {
  'citation.fetch_preview': async ({ url, requestId }) => ({ content: await previews.fetch(url, requestId) }),
  'citation.cancel_previews': ({ requestId }) => previews.cancel(requestId),
}
