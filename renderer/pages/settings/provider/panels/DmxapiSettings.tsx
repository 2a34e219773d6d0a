import type { Provider } from '@shared/data/provider'
import { useTranslation } from 'react-i18next'

import { SegmentedControl } from '@renderer/components/kit'
import { SettingGroup, SettingRow } from '@renderer/components/settings'

import { replaceEndpointConfigDomain } from '../connection/endpoints'
import { useSaveProvider } from './useSaveProvider'

const PlatformDomain = {
  OFFICIAL: 'www.dmxapi.cn',
  INTERNATIONAL: 'www.dmxapi.com',
  OVERSEA: 'ssvip.dmxapi.com',
} as const
type PlatformDomain = (typeof PlatformDomain)[keyof typeof PlatformDomain]

function resolveDmxPlatformFromProvider({ endpointConfigs }: Provider): PlatformDomain {
  const [first] = Object.values(endpointConfigs ?? {})
  const baseUrl = first?.baseUrl ?? ''
  if (!/(?:DMXAPI|dmxapi)\.com/.test(baseUrl)) return PlatformDomain.OFFICIAL
  return baseUrl.includes('ssvip') ? PlatformDomain.OVERSEA : PlatformDomain.INTERNATIONAL
}

/** The service runs three sites with accounts of their own. */
export function DmxapiSettings({ providerId }: { providerId: string }) {
  const { t } = useTranslation()
  const { provider, save } = useSaveProvider(providerId)
  if (!provider) return null
  const platforms = [
    ['official', PlatformDomain.OFFICIAL],
    ['international', PlatformDomain.INTERNATIONAL],
    ['oversea', PlatformDomain.OVERSEA],
  ] as const
  return (
    <SettingGroup>
      <SettingRow label={t('settings.provider.dmxapi.platform')}>
        <SegmentedControl
          size="sm"
          value={resolveDmxPlatformFromProvider(provider)}
          options={platforms.map(([name, value]) => ({
            value,
            label: t(`settings.provider.dmxapi.${name}`),
          }))}
          onValueChange={(domain) =>
            void save('change the DMXAPI platform', {
              endpointConfigs: replaceEndpointConfigDomain(provider.endpointConfigs, domain),
            })
          }
        />
      </SettingRow>
    </SettingGroup>
  )
}
