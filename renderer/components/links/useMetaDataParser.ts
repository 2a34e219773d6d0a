import { useCallback, useEffect, useRef, useState } from 'react'

import { uuid } from '@renderer/components/kit'
import { ipcApi } from '@renderer/services/ipcApi'

type LinkMetadata = Readonly<Record<string, string>>

interface ParserState {
  metadata: LinkMetadata
  isLoading: boolean
  error: Error | null
}

/** What a page says of itself. It is asked when `parseMetadata` is first called, and once. */
export function useMetaDataParser(link: string, wanted: readonly string[]) {
  const [state, setState] = useState<ParserState>({ metadata: {}, isLoading: true, error: null })
  const [requestId] = useState(uuid)
  const hasAsked = useRef(false)
  const isGone = useRef(false)

  const parseMetadata = useCallback(async () => {
    if (!link || hasAsked.current) return
    hasAsked.current = true
    let next: Pick<ParserState, 'metadata' | 'error'>
    try {
      const { html } = await ipcApi.request('link_preview.fetch_page', { url: link, requestId })
      next = { metadata: readMetadata(html, link, wanted), error: null }
    } catch (error) {
      next = { metadata: {}, error: error instanceof Error ? error : new Error('Failed to fetch HTML') }
    }
    if (!isGone.current) setState({ ...next, isLoading: false })
  }, [link, wanted, requestId])

  useEffect(() => {
    isGone.current = false
    return () => {
      isGone.current = true
      if (hasAsked.current) ipcApi.request('link_preview.cancel', { requestId }).catch(() => {}) // It ends by itself.
    }
  }, [requestId])
  return { ...state, parseMetadata }
}

/** The first value of each wanted key counts. */
function readMetadata(html: string, link: string, wanted: readonly string[]): LinkMetadata {
  const page = new DOMParser().parseFromString(html, 'text/html')
  const metadata: Record<string, string> = {}
  const note = (key: string | null, value: string | null) => {
    const text = value?.trim()
    if (!key || !text || !wanted.includes(key) || Object.hasOwn(metadata, key)) return
    metadata[key] = /^(?:og:)?image$/.test(key) ? (URL.parse(text, link)?.href ?? text) : text
  }
  for (const element of page.querySelectorAll('title, meta, link[rel]')) {
    if (element.closest('svg')) continue
    if (element.localName === 'title') note('title', element.textContent)
    else if (element.localName === 'meta') {
      note(element.getAttribute('name') ?? element.getAttribute('property'), element.getAttribute('content'))
    } else {
      const isPreload = element.getAttribute('rel')!.toLowerCase().split(/\s+/).includes('preload')
      if (isPreload && element.getAttribute('as')?.toLowerCase() === 'image') {
        note('image', element.getAttribute('href'))
      }
    }
  }
  return metadata
}
