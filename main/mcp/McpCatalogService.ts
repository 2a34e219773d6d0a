import { setTimeout as delay } from 'node:timers/promises'

import { isToolDisabled, type McpCatalogTool, type McpServerRecord } from '@shared/data/mcp'

import { endsWithin } from '@shared/utils/endsWithin'

import { createMcpTools } from '../ai/tools/mcp/createMcpTools'
import { serveMcpTools } from '../ai/tools/mcpTools'
import { withSpanFunc } from '../ai/observability/spans'
import { application } from '../core/application'
import { BaseService, DependsOn, Emitter, Injectable, Phase, ServicePhase } from '../core/lifecycle'
import { loggerService } from '../core/logger'
import { mcpServerService } from '../data/mcp/McpServerService'
import { ServerStoppedError } from './ClientPool'
import { getServerLogger } from './logs/serverLogger'
import type { UseOptions } from './McpRuntimeService'
import { getServerKey } from './serverKey'
import { toCatalogTools } from './toolCatalog'
import { withCache } from './withCache'

const logger = loggerService.withContext('McpCatalogService')

/** So long a server that has no tools, or fails, is left alone. */
const EMPTY_TOOLS_RETRY_MS = 60_000
const FAILED_TOOLS_RETRY_MS = 30_000
/** So many servers start at once. */
const PREWARM_CONCURRENCY = 4
/** After this the next one starts all the same. */
const PREWARM_PATIENCE_MS = 5000
const LIST_TTL_MS = 300_000
/** Between two questions to a server that tells of new tools. */
const MIN_PAUSE_MS = 1000
const MAX_PAUSE_MS = 60_000

type ListOptions = UseOptions & { includeDisabled?: boolean }

/** Knows the tools of all servers, so that neither a page nor an answer waits for one of them. */
@Injectable('McpCatalogService')
@ServicePhase(Phase.WhenReady)
@DependsOn(['McpRuntimeService', 'CacheService'])
export class McpCatalogService extends BaseService {
  private readonly runtime = application.get('McpRuntimeService')
  private readonly cache = application.get('CacheService')
  private readonly emptyCacheRetryAt = new Map<string, number>()
  private readonly warmRefreshInFlight = new Map<string, Promise<void>>()
  /** Of servers that have told of one, whether they did so once more since. */
  private readonly changes = new Map<string, 'followed' | 'again'>()
  private prewarmCancelled = false
  private readonly toolsCacheUpdated = new Emitter<{ serverId: string }>()
  readonly onToolsCacheUpdated = this.toolsCacheUpdated.event

  protected override onInit(): void {
    this.prewarmCancelled = false
    this.emptyCacheRetryAt.clear()
    this.registerDisposable(
      this.runtime.onToolListChanged(({ serverId }) => {
        if (this.changes.has(serverId)) this.changes.set(serverId, 'again')
        else void this.followChanges(serverId)
      }),
    )
    const tools = createMcpTools({
      listTools: (serverId) => this.listTools(serverId),
      warmToolsCache: (serverId) => this.warmToolsCache(serverId),
      hasFailed: (serverId) => this.cache.getShared(`mcp.status.${serverId}`)?.state === 'error',
      callTool: (call) => this.runtime.callTool(call),
      abortTool: (callId) => this.runtime.abortTool(callId),
    })
    this.registerDisposable(serveMcpTools(tools))
  }

  protected override onAllReady(): void {
    void this.prewarmActiveServerTools()
  }

  protected override onStop(): void {
    this.prewarmCancelled = true
  }

  // ---- what is known ----------------------------------------------------------------------------------

  /** By now; a server that was never asked is asked in the background. */
  listTools(
    serverId: string,
    { includeDisabled = false }: { includeDisabled?: boolean } = {},
  ): McpCatalogTool[] {
    const tools = this.cache.getShared(`mcp.tools.${serverId}`)
    if (!tools) void this.warmToolsCache(serverId)
    if (!tools?.length || includeDisabled) return tools ?? []
    try {
      const server = mcpServerService.getById(serverId)
      return tools.filter((tool) => !isToolDisabled(server, tool))
    } catch {
      return tools // The record has just been deleted.
    }
  }

  /** Resolves when the tools are known, or can't be. */
  warmToolsCache(serverId: string): Promise<void> {
    const tools = this.cache.getShared(`mcp.tools.${serverId}`)
    if (tools?.length) return Promise.resolve()
    const remaining = tools ? (this.emptyCacheRetryAt.get(serverId) ?? 0) - Date.now() : 0
    if (remaining > 0) {
      logger.debug('Skipping MCP tools warm during retry backoff', { serverId, remaining })
      return Promise.resolve()
    }
    const inFlight = this.warmRefreshInFlight.get(serverId)
    if (inFlight) return inFlight
    const refresh = this.refreshTools(serverId)
      .then(() => {})
      .catch((error: unknown) => logger.warn('Failed to warm tools cache', { serverId, error }))
      .finally(() => this.warmRefreshInFlight.delete(serverId))
    this.warmRefreshInFlight.set(serverId, refresh)
    return refresh
  }

