import { isRecord } from '@shared/utils/isRecord'

/** A text in what a tool was given or answers; undefined for anything else. */
export function getText(value: unknown, field: string): string | undefined {
  const text = isRecord(value) ? value[field] : undefined
  return typeof text === 'string' ? text : undefined
}

export const getNumber = (value: unknown, field: string): number | undefined => {
  const number = isRecord(value) ? value[field] : undefined
  return typeof number === 'number' && Number.isFinite(number) ? number : undefined
}

/** Of a list, the records alone. */
export const getRecords = (value: unknown, field: string): Record<string, unknown>[] => {
  const list = isRecord(value) ? value[field] : undefined
  return Array.isArray(list) ? list.filter(isRecord) : []
}
