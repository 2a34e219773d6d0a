import { readableAddress } from '@shared/utils/readableAddress'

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

const normalize = (url: string): string => readableAddress(URL.parse(url)?.href ?? url)
