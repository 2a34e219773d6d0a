import { application } from '../../../core/application'
import type { OAuthDeepLinkResult } from '@shared/ipc/oauth'

import { OAuthServiceError } from './errors'

export interface DeepLinkConfig {
  /** A link of our own scheme with the host "oauth". */
  redirectUri: string
}

interface PendingFlow {
  codeVerifier: string
  initiatorWindowId: string
  timestamp: number
}

interface ConsumedCallback extends Omit<PendingFlow, 'timestamp'> {
  state: string
  code: string
}

/** People who leave a sign-in page don't say so. */
export const FLOW_TTL_MS = 600_000

/** Remembers the sign-ins that end with a link of our own scheme, and tells the window that began one how it went. */
export class DeepLinkCallbackTransport {
  private readonly pendingFlows = new Map<string, PendingFlow>()

  constructor(private readonly config: DeepLinkConfig) {}

  get isActive(): boolean {
    return this.pendingFlows.size > 0
  }

  registerAuthorizationRequest(state: string, codeVerifier: string, initiatorWindowId: string): void {
    this.cleanupExpiredFlows()
    this.pendingFlows.set(state, { codeVerifier, initiatorWindowId, timestamp: Date.now() })
  }

  /** Null when the link belongs to no sign-in that waits here. Each state serves once. */
  consumeCallback(url: URL): ConsumedCallback | null {
    if (`${url.protocol}//${url.host}${url.pathname}` !== this.config.redirectUri) return null
    const [state, error, code] = ['state', 'error', 'code'].map((name) => url.searchParams.get(name))
    const flow = state ? this.pendingFlows.get(state) : undefined
    if (!state || !flow) return null
    this.pendingFlows.delete(state)
    if (isExpired(flow)) return null
    if (error) throw new OAuthServiceError(url.searchParams.get('error_description') || error)
    if (!code) throw new OAuthServiceError('No authorization code received')
    const { codeVerifier, initiatorWindowId } = flow
    return { state, code, codeVerifier, initiatorWindowId }
  }

  getInitiatorWindowId(state: string): string | null {
    return this.pendingFlows.get(state)?.initiatorWindowId ?? null
  }

  sendConsumedResult(windowId: string, result: OAuthDeepLinkResult): void {
    application.get('IpcApiService').send(windowId, 'oauth.deep_link_result', result)
  }

  cleanupExpiredFlows(): void {
    for (const [state, flow] of this.pendingFlows) if (isExpired(flow)) this.pendingFlows.delete(state)
  }

  close(): void {
    this.pendingFlows.clear()
  }
}

const isExpired = ({ timestamp }: PendingFlow) => Date.now() - timestamp > FLOW_TTL_MS
