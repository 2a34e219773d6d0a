import type {
  LanguageModelV4Middleware,
  LanguageModelV4Source,
  LanguageModelV4StreamPart,
  LanguageModelV4Usage,
  SharedV4ProviderMetadata,
} from '@ai-sdk/provider'

import { foundSourcesOf } from '../../providers/request/foundSources'

const mapStream = (map: (part: LanguageModelV4StreamPart) => LanguageModelV4StreamPart) =>
  new TransformStream<LanguageModelV4StreamPart, LanguageModelV4StreamPart>({
    transform: (part, controller) => controller.enqueue(map(part)),
  })

/** Services that search by themselves name their sources beside the answer. */
export const foundSourcesMiddleware: LanguageModelV4Middleware = {
  specificationVersion: 'v4',
  wrapGenerate: async ({ doGenerate }) => {
    const result = await doGenerate()
    return { ...result, content: [...result.content, ...toSourceParts(result.providerMetadata)] }
  },
  wrapStream: async ({ doStream }) => {
    const result = await doStream()
    const stream = result.stream.pipeThrough(
      new TransformStream<LanguageModelV4StreamPart, LanguageModelV4StreamPart>({
        transform(part, controller) {
          const sources = part.type === 'finish' ? toSourceParts(part.providerMetadata) : []
          for (const source of sources) controller.enqueue(source)
          controller.enqueue(part)
        },
      }),
    )
    return { ...result, stream }
  },
}

const toSourceParts = (metadata: SharedV4ProviderMetadata | undefined): LanguageModelV4Source[] =>
  foundSourcesOf(metadata).map(({ url, title }) => ({
    type: 'source',
    sourceType: 'url',
    id: url,
    url,
    ...(title && { title }),
  }))

const REDACTED = '[REDACTED]'

/**
 * OpenRouter leaves a mark where a model kept its thoughts to itself, and its adapter takes an answer for whole that has
 * broken off.
 */
export const createOpenrouterReasoningMiddleware = (): LanguageModelV4Middleware => ({
  specificationVersion: 'v4',
  wrapGenerate: async ({ doGenerate }) => {
    const result = await doGenerate()
    const content = result.content.map((part) =>
      part.type === 'reasoning' ? { ...part, text: part.text.replace(REDACTED, '') } : part,
    )
    return { ...result, content }
  },
  wrapStream: async ({ doStream }) => {
    const result = await doStream()
    const stream = result.stream.pipeThrough(
      mapStream((part) => {
        if (part.type === 'reasoning-delta' && part.delta.includes(REDACTED))
          return { ...part, delta: part.delta.replace(REDACTED, '') }
        return part.type === 'finish' && part.finishReason.raw === undefined
          ? { ...part, finishReason: { ...part.finishReason, unified: 'interrupted' } }
          : part
      }),
    )
    return { ...result, stream }
  },
})

interface FlatUsage {
  inputTokens?: number
  outputTokens?: number
  cachedInputTokens?: number
  reasoningTokens?: number
}

/** The AI gateway counts in an older form. */
export const gatewayUsageNormalizeMiddleware: LanguageModelV4Middleware = {
  specificationVersion: 'v4',
  wrapStream: async ({ doStream }) => {
    const result = await doStream()
    const stream = result.stream.pipeThrough(
      mapStream((part) =>
        part.type === 'finish' && isFlat(part.usage)
          ? { ...part, usage: toStructuredUsage(part.usage) }
          : part,
      ),
    )
    return { ...result, stream }
  },
}

const isFlat = (usage: unknown): usage is FlatUsage =>
  typeof usage === 'object' &&
  usage !== null &&
  ['inputTokens', 'outputTokens'].every(
    (name) => typeof (usage as Record<string, unknown>)[name] !== 'object',
  )

function toStructuredUsage(usage: FlatUsage): LanguageModelV4Usage {
  const { inputTokens, outputTokens, cachedInputTokens, reasoningTokens } = usage
  const isKnown = inputTokens !== undefined && cachedInputTokens !== undefined
  return {
    inputTokens: {
      total: inputTokens,
      noCache: isKnown ? Math.max(0, inputTokens - cachedInputTokens) : undefined,
      cacheRead: cachedInputTokens,
      cacheWrite: undefined,
    },
    outputTokens: { total: outputTokens, text: undefined, reasoning: reasoningTokens },
  }
}
