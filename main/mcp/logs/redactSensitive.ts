import { hideSecrets } from '@shared/utils/hideSecrets'

import { isSecretField } from '../../core/renderValue'

const MAX_TEXT = 300

/** A copy that may be logged and shown: without secrets, and with long texts cut. */
export function redactSensitive(input: unknown, seen = new WeakSet<object>()): unknown {
  if (typeof input === 'string') {
    const text = hideSecrets(input)
    const more = text.length - MAX_TEXT
    return more > 0 ? `${text.slice(0, MAX_TEXT)}…<${more} more>` : text
  }
  if (typeof input !== 'object' || input === null) return input
  if (seen.has(input)) return '[Circular]'
  seen.add(input)
  if (Array.isArray(input)) return input.map((item) => redactSensitive(item, seen))
  const fields = Object.entries(input).map(([name, value]) => [
    name,
    isSecretField(name, value) ? '<redacted>' : redactSensitive(value, seen),
  ])
  return Object.fromEntries(fields)
}