  // ---- asking the servers -----------------------------------------------------------------------------

  /** Some servers tell of a change whenever they are asked, or all the time: the less there is to it, the later. */
  private async followChanges(serverId: string): Promise<void> {
    const read = () => JSON.stringify(this.cache.getShared(`mcp.tools.${serverId}`))
    for (let pause = MIN_PAUSE_MS, isLast = false; !isLast && !this.prewarmCancelled;) {
      this.changes.set(serverId, 'followed')
      const before = read()
      try {
        await this.refreshTools(serverId)
      } catch (error) {
        if (error instanceof ServerStoppedError) break
        logger.error('Failed to refresh tools after tool list changed notification', { serverId, error })
        this.clearSharedToolsCache(serverId)
      }
      pause = read() === before ? Math.min(pause * 2, MAX_PAUSE_MS) : MIN_PAUSE_MS
      await delay(pause, undefined, { ref: false })
      isLast = this.changes.get(serverId) !== 'again'
    }
    this.changes.delete(serverId)
  }

  async refreshTools(serverId: string, options: UseOptions = {}): Promise<McpCatalogTool[]> {
    const server = mcpServerService.getById(serverId)
    this.clearToolsCache(server)
    return this.listToolsForServer(server, { ...options, includeDisabled: true })
  }

  async listToolsForServer(server: McpServerRecord, options: ListOptions = {}): Promise<McpCatalogTool[]> {
    if (!server.isActive) {
      this.writeToolsCache(server.id, [])
      this.runtime.setServerStatus(server.id, 'disabled')
      return []
    }
    try {
      const tools = await this.askForTools(server, options)
      // It may have been switched off meanwhile.
      if (!mcpServerService.getById(server.id).isActive) return []
      this.writeToolsCache(server.id, tools, tools.length === 0 ? EMPTY_TOOLS_RETRY_MS : 0)
      this.runtime.setServerStatus(server.id, 'connected')
      return options.includeDisabled ? tools : tools.filter((tool) => !isToolDisabled(server, tool))
    } catch (error) {
      // Whoever has stopped it has said so everywhere.
      if (error instanceof ServerStoppedError) throw error
      getServerLogger(server).error('Failed to list tools', error)
      this.writeToolsCache(server.id, [], FAILED_TOOLS_RETRY_MS)
      this.runtime.setServerStatus(server.id, 'error', error)
      throw error
    }
  }

  private askForTools(server: McpServerRecord, options: UseOptions): Promise<McpCatalogTool[]> {
    const { id, name, type, description } = server
    const ask = () =>
      this.runtime.withClient(
        id,
        async (client) => {
          const { requestTools } = await import('./requests')
          return toCatalogTools(await requestTools(client), server, mcpServerService.list().items)
        },
        options,
      )
    const key = `mcp:list_tool:${getServerKey(server)}`
    const cached = withCache(ask, () => key, LIST_TTL_MS, `[MCP] Tools from ${name}`)
    // Spans are written to files, and the record holds keys.
    return withSpanFunc(`${name}.ListTool`, 'MCP', () => cached(), [{ id, name, type, description }])
  }

  /** A server that hangs goes on by itself. */
  private async prewarmActiveServerTools(): Promise<void> {
    let waiting: McpServerRecord[]
    try {
      waiting = mcpServerService.list({ isActive: true }).items
    } catch (error) {
      logger.error('Failed to load active MCP servers for tools prewarm', error)
      return
    }
    const work = async () => {
      for (let server = waiting.shift(); server && !this.prewarmCancelled; server = waiting.shift()) {
        await endsWithin(this.warmToolsCache(server.id), PREWARM_PATIENCE_MS)
      }
    }
    await Promise.all(Array.from({ length: PREWARM_CONCURRENCY }, work))
  }

  // ---- the lists --------------------------------------------------------------------------------------

  /** An empty list with `emptyRetryMs` is not asked for again before that time has passed. */
  writeToolsCache(serverId: string, tools: McpCatalogTool[], emptyRetryMs = 0): void {
    const key = `mcp.tools.${serverId}` as const
    const previous = this.cache.getShared(key) ?? []
    this.cache.setShared(key, tools)
    if (tools.length === 0 && emptyRetryMs > 0)
      this.emptyCacheRetryAt.set(serverId, Date.now() + emptyRetryMs)
    else this.emptyCacheRetryAt.delete(serverId)
    if (JSON.stringify(previous) !== JSON.stringify(tools)) this.toolsCacheUpdated.fire({ serverId })
  }

  clearSharedToolsCache(serverId: string): void {
    this.writeToolsCache(serverId, [])
  }

  clearToolsCache(server: McpServerRecord): void {
    this.cache.delete(`mcp:list_tool:${getServerKey(server)}`)
  }
}
