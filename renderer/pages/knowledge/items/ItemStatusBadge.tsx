import type { KnowledgeItem } from '@shared/data/knowledge'
import { CircleAlertIcon, LoaderCircleIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { cn, NormalTooltip } from '@renderer/components/kit'
import { useSharedCacheValue } from '@renderer/hooks/useCache'

import { resolveDataSourceStatus } from './itemViews'

/** How far an item is; where it failed, the reason is one look away. What is ready needs no word. */
export function ItemStatusBadge({ item }: { item: KnowledgeItem }) {
  const { t } = useTranslation()
  const embedded = useSharedCacheValue(`knowledge.embedding_progress.${item.id}`)
  const copied = useSharedCacheValue(`knowledge.copy_progress.${item.id}`)
  const { kind, labelKey, textClassName } = resolveDataSourceStatus(item.status)
  const progress = item.status === 'embedding' ? embedded : item.status === 'preparing' ? copied : undefined
  if (kind === 'completed') return <span className="sr-only">{t(labelKey)}</span>
  const badge = (
    <span
      data-ui="knowledge.item-status-badge"
      tabIndex={item.error ? 0 : undefined}
      aria-label={item.error ?? undefined}
      className={cn(
        'flex shrink-0 items-center gap-1 text-xs tabular-nums',
        textClassName,
        item.error && 'cursor-help',
      )}
    >
      {kind === 'failed' ? (
        <CircleAlertIcon aria-hidden size={12} />
      ) : (
        <LoaderCircleIcon aria-hidden size={12} className="animate-spin" />
      )}
      {t(labelKey)}
      {progress !== undefined && ` ${progress} %`}
    </span>
  )
  if (!item.error) return badge
  return (
    <NormalTooltip content={item.error} side="bottom">
      {badge}
    </NormalTooltip>
  )
}
