import type { EmbeddingModelV4, ProviderV4 } from '@ai-sdk/provider'
import { combineHeaders, createJsonResponseHandler, postJsonToApi } from '@ai-sdk/provider-utils'
import { z } from 'zod'

import { createImageGenerationModel } from '../images/ImageTaskTransport'
import { DEFAULT_OLLAMA_BASE_URL, OllamaTransport } from '../images/localServers'
import type { ProviderSettings } from '../providerSettings'
import { failedResponseHandler, OllamaLanguageModel } from './OllamaLanguageModel'

/** Ollama over its own API, which tells thinking from text and loads models as its server is set up to. */
export function createOllama({
  baseURL = DEFAULT_OLLAMA_BASE_URL,
  headers,
  fetch,
}: ProviderSettings): ProviderV4 {
  const connection = { baseURL, headers, fetch }
  const transport = new OllamaTransport(connection)
  return {
    specificationVersion: 'v4',
    languageModel: (modelId) => new OllamaLanguageModel(modelId, connection),
    embeddingModel: (modelId) => createEmbeddingModel(modelId, connection),
    imageModel: (modelId) => createImageGenerationModel(modelId, { provider: 'ollama', transport }),
  }
}

export type Connection = Pick<ProviderSettings, 'headers' | 'fetch'> & { baseURL: string }

const EmbedResponseSchema = z.object({
  embeddings: z.array(z.array(z.number())),
  prompt_eval_count: z.number().nullish(),
})

const createEmbeddingModel = (
  modelId: string,
  { baseURL, headers, fetch }: Connection,
): EmbeddingModelV4 => ({
  specificationVersion: 'v4',
  provider: 'ollama.embedding',
  modelId,
  maxEmbeddingsPerCall: 512,
  supportsParallelCalls: false,
  async doEmbed({ values, headers: callHeaders, abortSignal, providerOptions }) {
    const { value, responseHeaders, rawValue } = await postJsonToApi({
      url: `${baseURL}/embed`,
      headers: combineHeaders(headers, callHeaders),
      body: { model: modelId, input: values, ...providerOptions?.['ollama'] },
      successfulResponseHandler: createJsonResponseHandler(EmbedResponseSchema),
      failedResponseHandler,
      abortSignal,
      fetch,
    })
    return {
      embeddings: value.embeddings,
      usage: value.prompt_eval_count ? { tokens: value.prompt_eval_count } : undefined,
      response: { headers: responseHeaders, body: rawValue },
      warnings: [],
    }
  },
})
