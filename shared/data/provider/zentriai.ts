/**
 * The managed provider: the application sets it up and maintains it, so users can't change its keys, its position or
 * its default model.
 */
export const ZENTRIAI_PROVIDER_ID = 'zentriai'

export const ZENTRIAI_DEFAULT_MODEL_ID = 'zentriai-default'

export const isManagedZentriAiDefaultModel = (providerId: string, apiModelId: string): boolean =>
  providerId === ZENTRIAI_PROVIDER_ID && apiModelId === ZENTRIAI_DEFAULT_MODEL_ID
