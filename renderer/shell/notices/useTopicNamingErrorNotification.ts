import { useRef } from 'react'
import { useTranslation } from 'react-i18next'

import { toast } from '@renderer/components/kit'
import { useIpcOn } from '@renderer/hooks/useIpcOn'
import { formatErrorMessage } from '@renderer/services/errors'

/** Within this time the same failure is told once, however many topics it keeps from their names. */
const QUIET_MS = 10_000

/** Says why a topic could not be named. */
export function useTopicNamingErrorNotification(): void {
  const { t } = useTranslation()
  const last = useRef({ message: '', at: -Infinity })
  useIpcOn('ai.topic.naming_failed', (failure) => {
    const message = formatErrorMessage(failure)
    const now = Date.now()
    if (message === last.current.message && now - last.current.at < QUIET_MS) return
    last.current = { message, at: now }
    toast.error({ title: t('chat.topics.naming_failed'), description: message })
  })
}
