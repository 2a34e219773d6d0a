import { randomUUID } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'

import type { CreateMcpServer, McpServerRecord } from '@shared/data/mcp'
import { readLinkedServers } from '@shared/data/mcp/config'
import type { McpInstallRequest } from '@shared/ipc/mcp'
import { parseJSON } from '@shared/utils/parseJson'

import { application } from '../core/application'
import { loggerService } from '../core/logger'
import { mcpServerService } from '../data/mcp/McpServerService'
import { openSettingsInMainWindow } from '../services/windows/mainWindowRequests'
import { WindowType } from '../services/windows/windowTypes'

const logger = loggerService.withContext('ProtocolService')

/** What links have brought, until the person has decided. */
const pendingMcpInstallRequests = new Map<string, CreateMcpServer[]>()

/** "zentristudio://mcp/install?servers=…" asks whether these servers may be added. They arrive switched off. */
export function installLinkedServers(link: URL): void {
  const servers = link.pathname === '/install' ? readServers(link) : []
  if (link.pathname !== '/install') logger.error(`Unknown MCP protocol URL: ${link.pathname}`)
  if (servers.length === 0) return application.get('MainWindowService').showMainWindow()
  // Whoever clicks twice is asked once.
  const earlier = [...pendingMcpInstallRequests].find(([, each]) => isDeepStrictEqual(each, servers))
  const requestId = earlier?.[0] ?? randomUUID()
  pendingMcpInstallRequests.set(requestId, servers)
  logger.debug('Prepared MCP protocol install preview', { count: servers.length })
  openSettingsInMainWindow(`/settings/mcp/servers?protocolInstallRequestId=${requestId}`)
}

function readServers({ searchParams }: URL): CreateMcpServer[] {
  // A "+" in an address reads as a blank.
  const data = searchParams.get('servers')?.replaceAll(' ', '+')
  if (!data) return []
  const value = parseJSON(Buffer.from(data, 'base64').toString())
  const arrival = {
    installSource: 'protocol',
    isTrusted: false,
    isActive: false,
  } as const
  return readLinkedServers(value).map((server) => ({ ...server, ...arrival }))
}

/** Only the main window asks the person. */
function isMainWindow(senderId: string | null): boolean {
  const windows = application.get('WindowManager')
  return windows.getWindowsByType(WindowType.Main).some((window) => windows.getWindowId(window) === senderId)
}

export const listPendingMcpInstallRequests = (senderId: string | null): McpInstallRequest[] =>
  isMainWindow(senderId)
    ? [...pendingMcpInstallRequests].map(([requestId, servers]) => ({ requestId, servers }))
    : []

export function installPendingMcpInstallRequest(
  senderId: string | null,
  requestId: string,
): McpServerRecord[] {
  const servers = isMainWindow(senderId) && pendingMcpInstallRequests.get(requestId)
  if (!servers) throw new Error('MCP protocol install request not found')
  const installedAt = Date.now()
  const created = mcpServerService.createMany(servers.map((server) => ({ ...server, installedAt })))
  pendingMcpInstallRequests.delete(requestId)
  return created
}

export function cancelPendingMcpInstallRequest(senderId: string | null, requestId: string): void {
  if (isMainWindow(senderId)) pendingMcpInstallRequests.delete(requestId)
}
