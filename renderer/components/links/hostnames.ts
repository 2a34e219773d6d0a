/** Undefined for what is no web address. */
export function getWebHostname(url: string | undefined): string | undefined {
  const parsed = url ? URL.parse(url) : null
  return parsed && /^https?:$/.test(parsed.protocol) && parsed.hostname !== 'file'
    ? parsed.hostname
    : undefined
}

/** Whether two addresses lead to the same page, however they are written. */
export function hasSameUrl(a: string | undefined, b: string | undefined): boolean {
  if (!a || !b) return false
  return normalize(a) === normalize(b)
}

function normalize(url: string): string {
  const address = URL.parse(url)?.href ?? url
  try {
    return decodeURI(address)
  } catch {
    return address // It holds a "%" that stands for itself.
  }
}
