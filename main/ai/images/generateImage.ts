import type { ImageModelV4 } from '@ai-sdk/provider'
import { sourceSnapshotForAssistant } from '@shared/data/usage'
import { getErrorMessage } from '@shared/utils/errorMessage'
import { withoutAbsent } from '@shared/utils/withoutAbsent'
import { wrapImageModel } from 'ai'

import { loggerService } from '../../core/logger'
import type { DownloadedImage } from '../../web/downloadImage'
import { hideKeys } from '../core/hideKeys'
import { createExecutor, type ImageCall } from '../core/RuntimeExecutor'
import { traceRequests } from '../observability/traceModelCalls'
import { resolveEffectiveEndpoint } from '../providers/endpoints'
import { refuseFailures, tellReason } from '../providers/fetch/refusals'
import { resolveSdkConfig } from '../providers/sdkConfig'
import { getProviderAndModel, type RequestRecords } from '../requests/records'
import { createCaptureContext, createProviderCallHandler } from '../requests/usageRecording'
import { generateImageViaJob } from './generateImageViaJob'
import { acceptAnyImages } from './imageFetch'
import { findImageService } from './imageServices'
import type { ImageRequest, ImageResult } from './ImageRequest'
import { keepImage, loadImage } from './loadImage'
import { isPixelSize, splitParamValues, type StructuredValues, toRequestSize } from './paramValues'
import { buildVendorProviderOptions, DEFAULT_DIFFUSION_REGISTRATION, WIRE_REGISTRY } from './vendorOptions'

const logger = loggerService.withContext('AiService')

/** Makes pictures and keeps them as files; in a job where the service works in tasks, which may outlive a restart. */
export async function generateImage(request: ImageRequest): Promise<ImageResult> {
  const { assistantId, uniqueModelId, paramValues = {} } = request
  logger.info('generateImage started', { assistantId, uniqueModelId })
  const records = getProviderAndModel(request)
  const { structured, vendorBag } = splitParamValues(paramValues)
  return findImageService(records.provider, records.model)
    ? generateImageViaJob(request, records, structured, vendorBag)
    : generateDirectly(request, records, structured, vendorBag)
}

async function generateDirectly(
  request: ImageRequest,
  { provider, model, assistant }: RequestRecords,
  { n = 1, size, seed, aspectRatio }: StructuredValues,
  vendorBag: Record<string, unknown>,
): Promise<ImageResult> {
  const { prompt, inputImages: images, mask, paramValues = {}, cleanupPolicy, requestOptions } = request
  const signal = requestOptions?.signal
  const endpoint = resolveEffectiveEndpoint(provider, model)
  const { sdkConfig, credentialReceipt } = await resolveSdkConfig(provider, model, endpoint)
  const { providerId, providerOptionsKey, providerSettings: given, modelId } = traceRequests(sdkConfig)
  const providerSettings = { ...given, fetch: acceptAnyImages(refuseFailures(given.fetch)) }
  const registration = Object.hasOwn(WIRE_REGISTRY, providerId)
    ? WIRE_REGISTRY[providerId]!
    : { ...DEFAULT_DIFFUSION_REGISTRATION, key: providerOptionsKey.split('.')[0] }
  const providerOptions = buildVendorProviderOptions(providerId, paramValues, registration, vendorBag)
  const requestSize = toRequestSize(size)

  const executor = await createExecutor(providerId, providerSettings)
  const loaded = new LoadedImages(given.baseURL, signal)
  try {
    await executor.generateImage({
      model: loaded.wrap(await executor.resolveImageModel(modelId)),
      prompt: images ? { text: prompt, images, ...(mask && { mask }) } : prompt,
      n,
      // A call that broke off may have been paid for; whether to try again is the user's choice.
      maxRetries: 0,
      ...withoutAbsent({
        size: isPixelSize(requestSize) ? requestSize : undefined,
        aspectRatio: aspectRatio as ImageCall['aspectRatio'],
        seed,
        abortSignal: signal,
        providerOptions: Object.keys(providerOptions).length > 0 ? providerOptions : undefined,
      }),
      onProviderCall: createProviderCallHandler(
        createCaptureContext({
          provider,
          model,
          sdkModelId: modelId,
          credentialReceipt,
          source: sourceSnapshotForAssistant(assistant),
          messageRef: null,
        }),
      ),
    } as ImageCall)
  } catch (error) {
    if (loaded.images.length === 0) throw hideKeys(loaded.failure ?? tellReason(error), given)
    // One of several calls has failed; what the others made is there and paid for.
    logger.warn('Some images could not be generated', {
      uniqueModelId: model.id,
      error: getErrorMessage(error),
    })
  }
  return { files: await Promise.all(loaded.images.map((image) => keepImage(image, cleanupPolicy))) }
}

/** The SDK takes Base64 and bytes alone, and would ask a service again that has answered in another form. */
class LoadedImages {
  readonly images: DownloadedImage[] = []
  failure: Error | undefined

  constructor(
    private readonly apiHost: string | undefined,
    private readonly signal: AbortSignal | undefined,
  ) {}

  wrap = (model: ImageModelV4): ImageModelV4 =>
    wrapImageModel({
      model,
      middleware: {
        specificationVersion: 'v4',
        wrapGenerate: async ({ doGenerate }) => {
          const result = await doGenerate()
          const images = (await Promise.all(result.images.map((image) => this.load(image)))).flat()
          this.images.push(...images)
          return { ...result, images: images.map(({ bytes }) => bytes), isRetryable: false }
        },
      },
    })

  private async load(image: string | Uint8Array): Promise<DownloadedImage[]> {
    const { apiHost, signal } = this
    const text = typeof image === 'string' ? image : Buffer.from(image).toString('base64')
    try {
      return [await loadImage(text, { apiHost, signal })]
    } catch (error) {
      logger.warn('A generated image could not be fetched', { error: getErrorMessage(error) })
      this.failure = new Error(
        `The service made an image, but it could not be fetched: ${getErrorMessage(error)}`,
      )
      return []
    }
  }
}
