import type { Client } from '@modelcontextprotocol/sdk/client/index.js'

import type { McpServerRecord } from '@shared/data/mcp'
import type { McpServerLogEntry } from '@shared/ipc/mcp'
import { getErrorMessage } from '@shared/utils/errorMessage'
import { hideSecrets } from '@shared/utils/hideSecrets'

import type { McpCallResult } from '../ai/tools/mcp/mcpToolEntry'
import { application } from '../core/application'
import { t } from '../core/i18n'
import { BaseService, DependsOn, Emitter, Injectable, Phase, ServicePhase } from '../core/lifecycle'
import { mcpServerService } from '../data/mcp/McpServerService'
import { ClientPool } from './ClientPool'
import { LogNews } from './logs/LogNews'
import { redactSensitive } from './logs/redactSensitive'
import { safeSerialize } from '@shared/utils/safeSerialize'
import { ServerLogBuffer } from './logs/ServerLogBuffer'
import { getServerLogger } from './logs/serverLogger'
import { Offers } from './Offers'
import type { Notices } from './requests'
import { getServerKey } from './serverKey'
import { SignInNeededError } from './signIn/StoredSignIn'
import { type ToolCall, ToolCalls } from './ToolCalls'

export interface UseOptions {
  /** Whether a person waits for this, so that a page may open for signing in. */
  mayAskUser?: boolean
}

type Fn<Value> = (client: Client) => Promise<Value>

/** Connects the user's MCP servers when somebody first needs them, and asks them what others want to know. */
@Injectable('McpRuntimeService')
@ServicePhase(Phase.WhenReady)
@DependsOn(['DbService', 'CacheService', 'McpPackageService'])
export class McpRuntimeService extends BaseService {
  private readonly cache = application.get('CacheService')
  private readonly serverLogs = new ServerLogBuffer()
  private readonly logNews = new LogNews((serverId, entries) =>
    application.getReady('IpcApiService')?.broadcast('mcp.server.log', { serverId, entries }),
  )
  private readonly toolListChanged = new Emitter<{ serverId: string }>()
  readonly onToolListChanged = this.toolListChanged.event
  private readonly pool = new ClientPool({
    isWanted: ({ id, isActive }) =>
      // One that is off can be tried out all the same.
      mcpServerService.list().items.some((server) => server.id === id && (server.isActive || !isActive)),
    noticesOf: (server) => this.noticesOf(server),
    creating: (server) => {
      this.setServerStatus(server.id, 'connecting')
      this.emitServerLog(server, { level: 'info', message: 'Connecting', source: 'client' })
    },
    connected: (server) => this.setServerStatus(server.id, 'connected'),
    failed: (server, error) => {
      this.setServerStatus(server.id, 'error', error)
      this.emitServerLog(server, { level: 'error', message: getErrorMessage(error), source: 'client' })
    },
    output: (server, stream, text) => {
      if (!text.trim()) return
      getServerLogger(server).debug(`Stdio ${stream}`, text.trim())
      this.emitServerLog(server, { level: stream, message: text.trim(), source: 'stdio' })
    },
    closed: (serverKey, isOnPurpose) => {
      this.clearServerCache(serverKey)
      // What it said at last may tell why it has ended.
      if (isOnPurpose) this.serverLogs.remove(serverKey)
    },
  })
  private readonly toolCalls = new ToolCalls((server, fn) => this.use(server, fn))
  private readonly offers = new Offers((server, fn) => this.use(server, fn))

  protected override async onStop(): Promise<void> {
    this.toolCalls.abortAll()
    await this.pool.closeAll()
    this.toolListChanged.dispose()
    this.serverLogs.clear()
    this.logNews.stop()
  }

  // ---- connections ------------------------------------------------------------------------------------

  getServerById(serverId: string): McpServerRecord {
    return mcpServerService.getById(serverId)
  }

  getOrCreateClient(server: McpServerRecord, { mayAskUser }: UseOptions = {}): Promise<Client> {
    return this.pool.getOrCreate(server, mayAskUser)
  }

