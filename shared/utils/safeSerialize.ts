import { isPlainObject } from './isRecord'

/** Whether a value is plain JSON data in which no object occurs twice. */
export function isSerializable(value: unknown): boolean {
  const seen = new Set<unknown>()
  const isPlain = (member: unknown): boolean => {
    if (member === null) return true
    if (typeof member !== 'object') return ['string', 'number', 'boolean'].includes(typeof member)
    if (seen.has(member) || !(Array.isArray(member) || isPlainObject(member))) return false
    seen.add(member)
    return Object.values(member).every(isPlain)
  }
  try {
    return isPlain(value)
  } catch {
    return false // A property that can't be read.
  }
}

interface SafeSerializeOptions {
  /** What to do with a value that is not plain data: serialize it as well as possible, return null, or throw. */
  onError?: 'serialize' | 'omit' | 'error'
  pretty?: boolean
}

/** JSON of any value, by default also of values that are not plain data. */
export function safeSerialize(
  value: unknown,
  { onError = 'serialize', pretty = true }: SafeSerializeOptions = {},
): string | null {
  const indentation = pretty ? 2 : undefined
  if (isSerializable(value)) return JSON.stringify(value, null, indentation)
  if (onError === 'error') throw new TypeError('Value is not serializable and cannot be safely serialized.')
  return onError === 'omit' ? null : tryLenientSerialize(value, indentation)
}

/** JSON of any value; what JSON can't represent is described in words. */
export function tryLenientSerialize(value: unknown, indentation?: number): string {
  const seen = new Set<unknown>()
  const replace = (member: unknown): unknown => {
    switch (typeof member) {
      case 'undefined':
        return '[undefined]'
      case 'function':
        return `[Function: ${member.name || 'anonymous'}]`
      case 'symbol':
        return `Symbol(${member.description ?? ''})`
      case 'bigint':
        return member.toString()
      case 'object':
        return member && replaceObject(member)
      default:
        return member
    }
  }
  const replaceObject = (member: object): unknown => {
    if (seen.has(member)) return '[Circular]'
    seen.add(member)
    if (member instanceof RegExp) return `{RegExp: "${String(member)}"}`
    if (member instanceof Map) return Object.fromEntries(member)
    if (member instanceof Set) return [...member]
    return member
  }
  // Dates are strings by now, because their `toJSON` is called first.
  return JSON.stringify(value, (_, member: unknown) => replace(member), indentation)
}
