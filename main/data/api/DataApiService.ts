import type { DataChangeEffect } from '@shared/data/api'

import { BaseService, DependsOn, Injectable, Phase, ServicePhase } from '../../core/lifecycle'
import { loggerService } from '../../core/logger'
import { onSecretsReturn } from '../db/secretKeys'
import { temporaryTopicService } from '../topic/TemporaryTopicService'
import { ApiServer } from './ApiServer'
import { notifyDataApiDataChange } from './dataChange'
import { apiHandlers } from './handlers'
import { IpcAdapter } from './IpcAdapter'

const logger = loggerService.withContext('DataApiService')

const WITH_SECRETS: DataChangeEffect[] = [
  { endpoint: '/providers' },
  { endpoint: '/providers/:providerId' },
  { endpoint: '/providers/:providerId/api-keys' },
  { endpoint: '/providers/:providerId/auth-config' },
  { endpoint: '/mcp-servers' },
  { endpoint: '/mcp-servers/:id' },
  { endpoint: '/agents' },
  { endpoint: '/agents/:agentId' },
  { endpoint: '/agent-channels' },
  { endpoint: '/agent-channels/:channelId' },
]

/** Opens the data API to the windows, before the first of them is made. */
@Injectable('DataApiService')
@ServicePhase(Phase.BeforeReady)
@DependsOn(['DbService'])
export class DataApiService extends BaseService {
  private readonly server = ApiServer.initialize(apiHandlers)
  private readonly adapter = new IpcAdapter(this.server)

  getApiServer(): ApiServer {
    return this.server
  }

  getSystemStatus() {
    if (!this.isReady) return { initialized: false, error: 'DataApiService not initialized' } as const
    return { initialized: true, ...this.server.getSystemInfo() } as const
  }

  protected override onInit(): void {
    try {
      // Views that held them are gone since the last exit.
      temporaryTopicService.discardAll()
      this.adapter.setup()
      this.registerDisposable(this.adapter)
      this.registerDisposable(onSecretsReturn(() => notifyDataApiDataChange(WITH_SECRETS)))
      const { handlers, middlewares } = this.server.getSystemInfo()
      logger.info(`Data API system ready: ${handlers.total} endpoints, ${middlewares.length} middlewares`)
    } catch (error) {
      logger.error('Failed to initialize Data API system', error)
      throw error
    }
  }

  protected override onDestroy(): void {
    ApiServer.reset()
  }
}
