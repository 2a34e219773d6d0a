import useSWR from 'swr'

import { uuid } from '@renderer/components/kit'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('Citations')

interface XPost {
  author: string
  text: string
}

export function isXPostUrl(url: string): boolean {
  const { hostname = '', pathname = '' } = URL.parse(url) ?? {}
  return /^(?:www\.|mobile\.)?(?:x|twitter)\.com$/.test(hostname) && /^\/[^/]+\/status\/\d+/.test(pathname)
}

/** Who wrote a post on X, and what: its page says neither without a login. */
async function fetchXOEmbed(url: string): Promise<XPost | null> {
  try {
    const { json } = await ipcApi.request('link_preview.fetch_x_post', { url, requestId: uuid() })
    if (!json) return null
    const post = JSON.parse(json) as { html?: string; author_name?: string }
    const page = new DOMParser().parseFromString(post.html ?? '', 'text/html')
    const paragraphs = Array.from(page.querySelectorAll('blockquote p'), (paragraph) => paragraph.textContent)
    return { author: post.author_name ?? '', text: paragraphs.join('\n') }
  } catch (error) {
    logger.warn('Failed to fetch X oEmbed', error as Error)
    return null
  }
}

/** Once a window, and only when `isWanted`. */
export function useXPost(url: string, isWanted: boolean): XPost | null {
  const { data = null } = useSWR(isWanted ? ['x-post', url] : null, () => fetchXOEmbed(url), {
    revalidateIfStale: false,
    revalidateOnFocus: false,
    revalidateOnReconnect: false,
    shouldRetryOnError: false,
  })
  return data
}
