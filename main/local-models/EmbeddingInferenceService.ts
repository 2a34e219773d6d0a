import { Injectable } from '../core/lifecycle'
import { InferenceServiceBase } from './InferenceServiceBase'
import { localModelDownloads } from './LocalModelDownloadService'
import { getModelDir, LOCAL_MODELS } from './localModels'
import type { InferenceOrder, InferenceResult } from './worker/orders'

/** Vectors of texts, made on this computer. */
@Injectable('EmbeddingInferenceService')
export class EmbeddingInferenceService extends InferenceServiceBase {
  constructor() {
    super('embedding')
  }

  async embed(texts: readonly string[], signal?: AbortSignal): Promise<number[][]> {
    if (texts.length === 0) return []
    const { embeddings } = await this.ask({ type: 'embedding.embed', ...getModel(), texts }, signal)
    if (!embeddings) throw new Error('inference worker returned an embed result without embeddings')
    const { numbers, width } = embeddings
    return texts.map((_, at) => copy(numbers, at * width, width))
  }

  /** As the model itself counts its input. */
  async countTokens(texts: readonly string[], signal?: AbortSignal): Promise<number[]> {
    if (texts.length === 0) return []
    const { tokenCounts } = await this.ask({ type: 'embedding.countTokens', ...getModel(), texts }, signal)
    if (!tokenCounts) throw new Error('inference worker returned a countTokens result without token counts')
    return tokenCounts
  }

  private async ask(order: InferenceOrder, signal: AbortSignal | undefined): Promise<InferenceResult> {
    if (!this.hasModel) await localModelDownloads.embedding.requireModel()
    return this.send(order, { signal })
  }
}

/** `Array.from` takes fifteen times as long, and there are a thousand numbers a text. */
function copy(numbers: Float32Array, start: number, length: number): number[] {
  const vector: number[] = []
  vector.length = length // Its place in memory is taken once.
  for (let at = 0; at < length; at++) vector[at] = numbers[start + at]!
  return vector
}

const getModel = () => ({ modelDir: getModelDir('embedding'), dtype: LOCAL_MODELS.embedding.dtype })
