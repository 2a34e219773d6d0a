import { createGatewayKey } from '@shared/ai/gatewayKey'
import { rememberSecrets } from '@shared/utils/secretValues'

import { ApiGateway } from './ApiGateway'
import { forbidden, requireCredential } from './credentials'
import type { AgentTurn } from './processMessage'

/** What an agent's child program needs to reach its models. */
export interface AgentSessionAccess {
  /** For ANTHROPIC_BASE_URL. */
  baseUrl: string
  /** Good for messages and their token count alone, until `close`. */
  apiKey: string
  /** Go along with each request of the child, so that its tokens are booked to the message that they are for. */
  usageHeaders: Record<string, string>
  close(): void
}

const SESSION_HEADER = 'x-zentri-agent-session'
const PATHS = new Set(['/v1/messages', '/v1/messages/count_tokens'])

/** The gateway for agents: on this computer alone, at a free port, with a key for each session. */
export class AgentListener {
  private readonly sessions = new Map<string, { id: string; readTurn: () => AgentTurn }>()
  private readonly gateway = new ApiGateway({
    authorize: (path, header) => this.authorize(path, header),
  })

  async openSession(id: string, readTurn: () => AgentTurn): Promise<AgentSessionAccess> {
    await this.gateway.start({ host: '127.0.0.1', port: 0 })
    const apiKey = createGatewayKey()
    rememberSecrets(apiKey)
    this.sessions.set(apiKey, { id, readTurn })
    return {
      baseUrl: `http://127.0.0.1:${this.gateway.address!.port}`,
      apiKey,
      usageHeaders: { [SESSION_HEADER]: id },
      close: () => void this.sessions.delete(apiKey),
    }
  }

  stop = (): Promise<void> => this.gateway.stop()

  private authorize(path: string, header: (name: string) => string | undefined): AgentTurn {
    const session = this.sessions.get(requireCredential(header))
    if (!session || !PATHS.has(path)) throw forbidden()
    const { usageContext, ...turn } = session.readTurn()
    // Commands that the agent runs find its key; what they ask is not part of its answer.
    return header(SESSION_HEADER) === session.id ? { ...turn, usageContext } : turn
  }
}
