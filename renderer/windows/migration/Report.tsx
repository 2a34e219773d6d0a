import { useTranslation } from 'react-i18next'

import { CopyButton } from '@renderer/components/kit'
import type { ReportEntry } from '@shared/ipc/migration'

/** A line for each thing that could not be taken over, or not as it was. */
export function Report({ entries }: { entries: readonly ReportEntry[] }) {
  const { t } = useTranslation()
  const text = entries
    .map(
      ({ subject, reason, count, names }, i) =>
        `${i + 1}. ${subject} (${count}): ${reason} ${names.join(', ')}`,
    )
    .join('\n')
  return (
    <section className="flex min-h-0 w-full flex-col rounded-lg border text-left">
      <header className="flex items-center justify-between border-b px-3 py-2">
        <h3 className="font-medium">{t('migration.completed.report')}</h3>
        <CopyButton textToCopy={text} successFeedback="icon" tooltip={t('migration.completed.copy')} />
      </header>
      <ul className="overflow-y-auto px-3 select-text">
        {entries.map(({ subject, reason, isLeftOut, count, names }) => (
          <li key={`${subject} ${reason} ${isLeftOut}`} className="border-b py-2 last:border-b-0">
            <div className="flex justify-between gap-4">
              <span className="font-medium">{subject}</span>
              <span className="shrink-0 text-muted-foreground tabular-nums">
                {count} {isLeftOut ? t('migration.completed.left_out') : t('migration.completed.changed')}
              </span>
            </div>
            <p className="text-muted-foreground">{reason}</p>
            {names.length > 0 && (
              <p className="line-clamp-2 text-xs wrap-anywhere text-muted-foreground">{names.join(' · ')}</p>
            )}
          </li>
        ))}
      </ul>
    </section>
  )
}
