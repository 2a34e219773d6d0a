import type {
  WebSearchCapability,
  WebSearchProviderId,
  WebSearchProviderOverride,
} from '@shared/data/preference'
import {
  DEFAULT_PROVIDER_KEY_BY_CAPABILITY,
  findWebSearchProvider,
  PRESETS_WEB_SEARCH_PROVIDERS,
  type WebSearchProvider,
} from '@shared/data/webSearch'
import { useTranslation } from 'react-i18next'

import { ProviderAvatarPrimitive } from '@renderer/components/kit'
import { SettingGroup, SettingInput, SettingSelect, useSetting } from '@renderer/components/settings'
import { toWebAddress } from '@renderer/services/webAddress'

import { WebSearchApiKeys } from './WebSearchApiKeys'
import { WebSearchCheck } from './WebSearchCheck'

const TITLES = {
  searchKeywords: 'settings.tool.websearch.capabilities.search_keywords',
  fetchUrls: 'settings.tool.websearch.capabilities.fetch_urls',
} as const

/** The service for one of the two, with what it needs to work. */
export function WebSearchProviderSetting({ capability }: { capability: WebSearchCapability }) {
  const { t } = useTranslation()
  const preference = DEFAULT_PROVIDER_KEY_BY_CAPABILITY[capability]
  const [chosenId] = useSetting(preference)
  const [overrides, store] = useSetting('chat.web_search.provider_overrides')
  const presets = PRESETS_WEB_SEARCH_PROVIDERS.filter(({ capabilities }) =>
    capabilities.some(({ feature }) => feature === capability),
  )
  const chosen = presets.find(({ id }) => id === chosenId)
  const provider = chosen && findWebSearchProvider(chosen.id, overrides)
  const update = (id: WebSearchProviderId, patch: WebSearchProviderOverride) =>
    store({ ...overrides, [id]: { ...overrides[id], ...patch } })
  const options = presets.map(({ id, name }) => ({
    value: id,
    label: (
      <span className="flex items-center gap-2">
        <span aria-hidden className="flex">
          <ProviderAvatarPrimitive providerId={id} providerName={name} size={16} />
        </span>
        {name}
      </span>
    ),
  }))
  return (
    <SettingGroup title={t(TITLES[capability])}>
      <SettingSelect
        preference={preference}
        label={t('settings.tool.websearch.provider')}
        help={!chosen && t('settings.tool.websearch.none_chosen')}
        placeholder={t('settings.tool.websearch.choose')}
        options={options}
      />
      {provider && (
        <ProviderFields
          key={provider.id}
          provider={provider}
          capability={capability}
          override={overrides[provider.id] ?? {}}
          onUpdate={(patch) => update(provider.id, patch)}
        />
      )}
    </SettingGroup>
  )
}

interface ProviderFieldsProps {
  provider: WebSearchProvider
  capability: WebSearchCapability
  override: WebSearchProviderOverride
  onUpdate: (patch: WebSearchProviderOverride) => Promise<boolean>
}

function ProviderFields({ provider, capability, override, onUpdate }: ProviderFieldsProps) {
  const { t } = useTranslation()
  const { apiHost } = provider.capabilities.find(({ feature }) => feature === capability)!
  const isSearxng = provider.id === 'searxng'
  if (provider.id === 'fetch') return null
  // Without one of the person's own it is the usual one again.
  const checkHost = (text: string) =>
    !text || toWebAddress(text) ? undefined : t('settings.tool.websearch.host_invalid')
  return (
    <>
      {!isSearxng && (
        <WebSearchApiKeys
          keys={override.apiKeys ?? []}
          isRequired={provider.capabilities.some(
            ({ feature, requiresApiKey }) => feature === capability && requiresApiKey,
          )}
          onStore={(apiKeys) => onUpdate({ apiKeys })}
        />
      )}
      {apiHost !== undefined && (
        <SettingInput
          label={t('settings.tool.websearch.api_host')}
          value={apiHost}
          check={checkHost}
          input={{ spellCheck: false, placeholder: 'https://' }}
          onStore={(host) =>
            onUpdate({
              capabilities: {
                ...override.capabilities,
                [capability]: { apiHost: toWebAddress(host) || undefined },
              },
            })
          }
        />
      )}
      {isSearxng && (
        <>
          <SettingInput
            label={t('settings.tool.websearch.basic_auth_username')}
            value={provider.basicAuthUsername}
            input={{ spellCheck: false, autoComplete: 'off' }}
            onStore={(basicAuthUsername) => onUpdate({ basicAuthUsername })}
          />
          <SettingInput
            label={t('settings.tool.websearch.basic_auth_password')}
            value={provider.basicAuthPassword}
            input={{ type: 'password', autoComplete: 'off' }}
            onStore={(basicAuthPassword) => onUpdate({ basicAuthPassword })}
          />
        </>
      )}
      <WebSearchCheck providerId={provider.id} capability={capability} />
    </>
  )
}
