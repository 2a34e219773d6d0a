import { isAwsBedrockProvider, isLoginBasedProvider, type Provider } from '@shared/data/provider'
import type { ReactNode } from 'react'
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
export function AuthenticationSection(props: AuthenticationSectionProps) {
  const { provider } = props
  return (
    <AuthConnectionSlotsLayout provider={provider}>
      <AuthenticationSectionContent {...props} />
    </AuthConnectionSlotsLayout>
  )
}

function AuthConnectionSlotsLayout({ provider, children }: { provider: Provider; children: ReactNode }) {
  const { t } = useTranslation()
  const { apiKeyWebsite, isApiKeyFieldVisible } = useProviderMeta(provider.id)
  return (
    <div data-ui="settings.auth-connection-slots-layout" className="flex flex-col gap-5">
      <ProviderSpecificSettings provider={provider} placement="beforeAuth" />
      {!isLoginBasedProvider(provider) && (
        <div className="flex flex-col gap-2.5">
          <div className="flex items-baseline justify-between gap-4 pr-4">
            <SettingTitle>{t('settings.provider.connection')}</SettingTitle>
            {isApiKeyFieldVisible && apiKeyWebsite && (
              <SettingHelpLink href={apiKeyWebsite} className="text-xs">
                {t('settings.provider.api_key.get')}
              </SettingHelpLink>
            )}
          </div>
          <SettingGroup className={isAwsBedrockProvider(provider) ? '[&>*]:min-h-10' : undefined}>
            {children}
            <ProviderSpecificSettings provider={provider} placement="afterAuth" />
          </SettingGroup>
        </div>
      )}
    </div>
  )
}

function AuthenticationSectionContent({
  provider,
  onOpenModelHealthCheck,
  onRequestModelPullGuide,
}: AuthenticationSectionProps) {
  const { isApiKeyFieldVisible, isConnectionFieldVisible } = useProviderMeta(provider.id)
  return (
    <>
      {isApiKeyFieldVisible && <ApiKeys providerId={provider.id} onKeyAdded={onRequestModelPullGuide} />}
      {isConnectionFieldVisible && <ApiHost provider={provider} onHostChanged={onRequestModelPullGuide} />}
      <ConnectionCheck
        provider={provider}
        onOpenModelHealthCheck={onOpenModelHealthCheck}
        onRequestModelPullGuide={onRequestModelPullGuide}
      />
    </>
  )
}
