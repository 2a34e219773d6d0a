import type { FileProcessorFeature } from '@shared/data/preference'
import { Suspense } from 'react'
import { useTranslation } from 'react-i18next'

import { Alert } from '@renderer/components/kit'
import { SettingsContentColumn } from '@renderer/components/settings'
import { useIpcQuery } from '@renderer/hooks/useIpcQuery'

import { ProcessorSettings } from './ProcessorSettings'

const FEATURES: readonly FileProcessorFeature[] = ['document_to_markdown', 'image_to_text']

/** Who turns documents and pictures into text, and what these services need for it. */
export function DocumentProcessingSettings() {
  const { t } = useTranslation()
  const { data: available, error } = useIpcQuery('file_processing.list_available_processors')
  return (
    <SettingsContentColumn title={t('settings.menu.file_processing')}>
      {error && (
        <Alert
          type="error"
          showIcon
          message={t('settings.tool.file_processing.errors.load_processors_failed')}
        />
      )}
      {available && (
        // The keys are read only now.
        <Suspense>
          {FEATURES.map((feature) => (
            <ProcessorSettings key={feature} feature={feature} availableIds={available.processorIds} />
          ))}
        </Suspense>
      )}
    </SettingsContentColumn>
  )
}
