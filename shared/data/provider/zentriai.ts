/**
 * The managed provider: the application sets it up and keeps it, so its keys, its place and its default model
 * are not the user's to change.
 */
export const ZENTRIAI_PROVIDER_ID = 'zentriai'

export const ZENTRIAI_DEFAULT_MODEL_ID = 'zentriai-default'

export const isManagedZentriAiDefaultModel = (providerId: string, apiModelId: string): boolean =>
  providerId === ZENTRIAI_PROVIDER_ID && apiModelId === ZENTRIAI_DEFAULT_MODEL_ID
