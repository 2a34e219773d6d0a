import { inspect } from 'node:util'

import { SECRET_NAME } from '@shared/utils/addressSecrets'

const HIDDEN = '[hidden]'
const MAX_DEPTH = 6
const MAX_ITEMS = 50
const MAX_TEXT = 4000

/**
 * Whether a field holds a secret, judging by its name. A number, as in `inputTokens`, never does, and a field named
 * `key` is the key of a record or a setting.
 */
export function isSecretField(name: string, value: unknown): boolean {
  const canBeSecret = (typeof value === 'string' && value !== '') || typeof value === 'object'
  return canBeSecret && value !== null && name !== 'key' && SECRET_NAME.test(name)
}

/** Formats a value for the log; fields that hold secrets are left out. */
export function renderValue(value: unknown): string {
  return typeof value === 'string' ? value : show(clean(value, []))
}

const show = (value: unknown): string =>
  inspect(value, { depth: null, breakLength: Infinity, maxStringLength: MAX_TEXT })

/** A copy without secrets, cut to a size that fits a log. */
function clean(value: unknown, above: readonly object[]): unknown {
  if (typeof value !== 'object' || value === null) return value
  if (above.includes(value)) return verbatim('[circular]')
  if (above.length >= MAX_DEPTH) return verbatim('…')
  const inside = [...above, value]
  if (value instanceof Error) return verbatim(describeError(value, inside))
  if (Array.isArray(value)) {
    const items = value.slice(0, MAX_ITEMS).map((item) => clean(item, inside))
    return value.length > MAX_ITEMS ? [...items, verbatim(`… ${value.length - MAX_ITEMS} more`)] : items
  }
  if (value instanceof Set) return new Set(clean([...value], above) as unknown[])
  if (value instanceof Map) return cleanFields([...value], inside)
  if (ArrayBuffer.isView(value)) return verbatim(`[${value.byteLength} bytes]`)
  if (value instanceof Date || value instanceof URL || value instanceof RegExp) return verbatim(String(value))
  return cleanFields(Object.entries(value), inside)
}

function cleanFields(fields: [unknown, unknown][], inside: readonly object[]): Record<string, unknown> {
  return Object.fromEntries(
    fields.map(([key, value]) => [
      String(key),
      isSecretField(String(key), value) ? verbatim(HIDDEN) : clean(value, inside),
    ]),
  )
}

function describeError(error: Error, inside: readonly object[]): string {
  const { cause } = error
  const details = Object.entries(error).filter(([key]) => key !== 'name' && key !== 'cause')
  return [
    error.stack ?? `${error.name}: ${error.message}`,
    details.length > 0 ? ` ${show(cleanFields(details, inside))}` : '',
    cause === undefined ? '' : `\n[cause]: ${show(clean(cause, inside))}`,
  ].join('')
}

/** An object that `inspect` prints as the text without quotes. */
const verbatim = (text: string): object => ({ [inspect.custom]: () => text })
