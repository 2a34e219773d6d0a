import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { useSharedCacheValue } from '@renderer/hooks/useCache'

const TICK_MS = 500

interface ApiRetryNoticeProps {
  cacheKey: `agent.session.api_retry.${string}` | `topic.api_retry.${string}`
}

/** Above a composer: why an answer keeps one waiting. */
export function ApiRetryNotice({ cacheKey }: ApiRetryNoticeProps) {
  const { t, i18n } = useTranslation()
  const retry = useSharedCacheValue(cacheKey)
  const [now, setNow] = useState(Date.now)
  const isRetrying = retry?.status === 'retrying'
  useEffect(() => {
    if (!isRetrying) return
    const timer = setInterval(() => setNow(Date.now()), TICK_MS)
    return () => clearInterval(timer)
  }, [isRetrying])
  if (!isRetrying) return null
  const { startedAt, retryDelayMs, attempt, maxRetries: max, errorCategory, errorStatus } = retry
  // The clock stood still while nothing was retried, and may still say when the conversation was opened.
  const passedMs = Math.max(0, now - Date.parse(startedAt))
  const seconds = Math.max(0, Math.ceil((retryDelayMs - passedMs) / 1000))
  const reasonKey = `error.http.${errorStatus}`
  const reason = i18n.exists(reasonKey) ? `${t(reasonKey)} ` : ''
  const retrying = t('agent.session.api_retry.retrying', { attempt, max })
  return (
    <p
      role="status"
      data-ui="agents.agent-session-api-retry"
      className="relative px-4 pt-2 text-xs text-muted-foreground"
    >
      {/* Screen readers say it once, and not each second. */}
      <span className="sr-only">{reason + retrying}</span>
      <span
        aria-hidden
        title={t('agent.session.api_retry.reason', { error: errorCategory, status: errorStatus ?? '—' })}
      >
        {reason}
        {seconds > 0 ? t('agent.session.api_retry.retrying_in', { attempt, max, seconds }) : retrying}
      </span>
    </p>
  )
}
