import type { FileProcessorFeature, FileProcessorId } from '@shared/data/preference'
import { Suspense, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Alert } from '@renderer/components/kit'
import { SettingsContentColumn } from '@renderer/components/settings'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

import { ProcessorSettings } from './ProcessorSettings'

const logger = loggerService.withContext('DocumentProcessingSettings')

const FEATURES: readonly FileProcessorFeature[] = ['document_to_markdown', 'image_to_text']

/** Who turns documents and pictures into text, and what these services need for it. */
export function DocumentProcessingSettings() {
  const { t } = useTranslation()
  const { processorIds, hasFailed } = useAvailableFileProcessors()
  return (
    <SettingsContentColumn title={t('settings.menu.file_processing')}>
      {hasFailed && (
        <Alert
          type="error"
          showIcon
          message={t('settings.tool.file_processing.errors.load_processors_failed')}
        />
      )}
      {processorIds && (
        // The keys are read only now.
        <Suspense>
          {FEATURES.map((feature) => (
            <ProcessorSettings key={feature} feature={feature} availableIds={processorIds} />
          ))}
        </Suspense>
      )}
    </SettingsContentColumn>
  )
}

/** Those that can do their work on this computer. */
function useAvailableFileProcessors() {
  const [processorIds, setProcessorIds] = useState<readonly FileProcessorId[]>()
  const [hasFailed, setHasFailed] = useState(false)
  useEffect(() => {
    let isShown = true
    ipcApi.request('file_processing.list_available_processors').then(
      (answer) => isShown && setProcessorIds(answer.processorIds),
      (error: unknown) => {
        logger.warn('Failed to list available file processors', error)
        if (isShown) setHasFailed(true)
      },
    )
    return () => {
      isShown = false
    }
  }, [])
  return { processorIds, hasFailed }
}
