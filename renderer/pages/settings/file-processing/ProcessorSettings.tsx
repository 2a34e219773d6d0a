import {
  getUsualPictureReader,
  isReadyDocumentReader,
  mergeFileProcessor,
  PADDLE_OCR_MODELS,
} from '@shared/data/fileProcessing'
import {
  FILE_PROCESSOR_IDS,
  type FileProcessorFeature,
  type FileProcessorId,
  type FileProcessorOverride,
} from '@shared/data/preference'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'

import { FileProcessorLabel, getFileProcessorKey } from '@renderer/components/file-processing'
import { Badge, Button, OptionSelect } from '@renderer/components/kit'
import {
  SettingChoice,
  SettingGroup,
  SettingHelpLink,
  SettingInput,
  SettingRow,
  SettingToggle,
  useSetting,
} from '@renderer/components/settings'
import { toWebAddress } from '@renderer/services/webAddress'

import { WebSearchApiKeys } from '../web-search/WebSearchApiKeys'
import { OcrLanguages } from './OcrLanguages'

const DEFAULT_PROCESSOR_KEYS = {
  document_to_markdown: 'feature.file_processing.default_document_to_markdown_processor',
  image_to_text: 'feature.file_processing.default_image_to_text_processor',
} as const

/** Where the maker of a service hands out keys, or says how to run it. */
const PAGES: Partial<Record<FileProcessorId, string>> = {
  paddleocr: 'https://aistudio.baidu.com/paddleocr/task',
  mineru: 'https://mineru.net/apiManage',
  doc2x: 'https://open.noedgeai.com/apiKeys',
  mistral: 'https://console.mistral.ai/api-keys',
  'open-mineru': 'https://github.com/opendatalab/MinerU',
}
const PADDLE_DEPLOYMENT = 'https://www.paddleocr.ai/latest/version3.x/deployment/serving.html'

interface ProcessorSettingsProps {
  feature: FileProcessorFeature
  availableIds: readonly FileProcessorId[]
}