  async withClient<Value>(serverId: string, fn: Fn<Value>, options?: UseOptions): Promise<Value> {
    return this.use(this.getServerById(serverId), fn, options)
  }

  closeClientsForServer(serverId: string): Promise<void> {
    return this.pool.closeForServer(serverId)
  }

  /** A connection that turns out to be broken is given up, so that the next use makes a new one. */
  private async use<Value>(server: McpServerRecord, fn: Fn<Value>, options?: UseOptions): Promise<Value> {
    if (!server.isActive) throw new Error(t('mcp.error.switched_off', { name: server.name }))
    return this.ask(server, fn, options)
  }

  private async ask<Value>(server: McpServerRecord, fn: Fn<Value>, options?: UseOptions): Promise<Value> {
    const client = await this.getOrCreateClient(server, options)
    try {
      return await fn(client)
    } catch (error) {
      const { isAnswered, isSessionLost } = await import('./requests')
      if (isAnswered(error)) throw error
      await this.pool.close(getServerKey(server))
      const canSignIn = options?.mayAskUser && error instanceof SignInNeededError
      if (!isSessionLost(error) && !canSignIn) throw error
      return fn(await this.getOrCreateClient(server, options))
    }
  }

  private noticesOf(server: McpServerRecord): Notices {
    const logger = getServerLogger(server)
    const key = getServerKey(server)
    return {
      toolsChanged: () => this.toolListChanged.fire({ serverId: server.id }),
      promptsChanged: () => this.cache.delete(`mcp:list_prompts:${key}`),
      resourcesChanged: () => this.cache.delete(`mcp:list_resources:${key}`),
      resourceUpdated: (uri) => {
        this.cache.delete(`mcp:list_resources:${key}`)
        this.cache.delete(`mcp:get_resource:${key}:${uri}`)
      },
      said: ({ level, data, logger: source = 'server' }) => {
        const message = safeSerialize(data) ?? 'No data'
        logger.debug(`Message from server: ${message}`)
        if (data) this.emitServerLog(server, { level, message, data: redactSensitive(data), source })
      },
    }
  }

  /** Of one configuration, which may be named by its key. */
  clearServerCache(server: McpServerRecord | string): void {
    const key = typeof server === 'string' ? server : getServerKey(server)
    for (const list of ['tool', 'prompts', 'resources']) this.cache.delete(`mcp:list_${list}:${key}`)
  }

  // ---- what the person does with a server -------------------------------------------------------------

  async stopServer(serverId: string): Promise<void> {
    const server = this.getServerById(serverId)
    getServerLogger(server).info('Stopping server')
    this.emitServerLog(server, { level: 'info', message: 'Stopping server', source: 'client' })
    await this.endServer(serverId)
  }

  /** While the record is still there. */
  async removeServer(serverId: string): Promise<void> {
    const server = this.getServerById(serverId)
    // Whoever still asks for it must not start it again.
    if (server.isActive) mcpServerService.update(serverId, { isActive: false })
    await this.endServer(serverId)
    const { removeLeftovers } = await import('./removeLeftovers')
    await removeLeftovers(server)
  }

  async restartServer(serverId: string): Promise<void> {
    const server = this.getServerById(serverId)
    getServerLogger(server).info('Restarting server')
    await this.closeClientsForServer(serverId)
    this.clearServerCache(server)
    const catalogue = application.get('McpCatalogService')
    catalogue.clearSharedToolsCache(serverId)
    this.emitServerLog(server, { level: 'info', message: 'Restarting server', source: 'client' })
    try {
      await catalogue.refreshTools(serverId, { mayAskUser: true })
    } catch (error) {
      this.setServerStatus(serverId, 'error', error)
      throw error
    }
  }

  private async endServer(serverId: string): Promise<void> {
    try {
      await this.closeClientsForServer(serverId)
    } finally {
      application.get('McpCatalogService').clearSharedToolsCache(serverId)
      this.setServerStatus(serverId, 'disabled')
    }
  }

