import type { AssistantSettings } from '@shared/data/assistant'
import { useTranslation } from 'react-i18next'

import { isChatModel } from '@renderer/hooks/models'
import { useMultiplePreferences } from '@renderer/hooks/usePreference'

import { EditableNumber, Switch } from '../../../kit'
import { SettingGroup, SettingRow } from '../../../settings'
import { ModelField } from '../fields/ModelField'
import type { AssistantFieldsProps } from './AssistantEditDialog'
import { CustomParametersField } from './CustomParametersField'

interface NumberParameter {
  value: 'temperature' | 'topP' | 'maxTokens' | 'maxToolCalls'
  isOn: 'enableTemperature' | 'enableTopP' | 'enableMaxTokens' | 'enableMaxToolCalls'
  labelKey: string
  bounds: { min: number; max?: number; step: number; precision: number }
}

const PARAMETERS: readonly NumberParameter[] = [
  {
    value: 'temperature',
    isOn: 'enableTemperature',
    labelKey: 'library.config.basic.temperature',
    bounds: { min: 0, max: 2, step: 0.1, precision: 2 },
  },
  {
    value: 'topP',
    isOn: 'enableTopP',
    labelKey: 'library.config.basic.top_p',
    bounds: { min: 0, max: 1, step: 0.05, precision: 2 },
  },
  {
    value: 'maxTokens',
    isOn: 'enableMaxTokens',
    labelKey: 'library.config.basic.max_tokens',
    bounds: { min: 1, step: 256, precision: 0 },
  },
  {
    value: 'maxToolCalls',
    isOn: 'enableMaxToolCalls',
    labelKey: 'library.config.basic.max_tool_calls',
    bounds: { min: 1, step: 1, precision: 0 },
  },
]

/** What is sent with every request of an assistant. */
export function AssistantModelFields({ values, change }: AssistantFieldsProps) {
  const { t } = useTranslation()
  const { settings } = values
  const set = (changes: Partial<AssistantSettings>) => change({ settings: { ...settings, ...changes } })
  return (
    <div className="flex flex-col gap-6">
      <SettingGroup>
        {PARAMETERS.map(({ value, isOn, labelKey, bounds }) => {
          const label = t(labelKey)
          return (
            <SettingRow key={value} label={label}>
              {({ id }) => (
                <div className="flex items-center gap-3">
                  {settings[isOn] && (
                    <EditableNumber
                      {...bounds}
                      aria-label={label}
                      size="small"
                      align="end"
                      changeOnBlur
                      className="w-24"
                      value={settings[value]}
                      onChange={(next) => next !== null && set({ [value]: next })}
                    />
                  )}
                  <Switch
                    id={id}
                    size="sm"
                    checked={settings[isOn]}
                    onCheckedChange={(next) => set({ [isOn]: next })}
                  />
                </div>
              )}
            </SettingRow>
          )
        })}
        <SettingRow label={t('library.config.basic.stream_output')}>
          {({ id }) => (
            <Switch
              id={id}
              size="sm"
              checked={settings.streamOutput}
              onCheckedChange={(streamOutput) => set({ streamOutput })}
            />
          )}
        </SettingRow>
      </SettingGroup>
      <ContextFields settings={settings} set={set} />
      <SettingGroup>
        <CustomParametersField
          value={settings.customParameters}
          onChange={(customParameters) => set({ customParameters })}
        />
      </SettingGroup>
    </div>
  )
}

interface ContextFieldsProps {
  settings: AssistantSettings
  set: (changes: Partial<AssistantSettings>) => void
}

const CONTEXT_PREFERENCES = {
  threshold: 'chat.context_settings.truncate_threshold',
  compresses: 'chat.context_settings.compress.enabled',
} as const

/** How long conversations are kept within bounds; the assistant may have its own way. */
function ContextFields({ settings, set }: ContextFieldsProps) {
  const { t } = useTranslation()
  const [common] = useMultiplePreferences(CONTEXT_PREFERENCES)
  const own = settings.contextSettings
  const threshold = own?.truncateThreshold ?? common.threshold
  const compress = { modelId: null, ...own?.compress, enabled: own?.compress?.enabled ?? common.compresses }
  const change = (changes: object) =>
    set({ contextSettings: { ...own, truncateThreshold: threshold, compress, ...changes } })
  return (
    <SettingGroup>
      <SettingRow
        label={t('library.config.basic.context_settings')}
        help={t('library.config.basic.context_settings_help')}
      >
        {({ id }) => (
          <Switch
            id={id}
            size="sm"
            checked={Boolean(own)}
            onCheckedChange={(isOwn) => (isOwn ? change({}) : set({ contextSettings: null }))}
          />
        )}
      </SettingRow>
      {own && (
        <>
          <SettingRow
            label={t('settings.chat.context.compress')}
            help={t('settings.chat.context.compress_help')}
          >
            {({ id }) => (
              <Switch
                id={id}
                size="sm"
                checked={compress.enabled}
                onCheckedChange={(enabled) => change({ compress: { ...compress, enabled } })}
              />
            )}
          </SettingRow>
          {compress.enabled && (
            <SettingRow label={t('settings.chat.context.model')}>
              {(field) => (
                <ModelField
                  {...field}
                  value={compress.modelId ?? null}
                  filter={isChatModel}
                  noneLabel={t('settings.chat.context.same_model')}
                  className="w-64 max-w-full"
                  onChange={(model) => change({ compress: { ...compress, modelId: model?.id ?? null } })}
                />
              )}
            </SettingRow>
          )}
          <SettingRow
            label={t('settings.chat.context.threshold')}
            help={t('settings.chat.context.threshold_help')}
          >
            {({ id }) => (
              <EditableNumber
                id={id}
                size="small"
                align="end"
                min={4000}
                max={1_000_000}
                step={1000}
                precision={0}
                changeOnBlur
                value={threshold}
                onChange={(next) => next !== null && change({ truncateThreshold: next })}
              />
            )}
          </SettingRow>
        </>
      )}
    </SettingGroup>
  )
}
