import { useEffect } from 'react'
import { useTranslation } from 'react-i18next'

import { say } from '../say'

/** Said, too: who searches has the keyboard in the field. */
export function NoResults({ text: given }: { text?: string }) {
  const { t } = useTranslation()
  const text = given ?? t('common.no_results')
  useEffect(() => say(text), [text])
  return text
}