/** The processors of one kind: which is used when none is named, and what each of them needs. */
export function ProcessorSettings({ feature, availableIds }: ProcessorSettingsProps) {
  const { t } = useTranslation()
  const [storedId, storeDefault] = useSetting(DEFAULT_PROCESSOR_KEYS[feature])
  const defaultId =
    storedId ??
    (feature === 'image_to_text' ? getUsualPictureReader(availableIds.includes('system')) : undefined)
  const [overrides, store] = useSetting('feature.file_processing.overrides')
  const [chosenId, setChosenId] = useState<FileProcessorId>()
  const processors = FILE_PROCESSOR_IDS.filter((id) => availableIds.includes(id))
    .map((id) => mergeFileProcessor(id, overrides))
    .filter(({ capabilities }) => capabilities.some((capability) => capability.feature === feature))
  const shown = processors.find(({ id }) => id === (chosenId ?? defaultId)) ?? processors[0]
  if (!shown) return null

  const { id, type, apiKeys = [] } = shown
  const { apiHost, modelId } = shown.capabilities.find((capability) => capability.feature === feature)!
  const update = (patch: FileProcessorOverride) =>
    store({ ...overrides, [id]: { ...overrides[id], ...patch } })
  /** An emptied field has the usual value again. */
  const updateCapability = (patch: { apiHost?: string; modelId?: string }) => {
    const capabilities = overrides[id]?.capabilities
    return update({ capabilities: { ...capabilities, [feature]: { ...capabilities?.[feature], ...patch } } })
  }
  const checkHost = (text: string) =>
    !text || toWebAddress(text) ? undefined : t('settings.provider.api_host_no_valid')
  return (
    <SettingGroup title={t(`settings.tool.file_processing.features.${feature}`)}>
      <SettingRow
        label={t('settings.tool.file_processing.fields.processor')}
        help={t(getFileProcessorKey(id, 'description'))}
      >
        {(field) => (
          <span className="flex flex-wrap items-center justify-end gap-2">
            {feature === 'image_to_text' &&
              (id === defaultId ? (
                <Badge variant="outline">{t('settings.tool.file_processing.is_default')}</Badge>
              ) : (
                <Button size="sm" variant="ghost" onClick={() => void storeDefault(id)}>
                  {t('settings.tool.file_processing.set_default')}
                </Button>
              ))}
            <OptionSelect
              {...field}
              size="sm"
              className="max-w-full min-w-52"
              align="end"
              value={id}
              options={processors.map((processor) => ({
                value: processor.id,
                label: <FileProcessorLabel id={processor.id} />,
              }))}
              onValueChange={setChosenId}
            />
          </span>
        )}
      </SettingRow>
      {type === 'api' && (
        <WebSearchApiKeys
          key={`${id}-keys`}
          keys={apiKeys}
          isRequired={id !== 'open-mineru'}
          onStore={(keys) => update({ apiKeys: keys })}
        />
      )}
      {apiHost !== undefined && (
        <SettingInput
          key={`${id}-host`}
          label={t('settings.tool.file_processing.fields.api_host')}
          value={apiHost}
          check={checkHost}
          input={{ spellCheck: false, placeholder: 'https://' }}
          onStore={(host) => updateCapability({ apiHost: toWebAddress(host) || undefined })}
        />
      )}
      {id === 'paddleocr' ? (
        <PaddleOcrModel
          feature={feature}
          value={modelId}
          onChange={(model) => void updateCapability({ modelId: model })}
        />
      ) : (
        modelId !== undefined && (
          <SettingInput
            key={`${id}-model`}
            label={t('settings.tool.file_processing.fields.model')}
            value={modelId}
            input={{ spellCheck: false }}
            onStore={(model) => updateCapability({ modelId: model || undefined })}
          />
        )
      )}
      <OcrLanguages
        processorId={id}
        value={overrides[id]?.options?.langs ?? []}
        onChange={(langs) => void update({ options: { ...overrides[id]?.options, langs } })}
      />
      {feature === 'document_to_markdown' && (
        // Documents can do without a service, pictures can't.
        <SettingToggle
          label={t('settings.tool.file_processing.set_default')}
          help={t('settings.tool.file_processing.default_help')}
          isOn={id === defaultId}
          disabled={id !== defaultId && !isReadyDocumentReader(shown)}
          onChange={(isDefault) => {
            setChosenId(id)
            return storeDefault(isDefault ? id : null)
          }}
        />
      )}
      {PAGES[id] && (
        <p className="flex flex-wrap gap-x-4 px-4 py-3 text-xs text-muted-foreground">
          <SettingHelpLink href={PAGES[id]}>
            {id === 'open-mineru'
              ? t('settings.tool.file_processing.processors.paddleocr.deployment.docs')
              : t('settings.provider.api_key.get')}
          </SettingHelpLink>
          {id === 'paddleocr' && (
            <span data-ui="settings.paddle-ocr-deployment-info">
              {t('settings.tool.file_processing.processors.paddleocr.deployment.description')}{' '}
              <SettingHelpLink href={PADDLE_DEPLOYMENT}>
                {t('settings.tool.file_processing.processors.paddleocr.deployment.docs')}
              </SettingHelpLink>
            </span>
          )}
        </p>
      )}
    </SettingGroup>
  )
}

interface PaddleOcrModelProps {
  feature: FileProcessorFeature
  value: string | undefined
  onChange: (model: string) => void
}

function PaddleOcrModel({ feature, value, onChange }: PaddleOcrModelProps) {
  const { t } = useTranslation()
  const models = PADDLE_OCR_MODELS[feature]
  return (
    <SettingChoice
      label={t('settings.tool.file_processing.processors.paddleocr.fields.parse_model')}
      fieldClassName="w-52 max-w-full"
      value={value?.trim() || models[0]}
      options={models.map((model) => ({ value: model, label: model }))}
      onChange={onChange}
    />
  )
}
