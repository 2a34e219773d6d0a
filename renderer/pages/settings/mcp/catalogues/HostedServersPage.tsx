import type { CreateMcpServer } from '@shared/data/mcp'
import type { HostedServers } from '@shared/ipc/mcp'
import type { TFunction } from 'i18next'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Button, Center, Input, toast } from '@renderer/components/kit'
import {
  SettingGroup,
  SettingHelpLink,
  SettingRow,
  SettingsContentColumn,
} from '@renderer/components/settings'
import { formatErrorMessage, formatErrorMessageWithPrefix } from '@renderer/services/errors'
import { ipcApi } from '@renderer/services/ipcApi'

import { CatalogueRow } from './CatalogueRow'
import { getProviderDisplayName, type McpHostedProvider, providers } from './hostedProviders'
import { useAddServer } from './useAddServer'

export function HostedServersPage({ providerKey }: { providerKey: string }) {
  const { t } = useTranslation()
  const provider = providers.find(({ key }) => key === providerKey)
  if (provider) return <HostedServers provider={provider} />
  return (
    <Center data-ui="ui.provider-page" className="flex-1 text-sm text-muted-foreground">
      {t('settings.mcp.providerNotFound')}
    </Center>
  )
}

/** The servers that the person runs at the service. */
function HostedServers({ provider }: { provider: McpHostedProvider }) {
  const { t } = useTranslation()
  const catalogue = useAddServer()
  const host = provider.key
  const [token, setToken] = useState('')
  const [servers, setServers] = useState<readonly CreateMcpServer[]>([])
  const [fault, setFault] = useState<string>()
  const [isLoading, setIsLoading] = useState(false)

  useEffect(() => {
    let isCurrent = true
    ipcApi
      .request('mcp.hosted.get_token', { host })
      .then((stored) => isCurrent && setToken((typed) => typed || stored))
      .catch((error: unknown) => isCurrent && setFault(formatErrorMessage(error)))
    return () => void (isCurrent = false)
  }, [host])

  const sync = async () => {
    setIsLoading(true)
    setFault(undefined)
    try {
      await ipcApi.request('mcp.hosted.save_token', { host, token })
      const result = await ipcApi.request('mcp.hosted.sync', { host })
      setServers(result.state === 'ok' ? result.servers : [])
      if (result.state === 'ok') void toast.success(describe(result, t))
      else setFault(describe(result, t))
      if (result.state === 'unauthorized') setToken('')
    } catch (error) {
      setFault(formatErrorMessage(error))
    } finally {
      setIsLoading(false)
    }
  }
  return (
    <SettingsContentColumn title={getProviderDisplayName(provider, t)}>
      <SettingGroup>
        <SettingRow
          label={t('settings.mcp.hosted.token')}
          help={
            <SettingHelpLink href={provider.apiKeyUrl}>{t('settings.mcp.hosted.getToken')}</SettingHelpLink>
          }
          error={fault}
        >
          {(field) => (
            <form
              className="flex max-w-full gap-2"
              onSubmit={(event) => {
                event.preventDefault()
                void sync()
              }}
            >
              <Input
                {...field}
                type="password"
                autoComplete="off"
                value={token}
                className="h-8 w-64 min-w-0 text-sm"
                onChange={(event) => setToken(event.target.value)}
              />
              <Button type="submit" size="sm" disabled={!token.trim()} loading={isLoading}>
                {t('settings.mcp.hosted.load')}
              </Button>
            </form>
          )}
        </SettingRow>
        <SettingRow label={t('settings.mcp.hosted.discover')}>
          <Button variant="outline" size="sm" asChild>
            <a href={provider.discoverUrl} target="_blank" rel="noreferrer">
              {t('settings.mcp.findMore')}
            </a>
          </Button>
        </SettingRow>
      </SettingGroup>
      {servers.length > 0 && (
        <SettingGroup>
          {servers.map((server) => (
            <CatalogueRow
              key={server.baseUrl}
              server={server}
              title={server.name}
              description={server.description}
              link={server.providerUrl}
              catalogue={catalogue}
            />
          ))}
        </SettingGroup>
      )}
    </SettingsContentColumn>
  )
}

function describe(result: HostedServers, t: TFunction): string {
  if (result.state === 'unauthorized') return t('settings.mcp.sync.unauthorized')
  if (result.state === 'error')
    return formatErrorMessageWithPrefix({ message: result.details }, t('settings.mcp.sync.error'))
  const count = result.servers.length
  return count > 0 ? t('settings.mcp.sync.success', { count }) : t('settings.mcp.sync.noServersAvailable')
}
