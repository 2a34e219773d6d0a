import { isManagedZentriAiDefaultModel } from '../data/provider'

/** Model id at the application's own gateway, as in "openai:gpt-4o". It is split at the first colon. */
export function formatGatewayModelId(providerId: string, apiModelId: string): string {
  if (providerId.includes(':')) {
    throw new Error(
      `Provider id "${providerId}" contains ":" and cannot be addressed through the API gateway`,
    )
  }
  if (isManagedZentriAiDefaultModel(providerId, apiModelId)) {
    throw new Error('ZentriAI managed default model is not available through the API gateway')
  }
  return `${providerId}:${apiModelId}`
}

/** Suffix of model names in requests that come from Gemini's own programs. */
const GEMINI_GATEWAY_MODEL_SUFFIX = '@zentri'

export const stripGeminiGatewayModelSuffix = (model: string): string =>
  model.endsWith(GEMINI_GATEWAY_MODEL_SUFFIX) ? model.slice(0, -GEMINI_GATEWAY_MODEL_SUFFIX.length) : model
