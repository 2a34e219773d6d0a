import type { Assistant } from '@shared/data/assistant'
import { isToolDisabled, type McpServerRecord } from '@shared/data/mcp'
import { endsWithin } from '@shared/utils/endsWithin'
import { getErrorMessage } from '@shared/utils/errorMessage'

import { loggerService } from '../../../core/logger'
import { mcpServerService } from '../../../data/mcp/McpServerService'
import { findAssistant } from '../../requests/records'
import type { McpTools } from '../mcpTools'
import type { ToolRegistry } from '../ToolRegistry'
import type { McpCaller, McpToolRecord, toEntry as ToEntry } from './mcpToolEntry'

const logger = loggerService.withContext('McpTools')

/** An answer waits for it: a server that is started for the first time may have to be downloaded before. */
const WARM_TOOLS_TIMEOUT_MS = 15_000
const NAMESPACE = 'mcp:'

/** Whoever knows the servers' tools and calls them. */
export interface McpRuntime extends McpCaller {
  /** What is known of a server's tools by now, without those that the user has disabled; begins to ask where nothing is. */
  listTools(serverId: string): readonly McpToolRecord[]
  /** Resolves when the server's tools are known, or can't be. */
  warmToolsCache(serverId: string): Promise<void>
  /** The server was asked last without success. */
  hasFailed(serverId: string): boolean
}

/** The tools of MCP servers for chats: `serveMcpTools(createMcpTools(runtime))`. */
export function createMcpTools(runtime: McpRuntime): McpTools {
  return {
    resolveAssistantMcpToolIds: (assistantId, onMissing) =>
      resolveAssistantMcpToolIds(runtime, assistantId, onMissing),
    async syncMcpToolsToRegistry(registry, { selectedToolIds }) {
      // With the model SDK, for which the start of the application doesn't wait.
      const { toEntry } = await import('./mcpToolEntry')
      syncMcpToolsToRegistry(runtime, registry, selectedToolIds, toEntry)
    },
  }
}

/** Without a pause in it, so that a request's choice of tools sees all of them or none. */
function syncMcpToolsToRegistry(
  runtime: McpRuntime,
  registry: ToolRegistry,
  selectedToolIds: ReadonlySet<string>,
  toEntry: typeof ToEntry,
): void {
  const active = mcpServerService.list({ isActive: true }).items
  const activeNamespaces = new Set(active.map(namespaceOf))
  const refreshed = new Set<string>()
  const fresh = new Set<string>()
  for (const server of active) {
    try {
      const tools = runtime.listTools(server.id)
      const isWanted = tools.some(({ id }) => selectedToolIds.has(id))
      if (!isWanted && !holdsSelected(registry, server, selectedToolIds)) continue
      for (const tool of tools) {
        registry.register(toEntry(tool, server, runtime))
        fresh.add(tool.id)
      }
      refreshed.add(namespaceOf(server))
    } catch (error) {
      logger.error('Failed to list MCP tools for server', { id: server.id, name: server.name, error })
    }
  }
  for (const { name, namespace } of registry.getAll()) {
    if (!namespace.startsWith(NAMESPACE)) continue
    const isGone = !activeNamespaces.has(namespace) || (refreshed.has(namespace) && !fresh.has(name))
    if (isGone) registry.deregister(name)
  }
}

const namespaceOf = ({ name }: McpServerRecord) => NAMESPACE + name

/** A tool that the server has no more must go, though nothing says any longer whose it was. */
const holdsSelected = (registry: ToolRegistry, server: McpServerRecord, selected: ReadonlySet<string>) =>
  registry.getAll({ namespace: namespaceOf(server) }).some(({ name }) => selected.has(name))

async function resolveAssistantMcpToolIds(
  runtime: McpRuntime,
  assistantId: string,
  onMissing?: (serverName: string) => void,
): Promise<string[]> {
  const assistant = findAssistant(assistantId)
  if (!assistant) logger.debug('Assistant not found, skipping MCP resolution', { assistantId })
  const servers = serversOf(assistant)
  const lists = await Promise.all(
    servers.map(async (server) => {
      try {
        const isInTime = await warmToolsCacheWithTimeout(runtime, server.id)
        if (!isInTime) {
          logger.warn(
            'Timed out warming MCP tools cache; falling back to the current (possibly empty) cache',
            { id: server.id, timeoutMs: WARM_TOOLS_TIMEOUT_MS },
          )
        }
        const tools = runtime.listTools(server.id)
        if (tools.length === 0 && (!isInTime || runtime.hasFailed(server.id))) onMissing?.(server.name)
        return tools.filter((tool) => !isToolDisabled(server, tool))
      } catch (error) {
        logger.warn('Failed to list tools for an MCP server', { reason: getErrorMessage(error) })
        return []
      }
    }),
  )
  return lists.flat().map(({ id }) => id)
}

/** "manual": those that the user has given to the assistant, in their order. */
function serversOf(assistant: Assistant | undefined): McpServerRecord[] {
  const mode = assistant?.settings.mcpMode ?? 'disabled'
  if (!assistant || mode === 'disabled') return []
  const active = mcpServerService.list({ isActive: true }).items
  if (mode === 'auto') return active
  return assistant.mcpServerIds.flatMap((id) => active.find((server) => server.id === id) ?? [])
}

/** Servers that an answer has waited for in vain. Until they are known, no other does. */
const slowServers = new Set<string>()

/** A server that is slow to start goes on starting; the next answer has its tools. */
async function warmToolsCacheWithTimeout(runtime: McpRuntime, serverId: string): Promise<boolean> {
  const warmed = runtime.warmToolsCache(serverId)
  const isKnown = runtime.listTools(serverId).length > 0
  if (isKnown) slowServers.delete(serverId)
  else if (slowServers.has(serverId)) return false
  const isInTime = await endsWithin(warmed, WARM_TOOLS_TIMEOUT_MS)
  if (!isInTime) slowServers.add(serverId)
  return isInTime
}
