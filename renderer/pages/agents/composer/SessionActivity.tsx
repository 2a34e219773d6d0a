import { LoaderIcon, WorkflowIcon } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { useSharedCacheValue } from '@renderer/hooks/useCache'

import { usePaneActions } from '../rightPane/SessionRightPane'

/** Above the composer: what runs on beside the answer, and why an answer keeps one waiting. */
export function SessionActivity({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation()
  const { openAgentToolFlow } = usePaneActions()
  const tasks = useSharedCacheValue(`agent.session.background_tasks.${sessionId}`) ?? []
  return (
    <>
      <ApiRetry sessionId={sessionId} />
      {tasks.length > 0 && (
        <ul
          data-ui="agents.agent-session-background-tasks"
          aria-label={t('agent.composer.background_running', { count: tasks.length })}
          className="flex gap-1 overflow-x-auto px-3 pt-2 text-xs text-muted-foreground"
        >
          {tasks.map(({ id, type, description, toolCallId }) => {
            const isWorkflow = type === 'local_workflow'
            const content = (
              <>
                {isWorkflow ? (
                  <WorkflowIcon aria-hidden size={12} />
                ) : (
                  <LoaderIcon aria-hidden size={12} className="animate-spin" />
                )}
                <span className="max-w-48 truncate">{description}</span>
              </>
            )
            const look = 'flex items-center gap-1 rounded-full border px-2 py-0.5'
            return (
              <li key={id}>
                {toolCallId && !isWorkflow ? (
                  <button
                    type="button"
                    className={`${look} hover:bg-secondary`}
                    onClick={() => openAgentToolFlow({ toolCallId, title: description })}
                  >
                    {content}
                  </button>
                ) : (
                  <span className={look}>{content}</span>
                )}
              </li>
            )
          })}
        </ul>
      )}
    </>
  )
}

const TICK_MS = 500

function ApiRetry({ sessionId }: { sessionId: string }) {
  const { t, i18n } = useTranslation()
  const retry = useSharedCacheValue(`agent.session.api_retry.${sessionId}`)
  const [now, setNow] = useState(Date.now)
  const isRetrying = retry?.status === 'retrying'
  useEffect(() => {
    if (!isRetrying) return
    const timer = setInterval(() => setNow(Date.now()), TICK_MS)
    return () => clearInterval(timer)
  }, [isRetrying])
  if (!isRetrying) return null
  const { startedAt, retryDelayMs, attempt, maxRetries: max, errorCategory, errorStatus } = retry
  const seconds = Math.max(0, Math.ceil((Date.parse(startedAt) + retryDelayMs - now) / 1000))
  const reasonKey = `error.http.${errorStatus}`
  return (
    <p
      role="status"
      data-ui="agents.agent-session-api-retry"
      title={t('agent.session.api_retry.reason', { error: errorCategory, status: errorStatus ?? '—' })}
      className="px-4 pt-2 text-xs text-muted-foreground"
    >
      {i18n.exists(reasonKey) && `${t(reasonKey)} `}
      {t(seconds > 0 ? 'agent.session.api_retry.retrying_in' : 'agent.session.api_retry.retrying', {
        attempt,
        max,
        seconds,
      })}
    </p>
  )
}
