import { isReadyDocumentReader, mergeFileProcessor } from '@shared/data/fileProcessing'
import { FILE_PROCESSOR_IDS } from '@shared/data/preference'
import { useTranslation } from 'react-i18next'

import { FileProcessorLabel } from '@renderer/components/file-processing'
import { Button, OptionSelect } from '@renderer/components/kit'
import { usePreference } from '@renderer/hooks/usePreference'
import { openSettingsTab } from '@renderer/shell/navigation/openSettingsTab'

interface FileProcessorSelectProps {
  field: { id: string }
  value: string | null
  onChange: (processorId: string | null) => void
}

const NONE = 'none'

/** The services that read whole documents; those without a key have to be set up first. */
export function FileProcessorSelect({ field, value, onChange }: FileProcessorSelectProps) {
  const { t } = useTranslation()
  const [overrides] = usePreference('feature.file_processing.overrides')
  const processors = FILE_PROCESSOR_IDS.map((id) => mergeFileProcessor(id, overrides)).filter(
    ({ capabilities }) => capabilities.some(({ feature }) => feature === 'document_to_markdown'),
  )
  const toOption = (processor: (typeof processors)[number]) => ({
    value: processor.id,
    disabled: !isReadyDocumentReader(processor),
    label: (
      <span className="flex items-center gap-2">
        <FileProcessorLabel id={processor.id} />
        {!isReadyDocumentReader(processor) && (
          <span className="text-xs text-muted-foreground">{t('knowledge.rag.processor_not_configured')}</span>
        )}
      </span>
    ),
  })
  return (
    <span className="flex flex-col items-end gap-1">
      <OptionSelect
        {...field}
        size="sm"
        className="w-64 max-w-full"
        align="end"
        value={value ?? NONE}
        options={[{ value: NONE, label: t('knowledge.not_set') }, ...processors.map(toOption)]}
        onValueChange={(id) => onChange(id === NONE ? null : id)}
      />
      {!processors.every(isReadyDocumentReader) && (
        <Button
          type="button"
          variant="link"
          size="sm"
          className="h-auto p-0 text-xs"
          onClick={() => openSettingsTab('/settings/file-processing')}
        >
          {t('common.go_to_settings')}
        </Button>
      )}
    </span>
  )
}
