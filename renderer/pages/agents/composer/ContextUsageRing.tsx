import type { Model } from '@shared/data/model'
import { useTranslation } from 'react-i18next'

import { cn, Tooltip } from '@renderer/components/kit'
import { useSharedCacheValue } from '@renderer/hooks/useCache'

import { getContextUsageColor, refreshContextUsage, useContextUsage } from '../useContextUsage'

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
  const label = `${t('agent.right_pane.info.context_usage')} ${percentage}%`
  const fill = `conic-gradient(${getContextUsageColor(percentage)} ${percentage}%, var(--border) 0)`
  return (
    <Tooltip content={`${label} · ${model.name}`}>
      <span
        role="img"
        aria-label={label}
        aria-busy={isCompacting}
        className={cn('relative mx-1.5 block size-5 rounded-full', isCompacting && 'animate-pulse')}
        style={{ background: fill }}
        onPointerEnter={() => refreshContextUsage(sessionId)}
      >
        <span className="absolute inset-0.5 rounded-full bg-card" />
      </span>
    </Tooltip>
  )
}
