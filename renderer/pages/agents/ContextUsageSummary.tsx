import { isRecord } from '@shared/utils/isRecord'
import { useEffect } from 'react'
import { useTranslation } from 'react-i18next'

import { cn } from '@renderer/components/kit'
import { useSharedCacheValue } from '@renderer/hooks/useCache'
import { formatCount, formatPercent } from '@renderer/i18n/formats'

import { getContextUsageColor, refreshContextUsage, useContextUsage } from './useContextUsage'

interface ContextUsageSummaryProps {
  sessionId: string
  modelName?: string
  /** What takes how much. */
  hasBreakdown?: boolean
}

/** How much of a session the model can still keep in mind; nothing while that is unknown. */
export function ContextUsageSummary({ sessionId, modelName, hasBreakdown }: ContextUsageSummaryProps) {
  const { t } = useTranslation()
  const percentage = useContextUsage(sessionId)
  const usage = useSharedCacheValue(`agent.session.context_usage.${sessionId}`)
  const isCompacting = useSharedCacheValue(`agent.session.compaction.${sessionId}`)?.status === 'compacting'
  useEffect(() => refreshContextUsage(sessionId), [sessionId])
  if (percentage === undefined || !usage) return null
  const label = t('agent.right_pane.info.context_usage')
  const { totalTokens: used, maxTokens: max } = usage
  return (
    <section className="flex flex-col gap-2 text-xs text-muted-foreground">
      <span className="flex justify-between gap-2">
        <span className="truncate">{[label, modelName].filter(Boolean).join(' · ')}</span>
        <span className="shrink-0 tabular-nums">{formatPercent(percentage / 100)}</span>
      </span>
      <span
        role="meter"
        aria-label={label}
        aria-valuenow={percentage}
        className={cn('h-1 overflow-hidden rounded-full bg-secondary', isCompacting && 'animate-pulse')}
      >
        <span
          className="block h-full rounded-full"
          style={{ width: `${percentage}%`, background: getContextUsageColor(percentage) }}
        />
      </span>
      {typeof used === 'number' && typeof max === 'number' && (
        <span className="tabular-nums">
          {isCompacting
            ? t('agent.right_pane.info.compacting')
            : t('agent.right_pane.info.tokens', { used: formatCount(used), max: formatCount(max) })}
        </span>
      )}
      {hasBreakdown && (
        <ul className="flex flex-col gap-1">
          {partsOf(usage['categories']).map(({ id, name, tokens }) => (
            <li key={name} className="flex justify-between gap-2">
              <span className="truncate">{id ? t(`agent.right_pane.info.context_parts.${id}`) : name}</span>
              <span className="tabular-nums">{formatCount(tokens)}</span>
            </li>
          ))}
        </ul>
      )}
    </section>
  )
}

const PARTS = [
  'custom_agents',
  'mcp_instructions',
  'mcp_tools',
  'memory_files',
  'messages',
  'skills',
  'system_prompt',
  'system_tools',
] as const

interface Part {
  /** Absent when a later program tells of something new: then its own name has to do. */
  id?: (typeof PARTS)[number]
  name: string
  tokens: number
}

/** What is still free says nothing new. */
function partsOf(categories: unknown): Part[] {
  if (!Array.isArray(categories)) return []
  return categories.flatMap((part: unknown) => {
    if (!isRecord(part) || typeof part['name'] !== 'string' || typeof part['tokens'] !== 'number') return []
    const { name, tokens, kind } = part
    const id = PARTS.find((known) => known === part['id'])
    return tokens > 0 && kind === 'used' ? { id, name, tokens } : []
  })
}
