import { buildAgentSessionTopicId } from '@shared/data/agent'
import { useEffect, useEffectEvent } from 'react'
import { useTranslation } from 'react-i18next'

import { hasDraft, keepDraft } from '@renderer/components/composer/drafts'
import { toast } from '@renderer/components/kit'
import { useInvalidateCache } from '@renderer/hooks/dataApi'
import { loggerService } from '@renderer/services/LoggerService'
import { conversationRoutes } from '@renderer/shell/navigation/conversationRoute'
import { useTabNavigate } from '@renderer/shell/tabs/useRoute'

const logger = loggerService.withContext('AgentPage')

/** Begins a message in the session that was made for feedback, and leads there. */
export function FeedbackLaunch({ sessionId }: { sessionId: string | undefined }) {
  const { t } = useTranslation()
  const invalidate = useInvalidateCache()
  const navigate = useTabNavigate()
  const launch = useEffectEvent(async () => {
    if (sessionId) {
      const topicId = buildAgentSessionTopicId(sessionId)
      if (!hasDraft(topicId)) keepDraft(topicId, { text: `${t('agent.feedback.draft')} `, tokens: [] })
      await invalidate(['/agents', '/agent-sessions', `/agent-sessions/${sessionId}`]).catch(
        (error: unknown) =>
          logger.warn('Failed to refresh Agent cache for prepared feedback session', { sessionId, error }),
      )
    } else {
      logger.error('Feedback intent is missing its prepared session')
      void toast.error(t('settings.about.feedback.agent_error'))
    }
    navigate(sessionId ? conversationRoutes.agents.urlForKey(sessionId) : '/app/agents', { replace: true })
  })
  useEffect(() => void launch(), [])
  return null
}
