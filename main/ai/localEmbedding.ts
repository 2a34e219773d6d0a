import { getRawModelId } from '@shared/data/model'
import {
  type AiUsageCaptureContext,
  createAiUsageCaptureContext,
  type UsageInvocation,
} from '@shared/data/usage'

import { application } from '../core/application'
import { loggerService } from '../core/logger'
import { aiUsageRecordService } from '../data/usage/AiUsageRecordService'
import type { EmbeddingRequest } from './requests/AiRequest'
import { getProviderAndModel } from './requests/records'

const logger = loggerService.withContext('AiService')

const TOGETHER_MS = 100

/**
 * Calls of the embedding model of this computer. It has no address, no key and no limits, so they need nothing of the
 * model SDK. Hundreds can come in a second while documents are indexed: those of a moment are described once, and
 * recorded together.
 */
export class LocalEmbedding {
  private context: AiUsageCaptureContext | undefined
  private readonly calls: UsageInvocation[] = []
  private timer: NodeJS.Timeout | undefined

  async embedMany(request: EmbeddingRequest) {
    const { values, requestOptions } = request
    const context = (this.context ??= describeCalls(request))
    const start = performance.now()
    try {
      const inference = application.get('EmbeddingInferenceService')
      const embeddings = await inference.embed(values, requestOptions?.signal)
      this.calls.push({
        requestId: `ai-core:embedding:${crypto.randomUUID()}`,
        context,
        modality: 'embedding',
        metrics: { timeCompletionMs: Math.round(performance.now() - start) },
        completedAt: Date.now(),
      })
      return { embeddings, usage: { tokens: Number.NaN } } // As the SDK says that nobody has counted.
    } finally {
      this.timer ??= setTimeout(this.record, TOGETHER_MS)
    }
  }

  /** Writes down the calls so far. */
  record = (): void => {
    clearTimeout(this.timer)
    this.timer = undefined
    this.context = undefined
    aiUsageRecordService.recordInvocations(this.calls.splice(0))
  }
}

function describeCalls(request: EmbeddingRequest): AiUsageCaptureContext {
  const { assistantId, values } = request
  logger.info('embedMany started', { assistantId, count: values.length })
  const { provider, model } = getProviderAndModel(request)
  return createAiUsageCaptureContext({
    providerId: provider.id,
    providerName: provider.name,
    modelId: getRawModelId(model),
    modelName: model.name,
    pricing: model.pricing,
  })
}
