import { useEffect, useState } from 'react'

import { useLatest } from '@renderer/hooks/useLatest'

const REFRESH_MS = 1000

/** The page to be shown now: while it is being written, a new one at most once in a while. */
export function useStreamingPacedHtml(html: string, isStreaming: boolean): string {
  const latest = useLatest(html)
  const [paced, setPaced] = useState(html)
  useEffect(() => {
    if (!isStreaming) return
    const timer = setInterval(() => setPaced(latest.current), REFRESH_MS)
    return () => clearInterval(timer)
  }, [isStreaming, latest])
  return isStreaming ? paced : html
}
