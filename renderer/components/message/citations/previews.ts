import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import useSWR, { useSWRConfig } from 'swr'

import { uuid } from '@renderer/components/kit'
import { ipcApi } from '@renderer/services/ipcApi'

const keyOf = (url: string) => ['citation-preview', url]

export interface CitationPreviewSession {
  /** Ends when the page has been read or given up. */
  load: (url: string) => Promise<void>
}

/** Reads pages that an answer cites, each once. What is still under way ends with the view. */
export function useCitationPreviewSession(): CitationPreviewSession {
  const { mutate } = useSWRConfig()
  const [requestId] = useState(uuid)
  const loads = useRef(new Map<string, Promise<void>>())
  useEffect(() => {
    const { current } = loads
    return () => {
      if (current.size === 0) return
      current.clear()
      ipcApi.request('citation.cancel_previews', { requestId }).catch(() => {}) // They end by themselves.
    }
  }, [requestId])
  const load = useCallback(
    (url: string) => {
      const known = loads.current.get(url)
      if (known) return known
      const loading = ipcApi.request('citation.fetch_preview', { url, requestId }).then(
        async ({ content }) => {
          if (content) await mutate(keyOf(url), content, { revalidate: false })
        },
        () => {}, // There is just no preview then.
      )
      loads.current.set(url, loading)
      return loading
    },
    [mutate, requestId],
  )
  return useMemo(() => ({ load }), [load])
}

export function useCitationPreview(url: string, session: CitationPreviewSession) {
  const { data: content } = useSWR<string>(url ? keyOf(url) : null, null)
  const [settled, setSettled] = useState('')
  const isNeeded = Boolean(url) && !content
  useEffect(() => {
    if (!isNeeded) return
    let isCurrent = true
    void session.load(url).then(() => isCurrent && setSettled(url))
    return () => void (isCurrent = false)
  }, [isNeeded, url, session])
  return { content, isLoading: isNeeded && settled !== url }
}
