import { useState } from 'react'

import { scanThinkingPreview, type ThinkingPreviewState } from './scanThinkingPreview'

/** The latest finished sentence of a text that grows. */
export function useThinkingPreview(text: string): string {
  const [readPreview] = useState(createReader)
  return readPreview(text)
}

function createReader() {
  let last: { text: string; preview: string; state?: ThinkingPreviewState } = { text: '', preview: '' }
  return (text: string): string => {
    if (text !== last.text) last = { text, ...scanThinkingPreview(text, last.state) }
    return last.preview
  }
}
