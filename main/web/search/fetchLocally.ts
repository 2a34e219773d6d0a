import { loggerService } from '../../core/logger'
import { extractReadableMarkdown } from '../readable/readablePages'
import { fetchRemoteText, MAX_REDIRECTS } from '../remoteFetch'
import { PAGE_REQUEST_HEADERS } from '../requestHeaders'
import type { Lookup } from './types'

const logger = loggerService.withContext('FetchProvider')

/** Reads a page from this computer, without any service in between. */
export const fetchLocally: Lookup = async ({ input: url, signal }) => {
  try {
    const page = { headers: PAGE_REQUEST_HEADERS, signal, maxRedirects: MAX_REDIRECTS }
    const html = await fetchRemoteText(url, page)
    const { title, content } = await extractReadableMarkdown(html, { signal, url })
    return [{ title: title || url, content, url }]
  } catch (error) {
    if (!signal?.aborted) logger.error(`Failed to fetch ${url}`, error)
    throw error
  }
}
