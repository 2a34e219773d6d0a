import { Injectable } from '../core/lifecycle'
import { InferenceServiceBase } from './InferenceServiceBase'
import { localModelDownloads } from './LocalModelDownloadService'
import { getModelDir, LOCAL_MODELS } from './localModels'
import type { InferenceOrder, InferenceResult } from './worker/orders'

/** Vectors of texts, made on this computer. */
@Injectable('EmbeddingInferenceService')
export class EmbeddingInferenceService extends InferenceServiceBase {
  private readonly model = { modelDir: getModelDir('embedding'), dtype: LOCAL_MODELS.embedding.dtype }

  constructor() {
    super('embedding')
  }

  async embed(texts: readonly string[], signal?: AbortSignal): Promise<Float32Array[]> {
    if (texts.length === 0) return []
    const { embeddings } = await this.ask({ type: 'embedding.embed', ...this.model, texts }, signal)
    if (!embeddings) throw new Error('inference worker returned an embed result without embeddings')
    const { numbers, width } = embeddings
    return texts.map((_, at) => numbers.subarray(at * width, (at + 1) * width))
  }

  /** As the model itself counts its input. */
  async countTokens(texts: readonly string[], signal?: AbortSignal): Promise<number[]> {
    if (texts.length === 0) return []
    const { tokenCounts } = await this.ask({ type: 'embedding.countTokens', ...this.model, texts }, signal)
    if (!tokenCounts) throw new Error('inference worker returned a countTokens result without token counts')
    return tokenCounts
  }

  private async ask(order: InferenceOrder, signal: AbortSignal | undefined): Promise<InferenceResult> {
    if (!this.hasModel) await localModelDownloads.embedding.requireModel()
    return this.send(order, { signal })
  }
}
