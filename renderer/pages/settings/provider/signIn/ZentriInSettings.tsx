import type { EndpointConfigs, Provider } from '@shared/data/provider'
import type { ServiceHost } from '@shared/ipc/oauth'
import { ChevronDownIcon } from 'lucide-react'
import { useRef } from 'react'
import { useTranslation } from 'react-i18next'

import {
  Button,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
  toast,
} from '@renderer/components/kit'
import { SettingGroup, SettingRow } from '@renderer/components/settings'
import { getProviderDisplayName } from '@renderer/hooks/providers'
import { useIpcOn } from '@renderer/hooks/useIpcOn'
import { useIpcQuery } from '@renderer/hooks/useIpcQuery'
import { ipcApi } from '@renderer/services/ipcApi'
import { tellFailure } from '@renderer/services/tellFailure'

import { replaceEndpointConfigDomain } from '../connection/endpoints'
import { useSaveProvider } from '../panels/useSaveProvider'

interface ZentriInSettingsProps {
  provider: Provider
  onKeyAdded: () => void
}

/** The gateway has several hosts, and gives people their keys when they sign in. */
export function ZentriInSettings({ provider, onKeyAdded }: ZentriInSettingsProps) {
  const { t } = useTranslation()
  const providerId = provider.id
  const { save } = useSaveProvider(providerId)
  const { data: registration } = useIpcQuery('oauth.get_registration', { providerId }, { freshFor: Infinity })
  const pendingState = useRef<string>(undefined)

  const tell = (error: unknown) => tellFailure(error, 'settings.provider.oauth.error')
  useIpcOn('oauth.deep_link_result', (result) => {
    if (result.state !== pendingState.current) return
    pendingState.current = undefined
    if ('error' in result) return tell(new Error(result.error))
    toast.success(t('auth.get_key_success'))
    onKeyAdded()
  })
  if (!registration) return null

  const { hosts } = registration
  const current = findHost(hosts, provider.endpointConfigs)
  const signIn = async () => {
    try {
      const { authUrl, state } = await ipcApi.request('oauth.start_deep_link_flow', { providerId })
      pendingState.current = state
      await window.api.openExternal(authUrl)
    } catch (error) {
      tell(error)
    }
  }
  return (
    <SettingGroup>
      <SettingRow label={t('settings.provider.oauth.host')}>
        <DropdownMenu>
          <DropdownMenuTrigger asChild>
            <Button variant="outline" size="sm" className="font-mono">
              {current?.value}
              <ChevronDownIcon size={14} aria-hidden />
            </Button>
          </DropdownMenuTrigger>
          <DropdownMenuContent align="end">
            <DropdownMenuRadioGroup
              value={current?.value}
              onValueChange={(host) =>
                void save('change the ZentriIN host', {
                  endpointConfigs: moveTo(host, provider.endpointConfigs),
                })
              }
            >
              {hosts.map(({ value, label, description }) => (
                <DropdownMenuRadioItem key={value} value={value}>
                  <span className="flex flex-col">
                    {label}
                    <span className="font-mono text-xs text-muted-foreground">{description}</span>
                  </span>
                </DropdownMenuRadioItem>
              ))}
            </DropdownMenuRadioGroup>
          </DropdownMenuContent>
        </DropdownMenu>
      </SettingRow>
      <SettingRow label={t('settings.provider.oauth.account')}>
        <Button size="sm" className="rounded-full" onClick={() => void signIn()}>
          {t('settings.provider.oauth.button', { provider: getProviderDisplayName(provider) })}
        </Button>
      </SettingRow>
    </SettingGroup>
  )
}

function findHost(
  hosts: readonly ServiceHost[],
  endpointConfigs: EndpointConfigs = {},
): ServiceHost | undefined {
  const [first] = Object.values(endpointConfigs)
  const hostname = URL.parse(first?.baseUrl ?? '')?.hostname
  return hosts.find(({ value }) => hostname?.includes(value)) ?? hosts[0]
}

/** Its endpoints come without an address. */
function moveTo(host: string, endpointConfigs: EndpointConfigs = {}): EndpointConfigs {
  const withAddress = Object.entries(endpointConfigs).map(([type, config]) => [
    type,
    { baseUrl: `https://${host}`, ...config },
  ])
  return replaceEndpointConfigDomain(Object.fromEntries(withAddress) as EndpointConfigs, host)
}
