import type { DataPart } from '@shared/data/message'
import { LoaderIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { formatNumber } from '@renderer/i18n/formats'

import { LabelledRule } from './LabelledRule'
import { NoticeRow } from './NoticeRow'

/** Older messages were put into fewer words, so that the model can go on. */
export function CompactionAnchorBlock({ data }: { data: DataPart<'compaction-anchor'>['data'] }) {
  const { t } = useTranslation()
  const isWithinTurn = data.phase === 'in-loop'
  const tokensSaved = getTokensSaved(data)
  const compacted =
    tokensSaved !== undefined &&
    t('chat.compaction.compacted', { count: tokensSaved, formatted: formatNumber(tokensSaved) })
  const { status, reason } = data

  if (status === 'compacting') {
    const content = (
      <>
        <LoaderIcon size={12} aria-hidden className="animate-spin" />
        {t('chat.compaction.compacting')}
      </>
    )
    return isWithinTurn ? (
      <div role="status" data-ui="chat.compaction-anchor-block" className={rowClasses}>
        {content}
      </div>
    ) : (
      <LabelledRule role="status" data-ui="chat.compaction-anchor-block.status">
        {content}
      </LabelledRule>
    )
  }
  if (status === 'failed') {
    return (
      <NoticeRow>
        {reason ? t('chat.compaction.failed_because', { reason }) : t('chat.compaction.failed')}
      </NoticeRow>
    )
  }
  return isWithinTurn ? (
    <div data-ui="chat.compaction-anchor-block" className={rowClasses}>
      <Dot />
      {compacted || t('chat.compaction.compacted_plain')}
    </div>
  ) : (
    <LabelledRule
      role="separator"
      aria-label={compacted || t('chat.compaction.compacted_plain')}
      data-ui="chat.compaction-anchor-block.separator"
    >
      {compacted || <Dot />}
    </LabelledRule>
  )
}

const rowClasses = 'flex min-h-6 items-center gap-2 text-xs text-muted-foreground'

const Dot = () => <span aria-hidden className="size-1 rounded-full bg-current" />

function getTokensSaved({
  preTokens,
  postTokens,
}: DataPart<'compaction-anchor'>['data']): number | undefined {
  if (preTokens === undefined || postTokens === undefined || preTokens <= postTokens) return undefined
  return preTokens - postTokens
}
