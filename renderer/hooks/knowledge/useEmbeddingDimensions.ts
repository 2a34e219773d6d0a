import { LOCAL_EMBEDDING_DIMENSIONS, LOCAL_EMBEDDING_UNIQUE_MODEL_ID } from '@shared/data/localModel'
import { UniqueModelIdSchema } from '@shared/data/model'
import { useCallback } from 'react'

import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

import { logFailure } from '../logFailure'
import { useBusyAction } from './useBusyAction'

const logger = loggerService.withContext('useEmbeddingDimensions')

const EMBEDDING_DIMENSION_PROBE_TEXT = 'test'

/** Finds out how many dimensions the embeddings of a model have. Only the model knows, so a test word is embedded. */
async function fetchEmbeddingDimensions(modelId: string): Promise<number> {
  // The local model may still be downloading, but its dimensions are known.
  if (modelId === LOCAL_EMBEDDING_UNIQUE_MODEL_ID) return LOCAL_EMBEDDING_DIMENSIONS
  const probe = async () => {
    const uniqueModelId = UniqueModelIdSchema.parse(modelId)
    const values = [EMBEDDING_DIMENSION_PROBE_TEXT]
    const { embeddings } = await ipcApi.request('ai.embedding.embed_many', { uniqueModelId, values })
    const width = embeddings[0]?.length
    if (!width) throw new Error('The model answered without a vector')
    return width
  }
  return logFailure(logger, 'Failed to get embedding dimensions', { modelId }, probe())
}

export function useEmbeddingDimensions() {
  const { run, isBusy } = useBusyAction(fetchEmbeddingDimensions)
  const fetchDimensions = useCallback((modelId: string) => run(modelId), [run])
  return { fetchDimensions, isFetchingDimensions: isBusy }
}
