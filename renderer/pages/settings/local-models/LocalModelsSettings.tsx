import { LOCAL_MODEL_SIZES } from '@shared/data/localModel'
import { BoxesIcon, ScanTextIcon } from 'lucide-react'
import { useTranslation } from 'react-i18next'

import { SettingGroup, SettingsContentColumn, SettingText } from '@renderer/components/settings'
import { formatFileSize } from '@renderer/i18n/formats'
import { completeAddress } from '@renderer/services/webAddress'

import { ModelCard } from './ModelCard'
import { useLocalModelCard } from './useLocalModelCard'

/** The models that the application can download and run itself. */
export function LocalModelsSettings() {
  const { t } = useTranslation()
  const checkHub = (text: string) =>
    !text || /^https?:$/.test(URL.parse(text)?.protocol ?? '')
      ? undefined
      : t('settings.provider.api_host_no_valid')
  return (
    <SettingsContentColumn title={t('settings.dependencies.localModels.title')} className="bg-transparent">
      <LocalModelsSection />
      <SettingGroup>
        <SettingText
          preference="feature.local_models.hub_url"
          label={t('settings.dependencies.localModels.hub.label')}
          help={t('settings.dependencies.localModels.hub.help')}
          check={checkHub}
          complete={completeAddress}
          input={{ spellCheck: false, placeholder: 'https://huggingface.co' }}
        />
      </SettingGroup>
    </SettingsContentColumn>
  )
}

function LocalModelsSection() {
  const { t } = useTranslation()
  const models = [
    {
      kind: 'embedding',
      icon: BoxesIcon,
      size: formatFileSize(LOCAL_MODEL_SIZES.embedding),
      ...useLocalModelCard('embedding'),
    },
    {
      kind: 'ocr',
      icon: ScanTextIcon,
      size: formatFileSize(LOCAL_MODEL_SIZES.ocr),
      ...useLocalModelCard('ocr'),
    },
  ] as const
  return (
    <section data-ui="settings.local-models-section" className="flex flex-col gap-3">
      <p className="px-4 text-sm text-pretty text-muted-foreground">
        {t('settings.dependencies.localModels.description')}
      </p>
      {models.every(({ status }) => status === 'unsupported') ? (
        <p
          role="status"
          data-ui="settings.local-models-section.status"
          className="rounded-xl border border-dashed px-6 py-8 text-center text-sm text-muted-foreground"
        >
          {t('settings.dependencies.localModels.unsupported')}
        </p>
      ) : (
        <ul data-ui="settings.local-models-section.list" className="grid gap-3 @2xl/settings:grid-cols-2">
          {models.map(({ kind, isStatusResolved, cancel, download, remove, ...card }) =>
            isStatusResolved ? (
              <ModelCard
                key={kind}
                name={t(`settings.dependencies.localModels.${kind}.name`)}
                subtitle={t(`settings.dependencies.localModels.${kind}.subtitle`)}
                {...card}
                onDownload={() => void download()}
                onCancel={() => void cancel()}
                onRemove={() => void remove()}
              />
            ) : null,
          )}
        </ul>
      )}
    </section>
  )
}
