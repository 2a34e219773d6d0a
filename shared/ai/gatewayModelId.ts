import { isManagedZentriAiDefaultModel } from '../data/provider'

/** The name of a configured model at the application's own gateway: "openai:gpt-4o". The first colon separates. */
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

/** What the gateway may add to the names of models for Gemini's own programs. */
const GEMINI_GATEWAY_MODEL_SUFFIX = '@zentri'

export const stripGeminiGatewayModelSuffix = (model: string): string =>
  model.endsWith(GEMINI_GATEWAY_MODEL_SUFFIX) ? model.slice(0, -GEMINI_GATEWAY_MODEL_SUFFIX.length) : model
