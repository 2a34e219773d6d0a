import { keepStoredSecret, maskApiKey } from '@shared/data/provider'

/**
 * Records of which any value may be a key, such as the environment of a program. Pages that don't edit them
 * get them masked, and what such a page hands back changes no secret.
 */
type Values = Record<string, string>

export const maskValues = (values: Values): Values => mapValues(values, maskApiKey)

export const keepStoredValues = (given: Values, stored: Values | null | undefined): Values =>
  mapValues(given, (value, name) => keepStoredSecret(value, stored?.[name]) ?? value)

const mapValues = (values: Values, change: (value: string, name: string) => string): Values =>
  Object.fromEntries(Object.entries(values).map(([name, value]) => [name, change(value, name)]))
