import { type EmbeddingModelV4, NoSuchModelError } from '@ai-sdk/provider'
import { LOCAL_EMBEDDING_PROVIDER_ID } from '@shared/data/provider'

import { application } from '../../../core/application'
import { ProviderExtension } from './ProviderExtension'

const createLocalEmbeddingModel = (modelId: string): EmbeddingModelV4 => ({
  specificationVersion: 'v4',
  provider: LOCAL_EMBEDDING_PROVIDER_ID,
  modelId,
  maxEmbeddingsPerCall: 512,
  supportsParallelCalls: false,
  async doEmbed({ values, abortSignal }) {
    const vectors = await application.get('EmbeddingInferenceService').embed(values, abortSignal)
    return { embeddings: vectors.map((vector) => Array.from(vector)), warnings: [] }
  },
})

const refuse = (modelType: 'languageModel' | 'imageModel', what: string) => (modelId: string) => {
  const message = `local-embedding provider only supports text embeddings, not ${what}`
  throw new NoSuchModelError({ modelId, modelType, message })
}

/** The model that runs on this computer. */
export const LocalEmbeddingExtension = new ProviderExtension({
  name: LOCAL_EMBEDDING_PROVIDER_ID,
  create: async () => ({
    specificationVersion: 'v4' as const,
    embeddingModel: createLocalEmbeddingModel,
    textEmbeddingModel: createLocalEmbeddingModel,
    languageModel: refuse('languageModel', 'language models'),
    imageModel: refuse('imageModel', 'image models'),
  }),
})
