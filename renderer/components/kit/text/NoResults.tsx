import { useEffect } from 'react'
import { useTranslation } from 'react-i18next'

import { say } from '../say'

/** The text for an empty search result. Screen readers announce it, because the focus stays in the search field. */
export function NoResults({ text: given }: { text?: string }) {
  const { t } = useTranslation()
  const text = given ?? t('common.no_results')
  useEffect(() => say(text), [text])
  return text
}
