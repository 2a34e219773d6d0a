import { Injectable } from '../core/lifecycle'
import { InferenceServiceBase } from './InferenceServiceBase'
import { localModelDownloads } from './LocalModelDownloadService'
import { getModelDir, LOCAL_MODELS } from './localModels'

/** Vectors of texts, made on this computer. */
@Injectable('EmbeddingInferenceService')
export class EmbeddingInferenceService extends InferenceServiceBase {
  constructor() {
    super('embedding')
  }

  async embed(texts: readonly string[], signal?: AbortSignal): Promise<number[][]> {
    if (texts.length === 0) return []
    await localModelDownloads.embedding.requireModel()
    const { embeddings } = await this.send({ type: 'embedding.embed', ...getModel(), texts }, { signal })
    if (!embeddings) throw new Error('inference worker returned an embed result without embeddings')
    const { numbers, width } = embeddings
    return texts.map((_, at) => copy(numbers, at * width, width))
  }

  /** As the model itself counts its input. */
  async countTokens(texts: readonly string[], signal?: AbortSignal): Promise<number[]> {
    if (texts.length === 0) return []
    await localModelDownloads.embedding.requireModel()
    const { tokenCounts } = await this.send(
      { type: 'embedding.countTokens', ...getModel(), texts },
      { signal },
    )
    if (!tokenCounts) throw new Error('inference worker returned a countTokens result without token counts')
    return tokenCounts
  }
}

/** `Array.from` takes several times as long, and there are a thousand numbers a text. */
function copy(numbers: Float32Array, start: number, length: number): number[] {
  const vector: number[] = []
  for (let at = start; at < start + length; at++) vector.push(numbers[at]!)
  return vector
}

const getModel = () => ({ modelDir: getModelDir('embedding'), dtype: LOCAL_MODELS.embedding.dtype })
