import type {
  LanguageModelV4Content,
  LanguageModelV4GenerateResult,
  LanguageModelV4Middleware,
  LanguageModelV4StreamPart,
} from '@ai-sdk/provider'

import { findReason } from '../../providers/fetch/refusals'

/** For services whose models answer in pieces alone: whoever wants the answer in one gets them put together. */
export const streamedOnlyMiddleware: LanguageModelV4Middleware = {
  specificationVersion: 'v4',
  wrapGenerate: async ({ doStream }) => {
    const { stream, request, response } = await doStream()
    return { ...(await collect(stream)), request, response }
  },
}

async function collect(
  stream: ReadableStream<LanguageModelV4StreamPart>,
): Promise<LanguageModelV4GenerateResult> {
  const content: LanguageModelV4Content[] = []
  const texts = new Map<string, { type: 'text' | 'reasoning'; text: string }>()
  const warnings: LanguageModelV4GenerateResult['warnings'] = []
  let end: Extract<LanguageModelV4StreamPart, { type: 'finish' }> | undefined
  for await (const part of stream) {
    switch (part.type) {
      case 'text-start':
      case 'reasoning-start': {
        const text = { type: part.type === 'text-start' ? 'text' : 'reasoning', text: '' } as const
        texts.set(part.id, text)
        content.push(text)
        break
      }
      case 'text-delta':
      case 'reasoning-delta':
        texts.get(part.id)!.text += part.delta
        break
      case 'tool-call':
      case 'source':
      case 'file':
        content.push(part)
        break
      case 'stream-start':
        warnings.push(...part.warnings)
        break
      case 'error':
        throw part.error instanceof Error ? part.error : new Error(findReason(part.error))
      case 'finish':
        end = part
    }
  }
  const { finishReason, usage, providerMetadata } = end!
  return { content, finishReason, usage, providerMetadata, warnings }
}
