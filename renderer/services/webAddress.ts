const HOST = /^(?:[^/／]*[:：][/／]{2})?[^/／]*/

/**
 * Input methods write wide signs, and "http：//localhost：8080" looks almost right. Where the host is plain, wide signs of the
 * path are those of the page's name.
 */
export function toPlainAddress(typed: string): string {
  const text = typed.trim()
  const [host] = HOST.exec(text)!
  if (!/[！-～。]/.test(host)) return text
  return text
    .replaceAll('。', '.')
    .replaceAll(/[！-～]/g, (sign) => String.fromCharCode(sign.charCodeAt(0) - 0xfee0))
}

/** What people type for an address, such as "localhost:11434", as one. Empty when it can't be any. */
export function toWebAddress(typed: string): string {
  const text = toPlainAddress(typed)
  const isNear = /^(?:localhost|[\d.]+|\[[\da-f:]+\]|[\w-]+(?:\.local)?)(?::\d+)?(?:\/|$)/i.test(text)
  const address = text.includes(':/') ? text : `${isNear ? 'http' : 'https'}://${text}`
  return /^https?:\/\/[^\s/]\S*$/i.test(address) && URL.canParse(address) ? address : ''
}

/** For fields that are left: what can't be any address stays as it was typed. */
export const completeAddress = (typed = ''): string => toWebAddress(typed) || typed
