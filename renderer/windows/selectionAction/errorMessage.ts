import type { TFunction } from 'i18next'

import { localizeTranslateError } from '@renderer/components/translate'
import { classifyError } from '@renderer/services/errors'

/** What the window says of a failure. */
export function getSelectionActionErrorMessage(error: unknown, t: TFunction): string {
  if (!(error instanceof Error)) return String(error)
  const localized = localizeTranslateError(error)
  if (localized !== error) return localized.message
  const { name, message } = error
  const { category, i18nKey } = classifyError({ name, message })
  return category === 'unknown' ? message : t(i18nKey)
}
