interface SerializeOptions {
  /** What becomes of a value that JSON can't hold. Default: "serialize", in words as near as possible. */
  onError?: 'error' | 'omit' | 'serialize'
  /** Default: true. */
  pretty?: boolean
}

/** JSON of any value, whatever it holds. */
export function safeSerialize(value: unknown, options: SerializeOptions = {}): string | null {
  const { onError = 'serialize', pretty = true } = options
  const space = pretty ? 2 : undefined
  if (isSerializable(value)) return JSON.stringify(value, null, space)
  if (onError === 'error') throw new TypeError('Value is not serializable and cannot be safely serialized.')
  return onError === 'omit' ? null : tryLenientSerialize(value, space)
}

/** Whether JSON keeps all of it. */
function isSerializable(value: unknown, seen = new Set<object>()): boolean {
  if (value === null || ['string', 'number', 'boolean'].includes(typeof value)) return true
  if (typeof value !== 'object' || seen.has(value)) return false
  seen.add(value)
  if (Array.isArray(value)) return value.every((item) => isSerializable(item, seen))
  const prototype: unknown = Object.getPrototypeOf(value)
  if (prototype !== null && prototype !== Object.prototype) return false
  return Object.values(value).every((item) => isSerializable(item, seen))
}

function tryLenientSerialize(value: unknown, space?: number): string {
  const seen = new WeakSet<object>()
  return JSON.stringify(lenient(value), null, space)

  /** Not by a replacer of JSON: that one gets dates as texts already. */
  function lenient(item: unknown): unknown {
    if (item === undefined) return '[undefined]'
    if (typeof item === 'function') return `[Function: ${item.name || 'anonymous'}]`
    if (typeof item === 'symbol') return `Symbol(${item.description ?? ''})`
    if (typeof item === 'bigint') return String(item)
    if (typeof item !== 'object' || item === null) return item
    if (seen.has(item)) return '[Circular]'
    seen.add(item)
    if (item instanceof Date) return Number.isNaN(item.valueOf()) ? String(item) : item.toISOString()
    if (item instanceof RegExp) return `{RegExp: "${item.source}"}`
    if (item instanceof Set || Array.isArray(item)) return [...item].map(lenient)
    const fields = item instanceof Map ? [...item] : Object.entries(item)
    return Object.fromEntries(fields.map(([name, field]) => [String(name), lenient(field)]))
  }
}
