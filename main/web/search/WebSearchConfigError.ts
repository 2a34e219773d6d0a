import type { WebSearchCapability } from '@shared/data/preference'

const MESSAGES = {
  provider_not_configured: (_id: string, capability: WebSearchCapability) =>
    `Default web search provider is not configured for capability ${capability}`,
  capability_unsupported: (id: string, capability: WebSearchCapability) =>
    `Web search provider ${id} does not support capability ${capability}`,
  api_key_missing: (id: string) => `API key is required for provider ${id}`,
  api_host_missing: (id: string, capability: WebSearchCapability) =>
    `API host is required for provider ${id} capability ${capability}`,
  api_host_invalid: (id: string, capability: WebSearchCapability) =>
    `API host must be a valid HTTP(S) URL for provider ${id} capability ${capability}`,
}
export type WebSearchConfigErrorCode = keyof typeof MESSAGES

/** Something that only the user can put right, in the settings. */
export class WebSearchConfigError extends Error {
  override name = 'WebSearchConfigError'

  constructor(
    readonly code: WebSearchConfigErrorCode,
    capability: WebSearchCapability,
    providerId = '',
    options?: ErrorOptions,
  ) {
    super(MESSAGES[code](providerId, capability), options)
  }
}
