import type { KnowledgeItem } from '@shared/data/knowledge'
import { CircleAlertIcon, LoaderCircleIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { cn, NormalTooltip } from '@renderer/components/kit'
import { useSharedCacheValue } from '@renderer/hooks/useCache'
import { formatPercent } from '@renderer/i18n/formats'

import { explainItemError, resolveDataSourceStatus } from './itemViews'

/** How far an item is; where it failed, the reason is one look away. What is ready needs no word. */
export function ItemStatusBadge({ item }: { item: KnowledgeItem }) {
  const { t } = useTranslation()
  const embedded = useSharedCacheValue(`knowledge.embedding_progress.${item.id}`)
  const copied = useSharedCacheValue(`knowledge.copy_progress.${item.id}`)
  const { kind, labelKey, textClassName } = resolveDataSourceStatus(item.status)
  const progress = item.status === 'embedding' ? embedded : item.status === 'preparing' ? copied : undefined
  if (kind === 'completed') return <span className="sr-only">{t(labelKey)}</span>
  const reason = item.error ? explainItemError(item, item.error, t) : undefined
  const badge = (
    <span
      data-ui="knowledge.item-status-badge"
      tabIndex={reason ? 0 : undefined}
      aria-label={reason}
      className={cn(
        'flex shrink-0 items-center gap-1 text-xs tabular-nums',
        textClassName,
        reason && 'cursor-help',
      )}
    >
      {kind === 'failed' ? (
        <CircleAlertIcon aria-hidden size={12} />
      ) : (
        <LoaderCircleIcon aria-hidden size={12} className="animate-spin" />
      )}
      {t(labelKey)}
      {progress !== undefined && ` ${formatPercent(progress / 100)}`}
    </span>
  )
  if (!reason) return badge
  return (
    <NormalTooltip content={reason} side="bottom">
      {badge}
    </NormalTooltip>
  )
}
