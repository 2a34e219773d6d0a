import { CheckIcon, LoaderIcon, XIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { cn } from '@renderer/components/kit'
import type { MigratorProgress } from '@shared/ipc/migration'

const STATUS_KEY = {
  pending: 'migration.status.pending',
  running: 'migration.status.running',
  completed: 'migration.status.completed',
  failed: 'migration.status.failed',
}

export function MigratorProgressList({ migrators }: { migrators: readonly MigratorProgress[] }) {
  const { t } = useTranslation()
  return (
    <ul
      data-ui="migration-v2.migrator-progress-list"
      className="grid min-h-0 grid-cols-2 gap-x-8 gap-y-1.5 overflow-y-auto"
    >
      {migrators.map(({ id, name, status }) => (
        <li key={id} className="flex h-7 items-center gap-2.5" title={t(STATUS_KEY[status])}>
          <StatusIcon status={status} />
          <span className={cn('truncate', status === 'pending' && 'text-muted-foreground')}>{name}</span>
          <span className="sr-only">{t(STATUS_KEY[status])}</span>
        </li>
      ))}
    </ul>
  )
}

function StatusIcon({ status }: Pick<MigratorProgress, 'status'>) {
  return (
    <span
      data-ui="migration-v2.status-icon"
      aria-hidden
      className={cn(
        'grid size-4 shrink-0 place-items-center rounded-full',
        status === 'completed' && 'bg-success/12 text-success',
        status === 'failed' && 'bg-destructive/12 text-destructive',
        status === 'pending' && 'bg-muted',
      )}
    >
      {status === 'completed' && <CheckIcon size={10} strokeWidth={3} />}
      {status === 'failed' && <XIcon size={10} strokeWidth={3} />}
      {status === 'running' && <LoaderIcon size={14} className="animate-spin text-icon" />}
    </span>
  )
}
