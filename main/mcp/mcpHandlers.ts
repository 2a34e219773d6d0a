import type { HandlersOf } from '@shared/ipc/define'
import type { mcpRoutes } from '@shared/ipc/mcp'

import { application } from '../core/application'
import { getToken, saveToken, syncHostedServers } from './catalogues/hostedServers'
import { readPackageDescription, searchPackages } from './catalogues/packageSearch'
import {
  cancelPendingMcpInstallRequest,
  installPendingMcpInstallRequest,
  listPendingMcpInstallRequests,
} from './linkedServers'

const runtime = () => application.get('McpRuntimeService')

/** A person asks, so a page may open for signing in. */
export const mcpHandlers: HandlersOf<typeof mcpRoutes> = {
  'mcp.server.remove': ({ serverId }) => runtime().removeServer(serverId),
  'mcp.server.restart': ({ serverId }) => runtime().restartServer(serverId),
  'mcp.server.stop': ({ serverId }) => runtime().stopServer(serverId),
  'mcp.server.refresh_tools': async ({ serverId }) => {
    await application.get('McpCatalogService').refreshTools(serverId, { mayAskUser: true })
  },
  'mcp.server.list_prompts': ({ serverId }) => runtime().listPrompts(serverId),
  'mcp.server.list_resources': ({ serverId }) => runtime().listResources(serverId),
  'mcp.server.check_connectivity': ({ serverId }) => runtime().checkMcpConnectivity(serverId),
  'mcp.server.get_version': ({ serverId }) => runtime().getServerVersion(serverId),
  'mcp.server.get_logs': ({ serverId }) => runtime().getServerLogs(serverId),
  'mcp.protocol_install.list_pending': (_, { senderId }) => listPendingMcpInstallRequests(senderId),
  'mcp.protocol_install.install': ({ requestId }, { senderId }) =>
    installPendingMcpInstallRequest(senderId, requestId),
  'mcp.protocol_install.cancel': ({ requestId }, { senderId }) =>
    cancelPendingMcpInstallRequest(senderId, requestId),
  'mcp.package.upload_mcpb': ({ buffer, fileName }) =>
    application.get('McpPackageService').uploadMcpb(buffer, fileName),
  'mcp.package.upload_dxt': ({ buffer, fileName }) =>
    application.get('McpPackageService').uploadDxt(buffer, fileName),
  'mcp.package.search': ({ scope }) => searchPackages(scope),
  'mcp.package.read_description': ({ name }) => readPackageDescription(name),
  'mcp.hosted.get_token': ({ host }) => getToken(host),
  'mcp.hosted.save_token': ({ host, token }) => saveToken(host, token),
  'mcp.hosted.sync': ({ host }) => syncHostedServers(host),
  'mcp.tool.abort_call': ({ callId }) => runtime().abortTool(callId),
}
