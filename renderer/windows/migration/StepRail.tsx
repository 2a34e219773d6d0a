import { CheckIcon, XIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { cn } from '@renderer/components/kit'
import type { MigrationProgress } from '@shared/ipc/migration'

type Stage = MigrationProgress['stage']

const RAIL_STEPS = ['migration.steps.found', 'migration.steps.taking', 'migration.steps.ready']

const STEP_OF: Record<Stage, number> = {
  introduction: 0,
  version_incompatible: 0,
  export: 1,
  migration: 1,
  error: 1,
  completed: 2,
}

export function StepRail({ stage }: { stage: Stage }) {
  const { t } = useTranslation()
  const current = STEP_OF[stage]
  const hasFailed = stage === 'error' || stage === 'version_incompatible'
  return (
    <ol data-ui="migration-v2.step-rail" className="flex w-44 shrink-0 flex-col gap-1 bg-sidebar px-5 py-8">
      {RAIL_STEPS.map((label, step) => {
        const isDone = step < current || stage === 'completed'
        const isCurrent = step === current
        return (
          <li
            key={label}
            aria-current={isCurrent ? 'step' : undefined}
            className={cn(
              'flex h-9 items-center gap-2.5',
              isCurrent ? 'font-medium' : 'text-muted-foreground',
            )}
          >
            <span
              aria-hidden
              className={cn(
                'grid size-5 shrink-0 place-items-center rounded-full text-xs tabular-nums',
                isDone
                  ? 'bg-success/12 text-success'
                  : isCurrent && hasFailed
                    ? 'bg-destructive/12 text-destructive'
                    : isCurrent
                      ? 'bg-solid text-solid-foreground'
                      : 'bg-secondary',
              )}
            >
              {isDone ? <CheckIcon size={12} /> : isCurrent && hasFailed ? <XIcon size={12} /> : step + 1}
            </span>
            {t(label)}
          </li>
        )
      })}
    </ol>
  )
}
