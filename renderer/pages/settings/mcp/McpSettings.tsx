import { BlocksIcon, PackageIcon, PackageSearchIcon, ServerIcon, StoreIcon } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'

import { SettingsMenu } from '@renderer/components/settings'
import { useAskingNavigate, useRoutePath } from '@renderer/shell/tabs/useRoute'

import { EnvironmentDependencies } from '../dependencies/EnvironmentDependencies'
import { BuiltinServersPage } from './catalogues/BuiltinServersPage'
import { HostedServersPage } from './catalogues/HostedServersPage'
import { getProviderDisplayName, McpProviderLogo, providers } from './catalogues/hostedProviders'
import { McpMarketList } from './catalogues/McpMarketList'
import { PackageSearchPage } from './catalogues/PackageSearchPage'
import { ServersPage } from './list/ServersPage'
import { ServerPage } from './server/ServerPage'

const ROOT = '/settings/mcp'

const parts = [
  { segment: 'servers', labelKey: 'settings.mcp.menu.servers', icon: ServerIcon, page: ServersPage },
  { segment: 'builtin', labelKey: 'settings.mcp.menu.builtin', icon: BlocksIcon, page: BuiltinServersPage },
  {
    segment: 'marketplaces',
    labelKey: 'settings.mcp.menu.marketplaces',
    icon: StoreIcon,
    page: McpMarketList,
  },
  {
    segment: 'npx-search',
    labelKey: 'settings.mcp.menu.npx_search',
    icon: PackageSearchIcon,
    page: PackageSearchPage,
  },
  {
    // What servers that are started by a command need.
    segment: 'mcp-install',
    labelKey: 'settings.mcp.menu.install',
    icon: PackageIcon,
    page: EnvironmentDependencies,
  },
]

/** The user's MCP servers, and the places from which new ones come. */
export function McpSettings() {
  const { t } = useTranslation()
  const path = useRoutePath()
  const navigate = useAskingNavigate()
  const rest = path.slice(ROOT.length + 1) || 'servers'
  const [segment, serverId = ''] = rest.split('/')
  // The page of one server is part of the list.
  const isServer = segment === 'settings'

  const groups = [
    {
      items: parts.map(({ segment: part, labelKey, icon: Icon }) => ({
        path: `${ROOT}/${part}`,
        label: t(labelKey),
        icon: <Icon aria-hidden />,
      })),
    },
    {
      title: t('settings.mcp.menu.hosted'),
      items: providers.map((provider) => ({
        path: `${ROOT}/${provider.key}`,
        label: getProviderDisplayName(provider, t),
        icon: <McpProviderLogo provider={provider} />,
      })),
    },
  ]
  const Part = parts.find((part) => part.segment === segment)?.page
  const page: ReactNode = isServer ? (
    <ServerPage key={serverId} serverId={serverId} />
  ) : Part ? (
    <Part />
  ) : (
    <HostedServersPage key={rest} providerKey={rest} />
  )
  return (
    <div className="flex h-full min-w-0">
      <SettingsMenu
        label={t('settings.menu.mcp')}
        groups={groups}
        path={isServer ? `${ROOT}/servers` : `${ROOT}/${rest}`}
        onNavigate={navigate}
        shrinks="early"
        className="w-52 pt-2.5"
      />
      {page}
    </div>
  )
}
