import type { ToolSet } from 'ai'

import type { CredentialReceipt } from '@shared/data/provider'

import type { CallOptions } from '../core/Agent'
import type { HookSet } from '../core/hooks'
import type { AiPlugin } from '../core/plugins'
import { resolveEffectiveEndpoint } from '../providers/endpoints'
import type { SdkConfig } from '../providers/providerSettings'
import { resolveSdkConfig } from '../providers/sdkConfig'
import type { AiRequest } from './AiRequest'
import type { RequestRecords } from './records'

/** All that a call needs beside its messages. */
export interface AgentParameters {
  sdkConfig: SdkConfig
  credentialReceipt: CredentialReceipt
  tools?: ToolSet
  plugins: AiPlugin[]
  system?: string
  options: CallOptions
  hookParts: HookSet[]
}

export async function buildAgentParams({
  request,
  provider,
  model,
}: RequestRecords & { request: AiRequest; signal?: AbortSignal }): Promise<AgentParameters> {
  const endpoint = resolveEffectiveEndpoint(provider, model)
  const config = await resolveSdkConfig(provider, model, endpoint, request.apiKey)
  return { ...config, plugins: [], options: {}, hookParts: [] }
}
