/** What people type for an address, such as "localhost:11434", as one. Empty when it can't be any. */
export function toWebAddress(typed: string): string {
  const text = typed.trim()
  const isNear = /^(?:localhost|[\d.]+|\[[\da-f:]+\]|[\w-]+(?:\.local)?)(?::\d+)?(?:\/|$)/i.test(text)
  const address = text.includes(':/') ? text : `${isNear ? 'http' : 'https'}://${text}`
  return /^https?:\/\/[^\s/]\S*$/i.test(address) && URL.canParse(address) ? address : ''
}

/** For fields that are left: what can't be any address stays as it was typed. */
export const completeAddress = (typed = ''): string => toWebAddress(typed) || typed
