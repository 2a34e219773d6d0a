export const MAX_STRING_LENGTH = 2000
const MAX_DEPTH = 6
export const MAX_ARRAY_LENGTH = 50
const MAX_OBJECT_KEYS = 50

/** A copy that is small enough to keep. */
export function sanitizeValue(value: unknown, depth = 0): unknown {
  if (value === undefined || value === null) return value
  switch (typeof value) {
    case 'string':
      return value.length > MAX_STRING_LENGTH
        ? `${value.slice(0, MAX_STRING_LENGTH)}...<truncated ${value.length - MAX_STRING_LENGTH} chars>`
        : value
    case 'number':
    case 'boolean':
      return value
    case 'bigint':
    case 'symbol':
      return value.toString()
    case 'function':
      return '<function>'
  }
  if (depth >= MAX_DEPTH) return '<max-depth>'
  const sanitize = (inner: unknown) => sanitizeValue(inner, depth + 1)
  if (Array.isArray(value)) {
    const kept = value.slice(0, MAX_ARRAY_LENGTH).map(sanitize)
    const dropped = value.length - kept.length
    return dropped ? [...kept, `<truncated ${dropped} items>`] : kept
  }
  const entries = Object.entries(value)
  const kept = entries.slice(0, MAX_OBJECT_KEYS).map(([key, inner]) => [key, sanitize(inner)])
  const dropped = entries.length - kept.length
  return { ...Object.fromEntries(kept), ...(dropped && { __truncatedKeys: dropped }) }
}
