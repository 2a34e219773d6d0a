import type { LocalModelStatus } from '@shared/data/localModel'
import { CircleCheckIcon, DownloadIcon, type LucideIcon } from 'lucide-react'
import { useId } from 'react'
import { useTranslation } from 'react-i18next'

import { Button } from '@renderer/components/kit'
import { formatPercent } from '@renderer/i18n/formats'

import type { Notice } from './useLocalModelCard'

interface ModelCardProps {
  icon: LucideIcon
  name: string
  subtitle: string
  /** Of the download. */
  size: string
  status: LocalModelStatus
  percent: number
  notice: Notice | undefined
  onDownload: () => void
  onCancel: () => void
  onRemove: () => void
}

export function ModelCard({ icon: Icon, name, subtitle, status, notice, ...card }: ModelCardProps) {
  const { t } = useTranslation()
  const id = useId()
  return (
    <li className="flex flex-col gap-3 rounded-xl border bg-card p-4">
      <div className="flex items-center gap-2">
        <Icon aria-hidden size={16} className="shrink-0 text-muted-foreground" />
        <h2 id={id} className="min-w-0 flex-1 text-sm font-medium">
          {name}
        </h2>
        {status === 'ready' && <CircleCheckIcon aria-hidden size={16} className="shrink-0 text-success" />}
      </div>
      <p className="text-xs text-pretty text-muted-foreground">{subtitle}</p>
      {notice && (
        <p role="alert" className="text-xs text-pretty text-destructive">
          {t(`settings.dependencies.localModels.notice.${notice}`)}
        </p>
      )}
      <div role="group" aria-labelledby={id} className="mt-auto flex min-h-8 items-center justify-end gap-3">
        {status === 'downloading' && <Progress percent={card.percent} />}
        {(status === 'not_downloaded' || status === 'error') && (
          <>
            <span className="flex-1 text-xs text-muted-foreground tabular-nums">{card.size}</span>
            <Button size="sm" variant="outline" onClick={card.onDownload}>
              <DownloadIcon aria-hidden />
              {t('settings.dependencies.localModels.download')}
            </Button>
          </>
        )}
        {status === 'downloading' && (
          <Button size="sm" variant="outline" onClick={card.onCancel}>
            {t('common.cancel')}
          </Button>
        )}
        {status === 'ready' && (
          <Button size="sm" variant="ghost" onClick={card.onRemove}>
            {t('settings.dependencies.remove')}
          </Button>
        )}
        {status === 'unsupported' && (
          <p className="flex-1 text-xs text-muted-foreground">
            {t('settings.dependencies.localModels.unsupported')}
          </p>
        )}
      </div>
    </li>
  )
}

function Progress({ percent }: { percent: number }) {
  const { t } = useTranslation()
  const whole = Math.floor(percent)
  const label = t('settings.dependencies.localModels.status.downloading')
  return (
    <div className="flex min-w-0 flex-1 flex-col gap-1.5">
      <span className="flex justify-between gap-2 text-xs text-muted-foreground">
        {label}
        <span className="tabular-nums">{formatPercent(whole / 100)}</span>
      </span>
      <div
        role="progressbar"
        aria-label={label}
        aria-valuemin={0}
        aria-valuemax={100}
        aria-valuenow={whole}
        className="h-1 overflow-hidden rounded-full bg-primary/20"
      >
        <div className="h-full rounded-full bg-primary transition-[width]" style={{ width: `${percent}%` }} />
      </div>
    </div>
  )
}
