import { DataApiErrorFactory } from '@shared/data/api/errors'
import { keepStoredSecret, maskApiKey } from '@shared/data/provider'

/**
 * Records of which any value may be a key, such as the environment of a program. Pages that don't edit them
 * get them masked, and what such a page hands back changes no secret.
 */
type Values = Record<string, string>

export const maskValues = (values: Values): Values => mapValues(values, maskApiKey)

/**
 * One that comes back masked under a new name was renamed. Where nobody can tell which it was, nothing is stored: a
 * mask in place of a secret would lose it.
 */
export function keepStoredValues(given: Values, stored: Values | null | undefined): Values {
  const renamed = Object.entries(stored ?? {}).filter(([name]) => !Object.hasOwn(given, name))
  return mapValues(given, (value, name) => {
    const kept = keepStoredSecret(value, stored?.[name]) ?? value
    if (kept !== value || stored?.[name] === value || !isMask(value)) return kept
    const candidates = new Set(
      renamed.flatMap(([, secret]) => (maskApiKey(secret) === value ? [secret] : [])),
    )
    const [secret] = candidates
    if (candidates.size === 1) return secret!
    throw DataApiErrorFactory.validation({ [name]: ['is masked'] }, `Enter the value of ${name} again`)
  })
}

const isMask = (value: string): boolean => /^(?:.{4}\*{4}.{4}|\*{4})$/.test(value)

const mapValues = (values: Values, change: (value: string, name: string) => string): Values =>
  Object.fromEntries(Object.entries(values).map(([name, value]) => [name, change(value, name)]))
