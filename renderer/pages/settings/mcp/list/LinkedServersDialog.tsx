import type { McpInstallRequest } from '@shared/ipc/mcp'
import { type ReactNode, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Badge, FormDialog, useIsWindowAsking } from '@renderer/components/kit'
import { useIpcQuery } from '@renderer/hooks/useIpcQuery'
import { ipcApi } from '@renderer/services/ipcApi'
import { tellFailure } from '@renderer/services/tellFailure'
import type { RouteSearch } from '@renderer/shell/tabs/routes'
import { useRouteSearch, useTabNavigate } from '@renderer/shell/tabs/useRoute'

import { McpServerConfigPreview } from '../ConfigPreview'
import { typeOf } from '../servers'
import { typeLabelKeys } from '../typeLabels'

const readRequestId = ({ protocolInstallRequestId }: RouteSearch) =>
  protocolInstallRequestId as string | undefined

/** The question about servers that a link wants to add, while the address names one. */
export function useLinkedServers(): ReactNode {
  const requestId = useRouteSearch(readRequestId)
  const isWindowAsking = useIsWindowAsking()
  const navigate = useTabNavigate()
  const { data: pending, refetch } = useIpcQuery('mcp.protocol_install.list_pending', undefined, {
    enabled: requestId !== undefined,
  })
  // Another link may come while the question about the last one is open.
  useEffect(() => void refetch(), [refetch, requestId])
  const request = pending?.find((each) => each.requestId === requestId)
  if (!requestId || !request || isWindowAsking) return null
  const leave = () => navigate('/settings/mcp/servers', { replace: true })
  return (
    <McpProtocolInstallDialog
      servers={request.servers}
      onInstall={async () => {
        await ipcApi.request('mcp.protocol_install.install', { requestId })
        leave()
      }}
      onClose={() => {
        void ipcApi.request('mcp.protocol_install.cancel', { requestId })
        leave()
      }}
    />
  )
}

interface McpProtocolInstallDialogProps {
  servers: McpInstallRequest['servers']
  onInstall: () => Promise<void>
  onClose: () => void
}

function McpProtocolInstallDialog({ servers, onInstall, onClose }: McpProtocolInstallDialogProps) {
  const { t } = useTranslation()
  const [isInstalling, setIsInstalling] = useState(false)
  const install = async () => {
    setIsInstalling(true)
    try {
      await onInstall()
    } catch (error) {
      tellFailure(error)
    } finally {
      setIsInstalling(false)
    }
  }
  return (
    <FormDialog
      size="lg"
      className="max-h-[70vh]"
      title={t('settings.mcp.protocolInstall.title')}
      submitLabel={t('settings.mcp.install')}
      isBusy={isInstalling}
      onSubmit={install}
      onClose={onClose}
    >
      <ul className="flex min-h-0 flex-col gap-3 overflow-y-auto">
        {servers.map((server, index) => (
          <li key={index} className="flex flex-col gap-3 rounded-xl border p-4">
            <span className="flex items-center justify-between gap-3">
              <span className="truncate font-medium" title={server.name}>
                {server.name}
              </span>
              <Badge variant="outline">{t(typeLabelKeys[typeOf(server)])}</Badge>
            </span>
            <McpServerConfigPreview server={server} />
          </li>
        ))}
      </ul>
    </FormDialog>
  )
}
