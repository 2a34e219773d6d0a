import { isLoginBasedProvider, LOCAL_EMBEDDING_PROVIDER_ID, type Provider } from '@shared/data/provider'
import { useTranslation } from 'react-i18next'

import { SettingGroup, SettingHelpLink, SettingTitle } from '@renderer/components/settings'

import { ProviderSpecificSettings } from '../panels/ProviderSpecificSettings'
import { useProviderMeta } from '../providerMeta'
import { ApiHost } from './ApiHost'
import { ApiKeys } from './ApiKeys'
import { ConnectionCheck } from './ConnectionCheck'

interface AuthenticationSectionProps {
  provider: Provider
  onOpenModelHealthCheck: () => void
  /** The models should be fetched: a key or another address has come. */
  onRequestModelPullGuide: () => void
}

/** How the application gets in: whatever a provider asks for besides keys, its keys and its address. */
export function AuthenticationSection({
  provider,
  onOpenModelHealthCheck,
  onRequestModelPullGuide,
}: AuthenticationSectionProps) {
  const { t } = useTranslation()
  const { apiKeyWebsite, isApiKeyFieldVisible, isConnectionFieldVisible } = useProviderMeta(provider.id)
  return (
    <div data-ui="settings.auth-connection-slots-layout" className="flex flex-col gap-5">
      <ProviderSpecificSettings
        provider={provider}
        placement="beforeAuth"
        onConnected={onRequestModelPullGuide}
      />
      {!isLoginBasedProvider(provider) && provider.id !== LOCAL_EMBEDDING_PROVIDER_ID && (
        <div className="flex flex-col gap-2.5">
          <div className="flex items-baseline justify-between gap-4 pr-4">
            <SettingTitle>{t('settings.provider.connection')}</SettingTitle>
            {isApiKeyFieldVisible && apiKeyWebsite && (
              <SettingHelpLink href={apiKeyWebsite} className="text-xs">
                {t('settings.provider.api_key.get')}
              </SettingHelpLink>
            )}
          </div>
          <SettingGroup>
            {isApiKeyFieldVisible && <ApiKeys provider={provider} onKeyAdded={onRequestModelPullGuide} />}
            {isConnectionFieldVisible && (
              <ApiHost provider={provider} onHostChanged={onRequestModelPullGuide} />
            )}
            <ProviderSpecificSettings
              provider={provider}
              placement="afterAuth"
              onConnected={onRequestModelPullGuide}
            />
            <ConnectionCheck
              provider={provider}
              onOpenModelHealthCheck={onOpenModelHealthCheck}
              onRequestModelPullGuide={onRequestModelPullGuide}
            />
          </SettingGroup>
        </div>
      )}
    </div>
  )
}
