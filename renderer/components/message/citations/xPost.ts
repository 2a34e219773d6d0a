import { useMemo } from 'react'

import { useIpcQuery } from '@renderer/hooks/useIpcQuery'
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

/** Who wrote a post on X, and what: its page says neither without a login. Once a window, and only when `isWanted`. */
export function useXPost(url: string, isWanted: boolean): XPost | null {
  const { data } = useIpcQuery(
    'link_preview.fetch_x_post',
    // It goes on without the view: the next one has it then.
    { url, requestId: 'x-post' },
    { enabled: isWanted, freshFor: Infinity },
  )
  return useMemo(() => (data?.json ? readPost(data.json) : null), [data])
}

function readPost(json: string): XPost | null {
  try {
    const post = JSON.parse(json) as { html?: string; author_name?: string }
    const page = new DOMParser().parseFromString(post.html ?? '', 'text/html')
    const paragraphs = Array.from(page.querySelectorAll('blockquote p'), (paragraph) => paragraph.textContent)
    return { author: post.author_name ?? '', text: paragraphs.join('\n') }
  } catch (error) {
    logger.warn('What X says of a post could not be read', error as Error)
    return null
  }
}
