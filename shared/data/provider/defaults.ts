import type { ApiFeatures, ProviderSettings } from './provider'

/** Defaults for what neither the preset nor the user specifies. */
export const DEFAULT_API_FEATURES: Readonly<ApiFeatures> = {
  arrayContent: true,
  streamOptions: true,
  developerRole: false,
  serviceTier: false,
  verbosity: false,
  reportsActualCost: false,
}

export const DEFAULT_PROVIDER_SETTINGS: Readonly<ProviderSettings> = {}
