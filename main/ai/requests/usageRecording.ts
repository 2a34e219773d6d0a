import type {
  LanguageModelV4Middleware,
  LanguageModelV4StreamPart,
  LanguageModelV4Usage,
} from '@ai-sdk/provider'
import { withoutAbsent } from '@shared/utils/withoutAbsent'
import { z } from 'zod'

import type { Model } from '@shared/data/model'
import type { CredentialReceipt, Provider } from '@shared/data/provider'
import {
  type AiUsageCaptureContext,
  type AiUsageMessageRef,
  type AiUsageSource,
  createAiUsageCaptureContext,
  type UsageCounts,
  type UsageInvocation,
  type UsageTimes,
} from '@shared/data/usage'

import { aiUsageRecordService } from '../../data/usage/AiUsageRecordService'
import { type AiPlugin, definePlugin } from '../core/plugins'
import type { ProviderCall } from '../core/RuntimeExecutor'

/** Every call of a model leaves a record of what it took; see AiUsageRecordService. */

export function createCaptureContext({
  provider,
  model,
  sdkModelId,
  credentialReceipt,
  source,
  messageRef,
}: {
  provider: Provider
  model: Model
  sdkModelId: string
  credentialReceipt: CredentialReceipt
  source: AiUsageSource | null
  messageRef: AiUsageMessageRef | null
}): AiUsageCaptureContext {
  return createAiUsageCaptureContext({
    providerId: provider.id,
    providerName: provider.name,
    modelId: sdkModelId,
    modelName: model.name,
    pricing: model.pricing,
    trustProviderReportedCost: provider.apiFeatures.reportsActualCost,
    reportedCostCurrency: provider.reportedCostCurrency,
    credentialReceipt,
    source,
    messageRef,
  })
}

/** For calls of images, embeddings and rerankings, which report themselves. */
export const createProviderCallHandler =
  (context: AiUsageCaptureContext) =>
  ({ requestId, modality, usage, imageCount, metrics, completedAt }: ProviderCall): void =>
    aiUsageRecordService.recordInvocation({
      requestId,
      context,
      modality,
      ...(usage && { usage: countsOf(modality, usage) }),
      ...(modality === 'image' && { imageCount }),
      metrics,
      completedAt,
    })

function countsOf(
  modality: ProviderCall['modality'],
  usage: NonNullable<ProviderCall['usage']>,
): UsageCounts {
  const { tokens, inputTokens, outputTokens, totalTokens } = usage
  return withoutAbsent(
    modality === 'embedding'
      ? { inputTokens: tokens, totalTokens: tokens }
      : { inputTokens, outputTokens, totalTokens },
  )
}

/** For calls of language models, those of a tool loop each by itself. */
export const createAiUsagePlugin = (context: AiUsageCaptureContext): AiPlugin =>
  definePlugin({
    name: 'ai-usage',
    configureContext: ({ middlewares }) => {
      middlewares.push(createLanguageUsageMiddleware(context))
    },
  })

function createLanguageUsageMiddleware(context: AiUsageCaptureContext): LanguageModelV4Middleware {
  const newRequestId = () => `ai-sdk:${context.providerId}:${crypto.randomUUID()}`
  return {
    specificationVersion: 'v4',

    wrapGenerate: async ({ doGenerate }) => {
      const requestId = newRequestId()
      const start = performance.now()
      const result = await doGenerate()
      const metrics = { timeCompletionMs: millisecondsSince(start) }
      recordLanguageInvocation(context, requestId, result.usage, metrics, Date.now())
      return result
    },

    wrapStream: async ({ doStream }) => {
      const requestId = newRequestId()
      const clock = new StreamClock()
      const result = await doStream()
      let isRecorded = false
      const stream = result.stream.pipeThrough(
        new TransformStream<LanguageModelV4StreamPart, LanguageModelV4StreamPart>({
          transform(part, controller) {
            clock.see(part)
            if (part.type === 'finish' && !isRecorded) {
              isRecorded = true
              recordLanguageInvocation(context, requestId, part.usage, clock.times(), Date.now())
            }
            controller.enqueue(part)
          },
        }),
      )
      return { ...result, stream }
    },
  }
}

