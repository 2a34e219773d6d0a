/** "#AABBCC" for "abc", "#abc" or "#aabbcc"; undefined for what is no colour. */
export function normalizeHexColor(text: string): string | undefined {
  const digits = text.trim().replace(/^#/, '')
  if (!/^(?:[\da-f]{3}|[\da-f]{6})$/i.test(digits)) return undefined
  const full = digits.length === 3 ? digits.replace(/./g, '$&$&') : digits
  return `#${full.toUpperCase()}`
}
