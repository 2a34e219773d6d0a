import { getBuiltInMcpServerDescriptionLabelKey } from '@shared/data/mcp/builtinServers'
import { useTranslation } from 'react-i18next'

import { SettingGroup, SettingsContentColumn } from '@renderer/components/settings'

import { useMcpServerTitle } from '@renderer/hooks/mcpServers'

import { builtinMcpServers } from './builtinServers'
import { CatalogueRow } from './CatalogueRow'
import { useAddServer } from './useAddServer'

/** The servers that come with the application. */
export function BuiltinServersPage() {
  const { t } = useTranslation()
  const getTitle = useMcpServerTitle()
  const catalogue = useAddServer()
  return (
    <SettingsContentColumn title={t('settings.mcp.menu.builtin')}>
      <SettingGroup>
        {builtinMcpServers.map((server) => (
          <CatalogueRow
            key={server.name}
            server={server}
            title={getTitle(server.name)}
            description={t(getBuiltInMcpServerDescriptionLabelKey(server.name))}
            link={server.reference}
            catalogue={catalogue}
          />
        ))}
      </SettingGroup>
    </SettingsContentColumn>
  )
}
