import type { ApiFeatures, ProviderSettings } from './provider'

/** What holds where neither the preset nor the user says otherwise. */
export const DEFAULT_API_FEATURES: Readonly<ApiFeatures> = {
  arrayContent: true,
  streamOptions: true,
  developerRole: false,
  serviceTier: false,
  verbosity: false,
  reportsActualCost: false,
}

export const DEFAULT_PROVIDER_SETTINGS: Readonly<ProviderSettings> = {}
