import type { McpInstallRequest } from '@shared/ipc/mcp'
import { useTranslation } from 'react-i18next'

import { Badge, popup } from '@renderer/components/kit'
import { ipcApi } from '@renderer/services/ipcApi'
import { openRoute } from '@renderer/services/openRoute'
import { tellFailure } from '@renderer/services/tellFailure'
import type { RouteSearch } from '@renderer/shell/tabs/routes'
import { useRouteSearch, useTabNavigate } from '@renderer/shell/tabs/useRoute'

import { useLinkQuestion } from '../../useLinkQuestion'
import { McpServerConfigPreview } from '../ConfigPreview'
import { typeOf } from '../servers'
import { typeLabelKeys } from '../typeLabels'

const readRequestId = ({ protocolInstallRequestId }: RouteSearch) =>
  protocolInstallRequestId as string | undefined

/** Asks about servers that a link wants to add, when the address names them. */
export function useLinkedServers(): void {
  const { t } = useTranslation()
  const navigate = useTabNavigate()
  const ask = async (requestId: string) => {
    const pending = await ipcApi.request('mcp.protocol_install.list_pending')
    const request = pending.find((each) => each.requestId === requestId)
    if (!request) return
    const isSure = await popup.confirm({
      title: t('settings.mcp.protocolInstall.title'),
      content: <LinkedServers {...request} />,
      icon: null,
      okText: t('settings.mcp.install'),
      width: 640,
      isUnasked: true,
    })
    await ipcApi.request(`mcp.protocol_install.${isSure ? 'install' : 'cancel'}`, { requestId })
    // Another link may have led elsewhere, and the servers arrive switched off.
    if (isSure) openRoute('/settings/mcp/servers')
  }
  useLinkQuestion(
    useRouteSearch(readRequestId),
    (requestId) => ask(requestId).catch((error: unknown) => tellFailure(error)),
    () => navigate('/settings/mcp/servers', { replace: true }),
  )
}

function LinkedServers({ servers }: McpInstallRequest) {
  const { t } = useTranslation()
  return (
    <ul className="flex flex-col gap-3">
      {servers.map((server, index) => (
        <li key={index} className="flex flex-col gap-3 rounded-xl border p-4 text-foreground">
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
  )
}
