import type { EndpointType, Model } from '@shared/data/model'
import type { CredentialReceipt, Provider } from '@shared/data/provider'

import type { ProviderSettings, SdkConfig } from '../providerSettings'

/** What the settings of any provider are built from. */
export interface BuilderContext {
  actualProvider: Provider
  model: Model
  endpointType?: EndpointType
  aiSdkProviderId: string
  endpoint: string
  /** What nearly all settings begin with. */
  baseConfig: ProviderSettings & { baseURL: string; apiKey: string }
  /** Which key that is. */
  keyReceipt: CredentialReceipt
}

export type BuiltConfig = Pick<SdkConfig, 'providerId' | 'endpoint' | 'providerSettings'>

export interface BuiltWithCredential {
  config: BuiltConfig
  credentialReceipt: CredentialReceipt
}

export const built = (
  { endpoint }: Pick<BuilderContext, 'endpoint'>,
  providerId: string,
  providerSettings: ProviderSettings,
): BuiltConfig => ({ providerId, endpoint, providerSettings })
