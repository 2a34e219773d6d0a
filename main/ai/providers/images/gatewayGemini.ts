import type { ImageModelV4, JSONObject, LanguageModelV4, SharedV4Warning } from '@ai-sdk/provider'
import { convertToBase64 } from '@ai-sdk/provider-utils'
import { isRecord } from '@shared/utils/isRecord'

const GATEWAY_GOOGLE_IMAGE_PROVIDER = 'gateway.google'

export const isGatewayGeminiImageModel = (modelId: string): boolean =>
  /^google\/gemini-.*(?:image|nano-banana)/.test(modelId)

/** The AI gateway serves Gemini's image models as language models that answer with pictures. */
export const createGatewayGeminiImageModel = (model: LanguageModelV4, modelId: string): ImageModelV4 => ({
  specificationVersion: 'v4',
  provider: GATEWAY_GOOGLE_IMAGE_PROVIDER,
  modelId,
  maxImagesPerCall: 1,
  async doGenerate({
    prompt,
    n,
    size,
    aspectRatio,
    seed,
    files,
    mask,
    providerOptions,
    headers,
    abortSignal,
  }) {
    if (mask) throw new Error('Gemini image models do not support mask-based image editing.')
    const warnings: SharedV4Warning[] = []
    const warn = (feature: string, details: string) =>
      warnings.push({ type: 'unsupported', feature, details })
    if (n > 1) {
      warn('n', 'Gemini image models generate a single image per call. Extra images were not requested.')
    }
    if (size) warn('size', 'This model does not support `size`. Use `aspectRatio` instead.')

    const google: JSONObject = { ...providerOptions['google'], responseModalities: ['IMAGE'] }
    const given = isRecord(google['imageConfig']) ? (google['imageConfig'] as JSONObject) : {}
    const imageConfig = { ...given, ...(aspectRatio && { aspectRatio }) }
    if (Object.keys(imageConfig).length > 0) google['imageConfig'] = imageConfig

    const { content, response } = await model.doGenerate({
      prompt: [
        {
          role: 'user',
          content: [
            ...(prompt ? [{ type: 'text' as const, text: prompt }] : []),
            ...(files ?? []).map((file) =>
              file.type === 'url'
                ? {
                    type: 'file' as const,
                    data: { type: 'url' as const, url: new URL(file.url) },
                    mediaType: 'image/*',
                  }
                : {
                    type: 'file' as const,
                    data: {
                      type: 'data' as const,
                      data: typeof file.data === 'string' ? file.data : new Uint8Array(file.data),
                    },
                    mediaType: file.mediaType,
                  },
            ),
          ],
        },
      ],
      ...(seed !== undefined && { seed }),
      ...(headers && { headers }),
      ...(abortSignal && { abortSignal }),
      providerOptions: { ...providerOptions, google },
    })
    return {
      images: content.flatMap((part) =>
        part.type === 'file' && part.mediaType.startsWith('image/') && part.data.type === 'data'
          ? convertToBase64(part.data.data)
          : [],
      ),
      warnings,
      response: { timestamp: new Date(), modelId, headers: response?.headers ?? {} },
    }
  },
})
