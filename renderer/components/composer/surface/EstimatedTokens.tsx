import { estimateTokenCount } from '@shared/ai/tokenEstimate'
import { useTranslation } from 'react-i18next'

import { formatNumber } from '@renderer/i18n/formats'

import type { ComposerEditor } from '../editor/ComposerEditor'
import { useComposer } from '../editor/ComposerField'

/** How much of the model's memory the message takes, roughly. */
export function EstimatedTokens({ editor }: { editor: ComposerEditor }) {
  const { t } = useTranslation()
  const count = useComposer(editor, ({ draft }) => estimateTokenCount(draft.text.trim()))
  if (count === 0) return null
  return (
    <span className="shrink-0 text-xs text-muted-foreground tabular-nums">
      {t('chat.input.estimated_tokens', { count, formatted: formatNumber(count) })}
    </span>
  )
}
