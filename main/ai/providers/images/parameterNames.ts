import { wireName } from '@shared/data/model'
import { toSnakeCase } from '@shared/utils/toSnakeCase'

/** As most services write the catalogue's names: "negative_prompt", "watermark". */
export const toServiceName = (key: string): string => toSnakeCase(wireName(key))

export const withServiceNames = (parameters: Record<string, unknown>): Record<string, unknown> =>
  Object.fromEntries(Object.entries(parameters).map(([key, value]) => [toServiceName(key), value]))