const millisecondsSince = (start: number, end = performance.now()) => Math.max(0, Math.round(end - start))

const ANSWER_PARTS: ReadonlySet<string> = new Set([
  'text-delta',
  'tool-input-start',
  'tool-input-delta',
  'tool-call',
  'file',
])
const THINKING_PARTS: ReadonlySet<string> = new Set(['reasoning-start', 'reasoning-delta'])

/** When an answer began, and how long it was thought about. */
class StreamClock {
  private readonly start = performance.now()
  private firstToken: number | undefined
  private thinkingStart: number | undefined
  private thinkingMs: number | undefined

  see({ type }: LanguageModelV4StreamPart): void {
    const isAnswer = ANSWER_PARTS.has(type)
    const isThinking = THINKING_PARTS.has(type)
    // The service counts thoughts among the tokens of an answer, so its speed is measured from the first of them.
    if (isAnswer || isThinking) this.firstToken ??= performance.now()
    if (isThinking) this.thinkingStart ??= performance.now()
    if (this.thinkingStart !== undefined && (isAnswer || type === 'finish')) {
      this.thinkingMs ??= millisecondsSince(this.thinkingStart)
    }
  }

  times(): UsageTimes {
    return withoutAbsent({
      timeFirstTokenMs:
        this.firstToken === undefined ? undefined : millisecondsSince(this.start, this.firstToken),
      timeCompletionMs: millisecondsSince(this.start),
      timeThinkingMs: this.thinkingMs,
    })
  }
}

function recordLanguageInvocation(
  context: AiUsageCaptureContext,
  requestId: string,
  usage: LanguageModelV4Usage,
  metrics: UsageTimes,
  completedAt: number,
): void {
  const providerCost = extractProviderCostWithCurrency(usage.raw, context.reportedCostCurrency)
  aiUsageRecordService.recordInvocation({
    requestId,
    context,
    modality: 'language',
    usage: usageToRecord(usage),
    ...(providerCost && { providerCost }),
    metrics,
    completedAt,
  })
}

function usageToRecord({ inputTokens, outputTokens }: LanguageModelV4Usage): UsageCounts {
  const isCounted = inputTokens.total !== undefined || outputTokens.total !== undefined
  return withoutAbsent({
    inputTokens: inputTokens.total,
    outputTokens: outputTokens.total,
    totalTokens: isCounted ? (inputTokens.total ?? 0) + (outputTokens.total ?? 0) : undefined,
    reasoningTokens: outputTokens.reasoning,
    noCacheTokens: inputTokens.noCache,
    cacheReadTokens: inputTokens.cacheRead,
    cacheWriteTokens: inputTokens.cacheWrite,
  })
}

const ProviderCostSchema = z.looseObject({ cost: z.number() })
const ProviderCostWithCurrencySchema = ProviderCostSchema.extend({ currency: z.string().min(1) })

/** What the service says the call cost. A bare amount counts in the currency that the provider is known to use. */
export function extractProviderCostWithCurrency(
  raw: unknown,
  reportedCostCurrency: string | null,
): UsageInvocation['providerCost'] {
  const places = [raw, (raw as { usage?: unknown } | undefined)?.usage].filter(
    (place) => typeof place === 'object' && place !== null,
  )
  // What stands outside wins.
  const place = places.find((candidate) => 'cost' in candidate!)
  const withCurrency = ProviderCostWithCurrencySchema.safeParse(place)
  if (withCurrency.success) return { amount: withCurrency.data.cost, currency: withCurrency.data.currency }
  if (!reportedCostCurrency || places.some((candidate) => 'currency' in candidate!)) return undefined
  const amount = ProviderCostSchema.safeParse(place)
  return amount.success ? { amount: amount.data.cost, currency: reportedCostCurrency } : undefined
}
