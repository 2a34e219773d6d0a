import { LoaderIcon, WorkflowIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { ApiRetryNotice } from '@renderer/conversation/ApiRetryNotice'
import { useSharedCacheValue } from '@renderer/hooks/useCache'

import { usePaneActions } from '../rightPane/SessionRightPane'

/** Above the composer: what runs on beside the answer, and why an answer keeps one waiting. */
export function SessionActivity({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation()
  const { openAgentToolFlow } = usePaneActions()
  const tasks = useSharedCacheValue(`agent.session.background_tasks.${sessionId}`) ?? []
  return (
    <>
      <ApiRetryNotice cacheKey={`agent.session.api_retry.${sessionId}`} />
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