  async checkMcpConnectivity(serverId: string): Promise<boolean> {
    const server = this.getServerById(serverId)
    const log = (level: string, message: string, data?: unknown) =>
      this.emitServerLog(server, {
        level,
        message,
        source: 'connectivity',
        ...(data !== undefined && { data }),
      })
    try {
      const { requestTools } = await import('./requests')
      await this.ask(server, requestTools, { mayAskUser: true })
      this.setServerStatus(serverId, 'connected')
      log('info', 'Connectivity check successful')
      return true
    } catch (error) {
      const logger = getServerLogger(server)
      logger.error('Connectivity check failed', error)
      if (!(await this.pool.close(getServerKey(server)))) logger.warn('No client found for server')
      application.get('McpCatalogService').clearSharedToolsCache(serverId)
      this.setServerStatus(serverId, 'error', error)
      log('error', `Connectivity check failed: ${getErrorMessage(error)}`, redactSensitive(error))
      return false
    }
  }

  /** As the server names it; null when it doesn't, or can't be reached. */
  async getServerVersion(serverId: string): Promise<string | null> {
    const server = this.getServerById(serverId)
    try {
      const version = await this.use(server, async (client) => client.getServerVersion()?.version)
      if (version === undefined) getServerLogger(server).warn('No version information available')
      return version ?? null
    } catch (error) {
      getServerLogger(server).error('Failed to get server version', error)
      return null
    }
  }

  // ---- what is told of a server -----------------------------------------------------------------------

  setServerStatus(
    serverId: string,
    state: 'connecting' | 'connected' | 'disabled' | 'error',
    error?: unknown,
  ): void {
    const lastError = state === 'error' ? hideSecrets(getErrorMessage(error ?? 'Unknown error')) : undefined
    const key = `mcp.status.${serverId}` as const
    const stored = this.cache.getShared(key)
    if (stored?.state === state && stored.lastError === lastError) return
    this.cache.setShared(key, {
      state,
      lastCheckedAt: Date.now(),
      ...(lastError !== undefined && { lastError }),
    })
  }

  emitServerLog(server: McpServerRecord, entry: Omit<McpServerLogEntry, 'timestamp'>): void {
    // Servers repeat what they were given, above all when they refuse it.
    const logged = { timestamp: Date.now(), ...entry, message: hideSecrets(entry.message) }
    this.serverLogs.append(getServerKey(server), logged)
    this.logNews.add(server.id, logged)
  }

  getServerLogs(serverId: string): McpServerLogEntry[] {
    return this.serverLogs.get(getServerKey(this.getServerById(serverId)))
  }

  // ---- calls ------------------------------------------------------------------------------------------

  async callTool({ serverId, ...call }: ToolCall & { serverId: string }): Promise<McpCallResult> {
    return this.callToolByServer({ server: this.getServerById(serverId), ...call })
  }

  /** `toolId` is the server's id, "__" and the tool's own name. */
  async callToolById(toolId: string, args: unknown, callId?: string): Promise<McpCallResult> {
    const [serverId, ...name] = toolId.split('__')
    if (!serverId || name.length === 0) throw new Error(`Invalid tool ID format: ${toolId}`)
    return this.callTool({ serverId, name: name.join('__'), args, callId })
  }

  callToolByServer({ server, ...call }: ToolCall & { server: McpServerRecord }): Promise<McpCallResult> {
    return this.toolCalls.call(server, call)
  }

  /** False when no such call is under way. */
  abortTool(callId: string): boolean {
    return this.toolCalls.abort(callId)
  }

  listPrompts = async (serverId: string) => this.offers.listPrompts(this.getServerById(serverId))

  listResources = async (serverId: string) => this.offers.listResources(this.getServerById(serverId))

  getPrompt = async ({
    serverId,
    name,
    args,
  }: {
    serverId: string
    name: string
    args?: Record<string, string>
  }) => this.offers.getPrompt(this.getServerById(serverId), name, args)

  getResource = async ({ serverId, uri }: { serverId: string; uri: string }) =>
    this.offers.getResource(this.getServerById(serverId), uri)
}
