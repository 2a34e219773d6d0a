import type { BackupProgressEvent } from '@shared/ipc/backup'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { CircularProgress } from '@renderer/components/kit'
import { useIpcOn } from '@renderer/hooks/useIpcOn'
import { formatPercent } from '@renderer/i18n/formats'

/** What the main process has last told of its work, and the way to forget it. */
export function useStage(event: 'backup.progress' | 'backup.restore_progress') {
  const [stage, setStage] = useState<BackupProgressEvent>()
  useIpcOn(event, setStage)
  return [stage, () => setStage(undefined)] as const
}

interface StageProgressProps extends BackupProgressEvent {
  texts: 'backup.progress' | 'restore.progress'
}

export function StageProgress({ stage, progress, texts }: StageProgressProps) {
  const { t } = useTranslation()
  const percent = Math.floor(progress)
  return (
    <div role="status" className="flex flex-col items-center gap-3 py-4 text-sm text-muted-foreground">
      <CircularProgress
        value={percent}
        size={72}
        strokeWidth={6}
        showLabel
        renderLabel={(value) => formatPercent(value / 100)}
      />
      {t(`${texts}.${stage}`, { progress: percent })}
    </div>
  )
}
