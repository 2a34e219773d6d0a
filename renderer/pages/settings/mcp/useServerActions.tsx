import type { McpServerRecord, UpdateMcpServer } from '@shared/data/mcp'
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'

import { popup } from '@renderer/components/kit'
import { useMcpServerMutations } from '@renderer/hooks/mcpServers'
import { dataApiService } from '@renderer/services/dataApi/DataApiService'
import { formatErrorMessage } from '@renderer/services/errors'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'
import { preferenceService } from '@renderer/services/PreferenceService'

import { McpServerConfigPreview } from './ConfigPreview'
import { isServerInWhitelist, needsTrust } from './servers'

const logger = loggerService.withContext('McpSettings')

/** A server may take minutes to start. Its status says how it goes, and what is wrong. */
function connectServer(serverId: string): void {
  ipcApi
    .request('mcp.server.refresh_tools', { serverId })
    .catch((error: unknown) => logger.warn('A server could not be started', error))
}

/** What the person does with a server. Failures are told here, and answered with false. */
export function useServerActions() {
  const { t } = useTranslation()
  const { updateMcpServer, deleteMcpServer } = useMcpServerMutations()
  return useMemo(() => {
    const tell = (title: string, error: unknown) => {
      void popup.error({ title, content: formatErrorMessage(error), centered: true })
      return false
    }
    const ensureServerTrusted = async (server: McpServerRecord): Promise<UpdateMcpServer | undefined> => {
      if (!needsTrust(server)) return {}
      // Lists have its secrets masked, and those are part of what it runs.
      const whole = await dataApiService.get('/mcp-servers/:id', { params: { id: server.id } })
      const isSure =
        isServerInWhitelist(whole) ||
        (await popup.confirm({
          title: t('settings.mcp.protocolInstallWarning.title'),
          content: (
            <div data-ui="settings.protocol-install-warning-content" className="flex flex-col gap-3">
              <p>{t('settings.mcp.protocolInstallWarning.message')}</p>
              <McpServerConfigPreview server={whole} />
            </div>
          ),
          okText: t('settings.mcp.protocolInstallWarning.run'),
          okButtonProps: { danger: true },
          centered: true,
        }))
      return isSure ? { installSource: 'protocol', isTrusted: true, trustedAt: Date.now() } : undefined
    }
    return {
      /** Resolves when that is stored and the server has ended, or has begun to start. */
      async switchServer(server: McpServerRecord, isActive: boolean): Promise<boolean> {
        const serverId = server.id
        try {
          const trust = isActive ? await ensureServerTrusted(server) : {}
          if (!trust) return false
          await updateMcpServer(serverId, { ...trust, isActive })
          if (isActive) connectServer(serverId)
          else await ipcApi.request('mcp.server.stop', { serverId })
          return true
        } catch (error) {
          return tell(t(isActive ? 'settings.mcp.startError' : 'settings.mcp.updateError'), error)
        }
      },
      connectServer,
      async removeServer({ id, name }: McpServerRecord): Promise<boolean> {
        const isSure = await popup.confirmDeletion({
          title: t('common.delete_question', { name }),
          content: t('settings.mcp.delete_confirm'),
          centered: true,
        })
        if (!isSure) return false
        try {
          const { [id]: _, ...edits } = await preferenceService.get('feature.mcp.unsaved_edits')
          await preferenceService.set('feature.mcp.unsaved_edits', edits)
          await ipcApi.request('mcp.server.remove', { serverId: id })
          await deleteMcpServer(id)
          return true
        } catch (error) {
          return tell(t('common.delete_failed'), error)
        }
      },
    }
  }, [t, updateMcpServer, deleteMcpServer])
}
