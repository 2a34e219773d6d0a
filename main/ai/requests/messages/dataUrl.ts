interface ParsedDataUrl {
  mediaType?: string
  isBase64: boolean
  data: string
}

export function parseDataUrl(url: string): ParsedDataUrl | null {
  const comma = url.indexOf(',')
  if (!url.startsWith('data:') || comma < 0) return null
  const header = url.slice('data:'.length, comma)
  const mediaType = header.split(';')[0]!.trim()
  return { ...(mediaType && { mediaType }), isBase64: header.includes(';base64'), data: url.slice(comma + 1) }
}
