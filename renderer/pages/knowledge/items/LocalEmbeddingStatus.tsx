import type { LocalModelStatus } from '@shared/data/localModel'
import { SettingsIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { Button, CircularProgress } from '@renderer/components/kit'
import { formatPercent } from '@renderer/i18n/formats'
import { openSettingsTab } from '@renderer/shell/navigation/openSettingsTab'

const LABELS: Partial<Record<LocalModelStatus, string>> = {
  error: 'knowledge.rag.download_local_embedding_failed',
  unsupported: 'settings.dependencies.localModels.unsupported',
  not_downloaded: 'knowledge.rag.download_local_embedding',
  downloading: 'settings.dependencies.localModels.status.downloading',
}

/** A base can't take anything in before its model is on this computer. */
export function LocalEmbeddingStatus({ status, percent }: { status: LocalModelStatus; percent: number }) {
  const { t } = useTranslation()
  const label = LABELS[status]
  return (
    <div
      data-ui="knowledge.local-embedding-status"
      className="flex flex-1 flex-col items-center justify-center gap-4 px-6 pb-16 text-center"
    >
      <div role="status" aria-live="polite" className="flex flex-col items-center gap-1">
        {status === 'downloading' && (
          <div className="mb-3">
            <CircularProgress
              size={80}
              strokeWidth={6}
              showLabel
              value={Math.floor(percent)}
              renderLabel={(value) => formatPercent(value / 100)}
            />
          </div>
        )}
        <h3 className="font-semibold">{t('settings.dependencies.localModels.embedding.name')}</h3>
        {label && <p className="text-sm text-muted-foreground">{t(label)}</p>}
      </div>
      {(status === 'not_downloaded' || status === 'error') && (
        <Button variant="outline" onClick={() => openSettingsTab('/settings/local-models')}>
          <SettingsIcon aria-hidden />
          {t('common.go_to_settings')}
        </Button>
      )}
    </div>
  )
}
