const MAX_LENGTH = 100_000

interface TruncatedData {
  content: string
  truncated: boolean
  isLikelyBase64: boolean
}

/** Texts that are too long to be shown whole; of pictures and the like nothing is shown. */
export function truncateLargeData(text: string, t: (key: string) => string): TruncatedData {
  const isLikelyBase64 = /^data:[^,]*;base64[^,]*,/.test(text)
  if (text.length <= MAX_LENGTH) return { content: text, truncated: false, isLikelyBase64 }
  const content = isLikelyBase64
    ? `[${t('error.base64DataTruncated')}]`
    : `${text.slice(0, MAX_LENGTH)}\n\n... [${t('error.truncated')}]`
  return { content, truncated: true, isLikelyBase64 }
}
