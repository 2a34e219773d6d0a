import type { Client } from '@modelcontextprotocol/sdk/client/index.js'

import type { McpServerRecord } from '@shared/data/mcp'

import { t } from '../core/i18n'
import { getServerLogger } from './logs/serverLogger'
import type { Notices } from './requests'
import { getServerKey, isServerKeyForId } from './serverKey'

interface ClientEvents {
  /** Somebody may have removed it or switched it off since a request was on its way. */
  isWanted(server: McpServerRecord): boolean
  noticesOf(server: McpServerRecord): Notices
  output(server: McpServerRecord, stream: 'stdout' | 'stderr', text: string): void
  creating(server: McpServerRecord): void
  connected(server: McpServerRecord): void
  failed(server: McpServerRecord, error: unknown): void
  /** Not on purpose when the server has ended by itself. */
  closed(serverKey: string, isOnPurpose: boolean): void
}

/** Somebody has ended it while it was starting. */
export class ServerStoppedError extends Error {
  constructor() {
    super('The server was stopped')
  }
}

interface Creation {
  client: Promise<Client>
  mayAskUser: boolean
  abort(): void
}

/** The connections: one a configuration of a server, made when it is first asked for. */
export class ClientPool {
  private readonly clients = new Map<string, Client>()
  private readonly pendingClients = new Map<string, Creation>()

  constructor(private readonly events: ClientEvents) {}

  async getOrCreate(server: McpServerRecord, mayAskUser = false): Promise<Client> {
    const key = getServerKey(server)
    const established = this.clients.get(key)
    if (established) return established
    const pending = this.pendingClients.get(key)
    if (!pending && !this.events.isWanted(server)) throw new ServerStoppedError()
    if (!pending) return this.create(key, server, mayAskUser)
    if (pending.mayAskUser || !mayAskUser) return pending.client
    // That one gives up where the person has to sign in; now the person is here.
    return pending.client.catch(() => this.getOrCreate(server, true))
  }

  private create(key: string, server: McpServerRecord, mayAskUser: boolean): Promise<Client> {
    const abort = new AbortController()
    const client = this.connect(key, server, mayAskUser, abort.signal).finally(() =>
      this.pendingClients.delete(key),
    )
    this.pendingClients.set(key, { client, mayAskUser, abort: () => abort.abort(new ServerStoppedError()) })
    return client
  }

  private async connect(
    key: string,
    server: McpServerRecord,
    mayAskUser: boolean,
    signal: AbortSignal,
  ): Promise<Client> {
    const logger = getServerLogger(server)
    try {
      // A web page has named what to run here.
      if (server.installSource === 'protocol' && !server.isTrusted)
        throw new Error(t('mcp.error.not_trusted'))
      this.events.creating(server)
      // The SDK is large, and the start of the application doesn't wait for it.
      const { connect } = await import('./connection/connect')
      const client = await connect(server, {
        signal,
        mayAskUser,
        notices: this.events.noticesOf(server),
        onOutput: (stream, text) => this.events.output(server, stream, text),
      })
      if (signal.aborted) {
        await client.close()
        throw signal.reason
      }
      this.clients.set(key, client)
      client.onclose = () => {
        if (this.clients.get(key) !== client) return
        this.clients.delete(key)
        logger.info('The server has closed the connection')
        this.events.closed(key, false)
      }
      logger.debug('Connected')
      this.events.connected(server)
      return client
    } catch (error) {
      signal.throwIfAborted()
      this.events.failed(server, error)
      throw error
    }
  }

  async close(serverKey: string): Promise<boolean> {
    const client = this.clients.get(serverKey)
    if (!client) return false
    this.clients.delete(serverKey)
    try {
      await client.close()
    } finally {
      this.events.closed(serverKey, true)
    }
    return true
  }

  /** Also ends what is still connecting, which could wait for the person for minutes. */
  async closeAll(isMeant: (serverKey: string) => boolean = () => true): Promise<void> {
    const pending = [...this.pendingClients].filter(([key]) => isMeant(key)).map(([, creation]) => creation)
    for (const creation of pending) creation.abort()
    await Promise.allSettled(pending.map(({ client }) => client))
    const closings = [...this.clients.keys()].filter(isMeant).map((key) => this.close(key))
    const failure = (await Promise.allSettled(closings)).find((result) => result.status === 'rejected')
    if (failure) throw failure.reason
  }

  closeForServer(serverId: string): Promise<void> {
    return this.closeAll((key) => isServerKeyForId(key, serverId))
  }
}
