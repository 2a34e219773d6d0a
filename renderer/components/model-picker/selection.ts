import { isUniqueModelId, type UniqueModelId } from '@shared/data/model'

interface SelectionInput {
  multiple: boolean
  selectionType: 'model' | 'id'
  value: unknown
}

/** What is chosen, as ids; whatever is none is left out. */
export function normalizeSelectedIdsFromValue({
  multiple,
  selectionType,
  value,
}: SelectionInput): UniqueModelId[] {
  if (Array.isArray(value) !== multiple) return []
  const values: unknown[] = multiple ? (value as unknown[]) : [value]
  const ids = selectionType === 'id' ? values : values.map((model) => (model as { id?: unknown } | null)?.id)
  return [...new Set(ids.filter((id) => typeof id === 'string' && isUniqueModelId(id)))] as UniqueModelId[]
}

/** Tells a developer that the value doesn't fit; the picker then goes on with nothing chosen. */
export function getMalformedSelectionWarning({
  multiple,
  selectionType,
  value,
}: SelectionInput): { message: string; context: Record<string, unknown> } | null {
  if (value === undefined || value === null || Array.isArray(value) === multiple) return null
  const what = multiple ? 'value is not an array' : 'value is an array'
  return {
    message: `normalizeSelectedIdsFromValue: multiple=${multiple} but ${what}; coercing to []`,
    context: multiple
      ? { selectionType, valueType: typeof value }
      : { selectionType, valueLength: (value as unknown[]).length },
  }
}
