import type { Model } from '@shared/data/model'
import { useTranslation } from 'react-i18next'

import { cn, HoverCard, HoverCardContent, HoverCardTrigger } from '@renderer/components/kit'
import { useSharedCacheValue } from '@renderer/hooks/useCache'
import { formatPercent, labelled } from '@renderer/i18n/formats'

import { ContextUsageSummary } from '../ContextUsageSummary'
import { getContextUsageColor, useContextUsage } from '../useContextUsage'

interface ContextUsageRingProps {
  sessionId: string
  model: Model | undefined
}

/** How much of a session the model can still keep in mind, at a glance. */
export function ContextUsageRing({ sessionId, model }: ContextUsageRingProps) {
  const { t } = useTranslation()
  const percentage = useContextUsage(sessionId, model)
  const isCompacting = useSharedCacheValue(`agent.session.compaction.${sessionId}`)?.status === 'compacting'
  if (!model || percentage === undefined) return null
  const fill = `conic-gradient(${getContextUsageColor(percentage)} ${percentage}%, var(--border) 0)`
  return (
    <HoverCard openDelay={150} closeDelay={100}>
      <HoverCardTrigger asChild>
        <span
          role="img"
          aria-label={labelled(t('agent.right_pane.info.context_usage'), formatPercent(percentage / 100))}
          aria-busy={isCompacting}
          className={cn('relative mx-1.5 block size-5 rounded-full', isCompacting && 'animate-pulse')}
          style={{ background: fill }}
        >
          <span className="absolute inset-0.5 rounded-full bg-card" />
        </span>
      </HoverCardTrigger>
      <HoverCardContent side="top" sideOffset={8} className="w-64 p-3">
        <ContextUsageSummary sessionId={sessionId} modelName={model.name} />
      </HoverCardContent>
    </HoverCard>
  )
}
