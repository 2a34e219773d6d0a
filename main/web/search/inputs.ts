const MAX_INPUTS = 20

export function normalizeWebSearchKeywords(keywords: readonly unknown[]): string[] {
  const texts = keywords.filter((keyword) => typeof keyword === 'string')
  return normalize(texts, 'At least one web search keyword is required')
}

export function normalizeWebSearchUrls(urls: readonly string[]): string[] {
  const inputs = normalize(urls, 'At least one URL is required')
  const invalid = inputs.filter((url) => !/^https?:$/.test(URL.parse(url)?.protocol ?? ''))
  if (invalid.length > 0) throw new Error(`Invalid URL format: ${invalid.join(', ')}`)
  return inputs
}

function normalize(texts: readonly string[], emptyMessage: string): string[] {
  const inputs = texts.map((text) => text.trim()).filter(Boolean)
  if (inputs.length === 0) throw new Error(emptyMessage)
  if (inputs.length > MAX_INPUTS)
    throw new Error(`Web search supports at most ${MAX_INPUTS} inputs per request`)
  return inputs
}
