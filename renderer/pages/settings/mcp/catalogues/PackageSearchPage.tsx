import type { CreateMcpServer } from '@shared/data/mcp'
import type { McpPackage } from '@shared/ipc/mcp'
import { SearchIcon } from 'lucide-react'
import { useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, Input, toast } from '@renderer/components/kit'
import { SettingGroup, SettingsContentColumn } from '@renderer/components/settings'
import { ipcApi } from '@renderer/services/ipcApi'
import { tellFailure } from '@renderer/services/tellFailure'

import { CatalogueRow } from './CatalogueRow'
import { useAddServer } from './useAddServer'

const npmScopes = ['@modelcontextprotocol', '@mcpmarket']

/** What was found last, for whoever comes back. */
let lastFound: readonly McpPackage[] = []

/** Servers that `npx` can run, by the scope of their packages. */
export function PackageSearchPage() {
  const { t } = useTranslation()
  const catalogue = useAddServer()
  const [scope, setScope] = useState(npmScopes[0]!)
  const [found, setFound] = useState(lastFound)
  const [isSearching, setIsSearching] = useState(false)
  const servers = useMemo(() => found.map(toServer), [found])

  const show = (packages: readonly McpPackage[]) => {
    lastFound = packages
    setFound(packages)
  }
  const handleNpmSearch = async (wanted = scope) => {
    if (!wanted.trim()) return void toast.warning(t('settings.mcp.npx_list.scope_required'))
    if (isSearching) return undefined
    setScope(wanted)
    setIsSearching(true)
    try {
      const packages = await ipcApi.request('mcp.package.search', { scope: wanted.trim() })
      show(packages)
      if (packages.length === 0) void toast.info(t('settings.mcp.npx_list.no_packages'))
    } catch (error) {
      show([])
      tellFailure(error, 'settings.mcp.npx_list.search_error')
    } finally {
      setIsSearching(false)
    }
    return undefined
  }
  return (
    <SettingsContentColumn title={t('settings.mcp.menu.npx_search')}>
      <form
        className="flex flex-col gap-2.5"
        onSubmit={(event) => {
          event.preventDefault()
          void handleNpmSearch()
        }}
      >
        <div className="flex gap-2">
          <Input
            value={scope}
            spellCheck={false}
            placeholder={npmScopes[0]}
            aria-label={t('settings.mcp.npx_list.scope')}
            onChange={(event) => setScope(event.target.value)}
          />
          <Button type="submit" variant="outline" loading={isSearching}>
            {!isSearching && <SearchIcon aria-hidden />}
            {t('common.search')}
          </Button>
        </div>
        <div className="flex flex-wrap gap-1.5">
          {npmScopes.map((preset) => (
            <Button
              key={preset}
              type="button"
              size="sm"
              variant="secondary"
              onClick={() => void handleNpmSearch(preset)}
            >
              {preset}
            </Button>
          ))}
        </div>
      </form>
      {found.length > 0 && (
        <SettingGroup>
          {found.map(({ name, description, version }, index) => (
            <CatalogueRow
              key={name}
              server={servers[index]!}
              title={name}
              description={
                <>
                  {version} · {description || t('settings.mcp.noDescriptionAvailable')}
                </>
              }
              link={`https://www.npmjs.com/package/${name}`}
              catalogue={catalogue}
            />
          ))}
        </SettingGroup>
      )}
    </SettingsContentColumn>
  )
}

/** As its documentation proposes, or just the package. It is looked at before it runs. */
function toServer({ name, description, configSample }: McpPackage): CreateMcpServer {
  const { command = 'npx', args = ['-y', name], env } = configSample ?? {}
  return {
    name: name.slice(name.indexOf('/') + 1),
    type: 'stdio',
    description,
    command,
    args,
    env,
    configSample,
    searchKey: name,
    provider: 'npm',
    providerUrl: `https://www.npmjs.com/package/${name}`,
    installSource: 'manual',
    shouldConfig: true,
    isActive: false,
  }
}
