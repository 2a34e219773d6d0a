import type { ImageModelV4, ImageModelV4CallOptions } from '@ai-sdk/provider'
import { isRecord, recordsOf } from '@shared/utils/isRecord'
import { withoutAbsent } from '@shared/utils/withoutAbsent'
import { z } from 'zod'

import type { ProviderSettings } from '../providerSettings'
import { fileToDataUrl, parseOpenAIImageResults, textsOf, toDataUrl } from './imageTexts'
import { createJsonImageModel, type ImageDialect } from './JsonImageModel'
import { toServiceName } from './parameterNames'

/** Services whose image models answer at once, each in words of its own. */

type Bag = Record<string, unknown>
const bagOf = ({ providerOptions }: Partial<ImageModelV4CallOptions>, name: string): Bag =>
  providerOptions?.[name] ?? {}
const urlsOf = ({ files }: Partial<ImageModelV4CallOptions>): string[] => (files ?? []).map(fileToDataUrl)
const isGiven = (value: unknown) => value !== undefined && value !== null && value !== ''

// ---- MiniMax ----------------------------------------------------------------------------------------------

export const minimax: ImageDialect = {
  maxImagesPerCall: 9,
  path: () => '/image_generation',
  build(model, options) {
    const { prompt = '', n, size, aspectRatio, seed } = options
    const [width, height] = size?.split('x').map(Number) ?? []
    const { aigc_watermark, prompt_optimizer, response_format } = bagOf(options, 'minimax')
    const references = urlsOf(options).map((url) => ({ type: 'character', image_file: url }))
    const wishes = { aigc_watermark, prompt_optimizer, response_format }
    return withoutAbsent({
      model,
      prompt,
      n,
      width,
      height,
      aspect_ratio: aspectRatio,
      seed,
      subject_reference: references.length > 0 ? references : undefined,
      ...Object.fromEntries(Object.entries(wishes).filter(([, value]) => isGiven(value))),
    })
  },
  read(answer) {
    const data = isRecord(answer) ? answer['data'] : undefined
    const { image_urls: urls, image_base64: base64 } = isRecord(data) ? data : {}
    return textsOf([urls, base64].flatMap((list) => (Array.isArray(list) ? list : [])))
  },
  findFailure(answer) {
    const result = isRecord(answer) ? answer['base_resp'] : undefined
    const { status_code: code, status_msg: message } = isRecord(result) ? result : {}
    return code ? (message as string) || `MiniMax error ${String(code)}` : undefined
  },
}

// ---- SiliconFlow ------------------------------------------------------------------------------------------

export const silicon: ImageDialect = {
  maxImagesPerCall: 4,
  path: () => '/images/generations',
  build(model, options) {
    const { prompt = '', n, size, seed } = options
    const [image, image2, image3] = urlsOf(options)
    return withoutAbsent({
      ...bagOf(options, 'silicon'),
      model,
      prompt,
      image_size: size,
      batch_size: n > 1 ? n : undefined,
      seed,
      image,
      image2,
      image3,
    })
  },
  read: (answer) => {
    const urls = textsOf(recordsOf(isRecord(answer) ? answer['images'] : undefined).map(({ url }) => url))
    return urls.length > 0 ? urls : parseOpenAIImageResults(answer)
  },
}

// ---- Doubao's Seedream ------------------------------------------------------------------------------------

const kept = <Schema extends z.ZodType>(schema: Schema) => schema.optional().catch(undefined)

export const DoubaoParamsSchema = z.object({
  size: kept(z.enum(['1K', '2K', '4K', 'auto'])),
  n: kept(z.int().min(1).max(15)),
  seed: kept(z.int().min(-1).max(2147483647)),
  watermark: kept(z.boolean()),
  sequentialImageGeneration: kept(z.enum(['auto', 'disabled'])),
  maxImages: kept(z.int().min(1).max(15)),
  responseFormat: z.enum(['url', 'base64_json']).catch('url'),
})

export function buildDoubaoBody(
  model: string,
  options: Partial<ImageModelV4CallOptions>,
  bagName = 'aihubmix',
): Record<string, unknown> {
  const bag = bagOf(options, bagName)
  // Some ways here bring the catalogue's names, others those of services.
  const find = (name: string) => bag[name] ?? bag[toServiceName(name)]
  const {
    size,
    n = 1,
    seed,
    watermark,
    sequentialImageGeneration,
    maxImages,
    responseFormat,
  } = DoubaoParamsSchema.parse({
    size: options.size ?? find('imageResolution'),
    n: options.n,
    seed: options.seed ?? bag['seed'],
    watermark: find('addWatermark'),
    sequentialImageGeneration: find('sequentialImageGeneration'),
    maxImages: find('maxImages'),
    responseFormat: find('responseFormat'),
  })
  const images = urlsOf(options)
  return withoutAbsent({
    model,
    prompt: options.prompt ?? '',
    response_format: responseFormat,
    size: size === 'auto' ? undefined : size,
    n: n > 1 ? n : undefined,
    seed,
    watermark,
    sequential_image_generation: sequentialImageGeneration,
    sequential_image_generation_options:
      sequentialImageGeneration && maxImages ? { max_images: maxImages } : undefined,
    image: images.length > 1 ? images : images[0],
  })
}

/** They take pictures to edit where other models take a prompt alone. Undefined: another maker's model. */
export function createDoubaoImageModel(
  modelId: string,
  { name = '', baseURL = '', apiKey, headers, fetch }: ProviderSettings,
): ImageModelV4 | undefined {
  if (!/seedream|seededit/i.test(modelId)) return undefined
  const config = {
    provider: `${name}.image`,
    url: ({ path }: { path: string }) => baseURL + path,
    headers: () => ({ ...(apiKey && { Authorization: `Bearer ${apiKey}` }), ...headers }),
    fetch,
  }
  return createJsonImageModel(modelId, config, {
    maxImagesPerCall: 15,
    path: () => '/images/generations',
    build: (model, options) => buildDoubaoBody(model, options, name),
    read: parseOpenAIImageResults,
  })
}

// ---- Google's Imagen --------------------------------------------------------------------------------------

export const isImagenModel = (modelId: string): boolean => /^(?:google\/)?imagen/.test(modelId)

/** The SDK speaks to Gemini's image models alone. */
export const createImagenModel = (
  modelId: string,
  { name = 'google', baseURL = '', apiKey = '', headers, fetch }: ProviderSettings,
): ImageModelV4 => {
  const config = {
    provider: name,
    url: ({ path }: { path: string }) => baseURL + path,
    headers: () => ({ 'x-goog-api-key': apiKey, ...headers }),
    fetch,
  }
  return createJsonImageModel(modelId, config, imagen)
}

const imagen: ImageDialect = {
  maxImagesPerCall: 4,
  path: (modelId) => `/models/${modelId}:predict`,
  build: (_model, options) => {
    const { prompt = '', n: sampleCount, aspectRatio } = options
    const { personGeneration } = bagOf(options, 'google')
    return {
      instances: [{ prompt }],
      parameters: withoutAbsent({ sampleCount, aspectRatio, personGeneration }),
    }
  },
  read: (answer) =>
    recordsOf(isRecord(answer) ? answer['predictions'] : undefined).flatMap(
      ({ bytesBase64Encoded: base64, mimeType }) =>
        typeof base64 === 'string' ? toDataUrl(base64, mimeType as string | undefined) : [],
    ),
}
