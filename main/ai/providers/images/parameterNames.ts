import { wireName } from '@shared/data/model'

const toSnakeCase = (name: string) => name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)

/** As most services write the catalogue's names: "negative_prompt", "watermark". */
export const toServiceName = (key: string): string => toSnakeCase(wireName(key))

export const withServiceNames = (parameters: Record<string, unknown>): Record<string, unknown> =>
  Object.fromEntries(Object.entries(parameters).map(([key, value]) => [toServiceName(key), value]))
