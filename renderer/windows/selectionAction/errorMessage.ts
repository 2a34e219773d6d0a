import type { SerializedError } from '@shared/ai/serializedError'
import type { TFunction } from 'i18next'

import { localizeTranslateError } from '@renderer/components/translate'
import { classifyError, formatErrorMessage } from '@renderer/services/errors'

/** What the window says of a failure. */
export function getSelectionActionErrorMessage(error: unknown, t: TFunction): string {
  if (!(error instanceof Error)) return String(error)
  const localized = localizeTranslateError(error)
  if (localized !== error) return localized.message
  // Without a record it isn't from a model's service.
  const { data: record } = error as { data?: SerializedError }
  const { category, i18nKey } = classifyError(record ?? { kind: 'other' })
  return category === 'unknown' ? formatErrorMessage(error) : t(i18nKey)
}
