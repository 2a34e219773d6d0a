import type { HandlersOf } from '@shared/ipc/define'
import type { gatewayRoutes } from '@shared/ipc/gateway'
import { createGatewayKey } from '@shared/ai/gatewayKey'
import { getErrorMessage } from '@shared/utils/errorMessage'

import { application } from '../core/application'
import { t } from '../core/i18n'
import { BaseService, DependsOn, Injectable, Phase, ServicePhase } from '../core/lifecycle'
import { loggerService } from '../core/logger'
import { AgentListener, type AgentSessionAccess } from './AgentListener'
import { ApiGateway } from './ApiGateway'
import { forbidden, isValidToken, requireCredential } from './credentials'
import { findNetworkAddress } from './networkAddress'
import type { AgentTurn } from './processMessage'

const logger = loggerService.withContext('ApiGatewayService')

/**
 * Every configured model behind one local address, in the languages of OpenAI, Anthropic and Gemini.
 *
 * - The person's server listens where the preferences say, once it is switched on, and takes the key that stands there.
 * - Agents have a listener of their own, so that none of this touches them: `openAgentSession`.
 */
@Injectable('ApiGatewayService')
@ServicePhase(Phase.WhenReady)
@DependsOn(['PreferenceService', 'CacheService', 'AiStreamManager'])
export class ApiGatewayService extends BaseService {
  private readonly gateway = new ApiGateway({
    authorize: (_path, header) => this.authorizeApiRequest(header),
  })
  private readonly agents = new AgentListener()

  protected override async onAllReady(): Promise<void> {
    if (!application.get('PreferenceService').get('feature.api_gateway.enabled')) return
    try {
      await this.start()
    } catch (error) {
      // Its page shows that it doesn't run.
      logger.error('The API gateway could not start', error)
    }
  }

  protected override async onStop(): Promise<void> {
    await Promise.all([this.stop(), this.agents.stop()])
  }

  // ---- the person's server --------------------------------------------------------------------------------

  async start(): Promise<void> {
    const cache = application.get('CacheService')
    await this.ensureValidApiKey()
    try {
      await this.gateway.start(this.getCurrentConfig())
      cache.deleteShared('feature.api_gateway.start_failure')
    } catch (error) {
      cache.setShared('feature.api_gateway.start_failure', explain(error))
      throw error
    } finally {
      this.publishState()
    }
  }

  async stop(): Promise<void> {
    try {
      await this.gateway.stop()
    } finally {
      this.publishState()
    }
  }

  isRunning(): boolean {
    return this.gateway.isRunning()
  }

  getCurrentConfig(): { host: string; port: number } {
    const preferences = application.get('PreferenceService')
    return {
      host: preferences.get('feature.api_gateway.host') || '127.0.0.1',
      port: preferences.get('feature.api_gateway.port') || 23333,
    }
  }

  /** The key that clients must present; the first start makes it. */
  async ensureValidApiKey(): Promise<string> {
    const preferences = application.get('PreferenceService')
    const known = preferences.get('feature.api_gateway.api_key').trim()
    if (known) return known
    const key = createGatewayKey()
    await preferences.set('feature.api_gateway.api_key', key)
    return key
  }

  private authorizeApiRequest(header: (name: string) => string | undefined): undefined {
    const credential = requireCredential(header)
    const key = application.get('PreferenceService').get('feature.api_gateway.api_key').trim()
    if (!key || !isValidToken(credential, key)) throw forbidden()
  }

  private publishState(): void {
    application.get('CacheService').setShared('feature.api_gateway.running', this.isRunning())
  }

  // ---- agents ---------------------------------------------------------------------------------------------

  /**
   * Opens the way to all models for the child program of an agent's session; the program names them as clients do
   * ("openai:gpt-4o", by `formatGatewayModelId`). `readTurn` is asked at each request.
   */
  openAgentSession(sessionId: string, readTurn: () => AgentTurn): Promise<AgentSessionAccess> {
    return this.agents.openSession(sessionId, readTurn)
  }
}

/** The person's switch: what was asked for holds after the next start of the application, too. */
async function change(enabled: boolean, work: (service: ApiGatewayService) => Promise<void>) {
  try {
    await work(application.get('ApiGatewayService'))
    await application.get('PreferenceService').set('feature.api_gateway.enabled', enabled)
    return { success: true }
  } catch (error) {
    logger.warn('The API gateway did not do what was asked', error)
    return { success: false, error: explain(error) }
  }
}

/** What can be mended on the page of the gateway, in words. */
function explain(error: unknown): string {
  const { code, port } = error as NodeJS.ErrnoException & { port?: number }
  if (code === 'EADDRINUSE') return t('apiGateway.port_taken', { port })
  if (code === 'EACCES') return t('apiGateway.port_refused', { port })
  return getErrorMessage(error)
}

export const gatewayHandlers: HandlersOf<typeof gatewayRoutes> = {
  'api_gateway.start': () => change(true, (service) => service.start()),
  'api_gateway.stop': () => change(false, (service) => service.stop()),
  'api_gateway.restart': () =>
    change(true, async (service) => {
      await service.stop()
      await service.start()
    }),
  'api_gateway.get_network_address': findNetworkAddress,
}
