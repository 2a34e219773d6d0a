import { useTranslation } from 'react-i18next'

import { cn, CopyButton } from '@renderer/components/kit'
import { formatList, formatNumber } from '@renderer/i18n/formats'
import type { ReportEntry } from '@shared/ipc/migration'

/** A line for each thing that could not be taken over, or not as it was. */
export function Report({ entries }: { entries: readonly ReportEntry[] }) {
  const { t } = useTranslation()
  const text = entries
    .map(
      ({ subject, reason, count, names }, i) =>
        `${i + 1}. ${subject} (${count}): ${reason} ${formatList(names)}`,
    )
    .join('\n')
  return (
    <section className="flex min-h-0 w-full flex-col rounded-lg border text-left">
      <header className="flex items-center justify-between border-b px-3 py-2">
        <h3 className="font-medium">{t('migration.completed.report')}</h3>
        <CopyButton textToCopy={text} successFeedback="icon" tooltip={t('migration.completed.copy')} />
      </header>
      <ul className="overflow-y-auto px-3 pb-1 select-text">
        {entries.map(({ subject, reason, isLeftOut, count, names }, i) => (
          <li key={`${subject} ${reason} ${isLeftOut}`}>
            {subject !== entries[i - 1]?.subject && (
              <h4 className={cn('pt-2 font-medium', i > 0 && 'mt-2 border-t')}>{subject}</h4>
            )}
            <div className="flex justify-between gap-4 py-1 text-muted-foreground">
              <div className="min-w-0">
                <p>{reason}</p>
                {names.length > 0 && (
                  <p className="line-clamp-2 text-xs wrap-anywhere">{names.join(' · ')}</p>
                )}
              </div>
              <span className="shrink-0 tabular-nums">
                {formatNumber(count)}{' '}
                {isLeftOut ? t('migration.completed.left_out') : t('migration.completed.changed')}
              </span>
            </div>
          </li>
        ))}
      </ul>
    </section>
  )
}
