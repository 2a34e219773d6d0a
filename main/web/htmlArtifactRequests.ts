import { sanitizeRemoteUrl } from './remoteFetch'

/** What model-written pages may load: what they bring with them, and the public web. */
export function isAllowedHtmlArtifactRequest(text: string): boolean {
  if (/^(data|blob):/.test(text)) return URL.canParse(text)
  try {
    // Not "ws:" nor "wss:": nobody could tell whose WebSocket it is, so none gets through.
    return Boolean(sanitizeRemoteUrl(text))
  } catch {
    return false
  }
}
