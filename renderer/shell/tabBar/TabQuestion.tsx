import { buildAgentSessionTopicId } from '@shared/data/agent/topicId'
import { useTranslation } from 'react-i18next'

import { cn } from '@renderer/components/kit'
import { useTopicStreamSlice } from '@renderer/hooks/topics'

import { conversationRoutes } from '../navigation/conversationRoute'

/** A sign that the conversation of a tab nobody looks at can't go on without an answer. */
export function TabQuestion({ url, className }: { url: string; className?: string }) {
  const sessionId = conversationRoutes.agents.keyFromUrl(url)
  const topicId = sessionId
    ? buildAgentSessionTopicId(sessionId)
    : conversationRoutes.assistants.keyFromUrl(url)
  return topicId ? <QuestionSign topicId={topicId} className={className} /> : null
}

function QuestionSign({ topicId, className }: { topicId: string; className?: string }) {
  const { t } = useTranslation()
  const isAsking = useTopicStreamSlice(topicId, (turn) => Boolean(turn?.awaitingApprovalAnchors.length))
  if (!isAsking) return null
  return (
    <span
      role="img"
      aria-label={t('tab.waits_for_you')}
      title={t('tab.waits_for_you')}
      className={cn('block size-2 shrink-0 rounded-full bg-warning', className)}
    />
  )
}
