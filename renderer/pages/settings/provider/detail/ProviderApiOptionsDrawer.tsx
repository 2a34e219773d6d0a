import type { ApiFeatures, Provider, UpdateProviderDto } from '@shared/data/provider'
import { useId, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { EditableNumber, OptionSelect, PageSidePanelSection, Switch } from '@renderer/components/kit'

import { useSaveProvider } from '../panels/useSaveProvider'
import { getProviderApiOptionsVisibility } from '../providerMeta'
import { OptionTitle, ProviderSettingsDrawer } from '../ProviderSettingsDrawer'

interface ProviderApiOptionsDrawerProps {
  provider: Provider
  open: boolean
  onClose: () => void
}

const FEATURES = [
  'developerRole',
  'streamOptions',
  'arrayContent',
  'serviceTier',
  'verbosity',
  'reportsActualCost',
] as const satisfies readonly (keyof ApiFeatures)[]

/** What a service understands, for those who know. Every change counts at once. */
export function ProviderApiOptionsDrawer({ provider, open, onClose }: ProviderApiOptionsDrawerProps) {
  const { t } = useTranslation()
  const { save } = useSaveProvider(provider.id)
  const { apiFeatures, settings } = provider
  const visibility = getProviderApiOptionsVisibility(provider)
  const store = (changes: UpdateProviderDto) => void save('save provider API options', changes)
  return (
    <ProviderSettingsDrawer open={open} onClose={onClose} title={t('settings.provider.api.options.label')}>
      <div className="flex flex-col gap-6 pr-3">
        {visibility.showApiFeatureSettings && (
          <PageSidePanelSection title={t('settings.provider.api.options.features')}>
            {FEATURES.map((feature) => (
              <SwitchOption
                key={feature}
                label={t(`settings.provider.api.options.${feature}.label`)}
                help={t(`settings.provider.api.options.${feature}.help`)}
                checked={apiFeatures[feature]}
                onChange={(isOn) => store({ apiFeatures: { [feature]: isOn } })}
              />
            ))}
          </PageSidePanelSection>
        )}
        {(visibility.isOpenAIProvider || apiFeatures.serviceTier || apiFeatures.verbosity) && (
          <PageSidePanelSection title="OpenAI">
            {apiFeatures.serviceTier && (
              <ChoiceOption
                name="service_tier"
                value={settings.serviceTier}
                choices={['auto', 'default', 'flex', 'priority']}
                onChange={(serviceTier) => store({ providerSettings: { serviceTier } })}
              />
            )}
            {apiFeatures.verbosity && (
              <ChoiceOption
                name="verbosity"
                value={settings.verbosity ?? 'medium'}
                choices={['low', 'medium', 'high']}
                onChange={(verbosity) => store({ providerSettings: { verbosity } })}
              />
            )}
            {visibility.isOpenAIProvider && (
              <ChoiceOption
                name="summary_text"
                value={settings.summaryText ?? 'detailed'}
                choices={['none', 'auto', 'concise', 'detailed']}
                onChange={(summaryText) => store({ providerSettings: { summaryText } })}
              />
            )}
          </PageSidePanelSection>
        )}
        {visibility.isSupportAnthropicPromptCache && (
          <PromptCacheOptions provider={provider} onChange={store} />
        )}
      </div>
    </ProviderSettingsDrawer>
  )
}

interface SwitchOptionProps {
  label: string
  help: string
  checked: boolean
  onChange: (isOn: boolean) => void
}

function SwitchOption({ label, help, checked, onChange }: SwitchOptionProps) {
  const id = useId()
  return (
    <div className="flex min-h-7 items-center justify-between gap-4">
      <OptionTitle id={id} label={label} help={help} />
      <Switch id={id} size="sm" checked={checked} onCheckedChange={onChange} />
    </div>
  )
}

interface ChoiceOptionProps {
  name: 'service_tier' | 'verbosity' | 'summary_text'
  value: string | undefined
  choices: readonly string[]
  onChange: (value: string) => void
}

function ChoiceOption({ name, value, choices, onChange }: ChoiceOptionProps) {
  const { t } = useTranslation()
  const id = useId()
  return (
    <div className="flex min-h-8 items-center justify-between gap-4">
      <OptionTitle
        id={id}
        label={t(`settings.provider.api.options.${name}.label`)}
        help={t(`settings.provider.api.options.${name}.help`)}
      />
      <OptionSelect
        id={id}
        size="sm"
        className="w-32"
        align="end"
        value={value ?? choices[0]}
        options={choices.map((choice) => ({ value: choice, label: choice }))}
        onValueChange={onChange}
      />
    </div>
  )
}

interface PromptCacheOptionsProps {
  provider: Provider
  onChange: (changes: UpdateProviderDto) => void
}

/** These stand for what holds while nothing is set. */
const CACHE_DEFAULTS = {
  enabled: true,
  tokenThreshold: 1024,
  cacheSystemMessage: true,
  cacheLastNMessages: 2,
}

function PromptCacheOptions({ provider, onChange }: PromptCacheOptionsProps) {
  const { t } = useTranslation()
  const cache = { ...CACHE_DEFAULTS, ...provider.settings.cacheControl }
  const change = (part: Partial<typeof CACHE_DEFAULTS>) =>
    onChange({ providerSettings: { cacheControl: { ...cache, ...part } } })
  return (
    <PageSidePanelSection title={t('settings.provider.api.options.cache.title')}>
      <SwitchOption
        label={t('settings.provider.api.options.cache.enabled.label')}
        help={t('settings.provider.api.options.cache.enabled.help')}
        checked={cache.enabled}
        onChange={(enabled) => change({ enabled })}
      />
      {cache.enabled && (
        <>
          <NumberOption
            name="threshold"
            value={cache.tokenThreshold}
            onChange={(tokenThreshold) => change({ tokenThreshold })}
          />
          <SwitchOption
            label={t('settings.provider.api.options.cache.system.label')}
            help={t('settings.provider.api.options.cache.system.help')}
            checked={cache.cacheSystemMessage}
            onChange={(cacheSystemMessage) => change({ cacheSystemMessage })}
          />
          <NumberOption
            name="last_messages"
            value={cache.cacheLastNMessages}
            onChange={(cacheLastNMessages) => change({ cacheLastNMessages })}
          />
        </>
      )}
    </PageSidePanelSection>
  )
}

interface NumberOptionProps {
  name: 'threshold' | 'last_messages'
  value: number
  onChange: (value: number) => void
}

function NumberOption({ name, value, onChange }: NumberOptionProps) {
  const { t } = useTranslation()
  const id = useId()
  const [draft, setDraft] = useState<number>()
  return (
    <div className="flex min-h-8 items-center justify-between gap-4">
      <OptionTitle
        id={id}
        label={t(`settings.provider.api.options.cache.${name}.label`)}
        help={t(`settings.provider.api.options.cache.${name}.help`)}
      />
      <EditableNumber
        id={id}
        size="small"
        min={0}
        precision={0}
        changeOnBlur
        align="end"
        className="w-24"
        value={draft ?? value}
        onChange={(next) => {
          setDraft(undefined)
          if (next !== null && next !== value) onChange(next)
        }}
      />
    </div>
  )
}
