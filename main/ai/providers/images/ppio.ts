import { withoutTrailingSlashes } from '@shared/data/provider'
import { KnownError } from '@shared/errors/failureKinds'
import { isRecord, recordsOf } from '@shared/utils/isRecord'
import { withoutAbsent } from '@shared/utils/withoutAbsent'

import type { ProviderSettings } from '../providerSettings'
import { firstFile, textsOf } from './imageTexts'
import type {
  ImageModelDescriptor,
  ImagePollOptions,
  ImageSubmitInput,
  ImageSubmitResult,
  ImageTaskTransport,
} from './ImageTaskTransport'
import { pollTask, TaskFailedError } from './pollTask'
import { ServiceError } from './requests'

/** PPIO's image models: some answer at once, others as a task. Each wants its parameters in another form. */

const DEFAULT_PPIO_BASE_URL = 'https://api.ppinfra.com'

export class PpioApiError extends ServiceError {
  override readonly name = 'PpioApiError'

  constructor(statusCode: number, text: string) {
    super(`PPIO API error: ${statusCode} - ${text}`, statusCode)
  }
}

export class PpioTaskFailedError extends TaskFailedError {
  override readonly name = 'PpioTaskFailedError'
}

// ---- parameters -------------------------------------------------------------------------------------------

type Painting = Record<string, unknown> & { size?: string; ppioSeed?: number }
type BuildParams = (input: ImageSubmitInput, painting: Painting, mode: string) => Record<string, unknown>

const starred = (size = '1024*1024') => size.replace('x', '*')

const buildJimengParams: BuildParams = (_input, { usePreLlm = true, ppioSeed = -1, size, addWatermark }) => {
  const [width, height] = size?.split('x').map(Number) ?? []
  return {
    use_pre_llm: usePreLlm,
    seed: ppioSeed,
    ...(width && height && { width, height }),
    ...(addWatermark === true && { logo_info: { add_logo: true } }),
  }
}

const buildHunyuanParams: BuildParams = (_input, { size, ppioSeed = -1, addWatermark = false }) => ({
  size: starred(size),
  seed: ppioSeed,
  watermark: addWatermark,
})

const buildQwenTxt2ImgParams: BuildParams = (_input, { size, addWatermark = false }) => ({
  size: starred(size),
  watermark: addWatermark,
})

const buildQwenEditParams: BuildParams = (
  input,
  { ppioSeed = -1, outputFormat = 'jpeg', addWatermark = false },
) => ({
  image: firstFile(input),
  seed: ppioSeed,
  output_format: outputFormat,
  watermark: addWatermark,
})

const buildGlmParams: BuildParams = (_input, { size = '1280x1280', addWatermark = true }) => ({
  size,
  quality: 'hd',
  watermark_enabled: addWatermark,
})

const buildZImageParams: BuildParams = (_input, { size, ppioSeed = -1 }) => ({
  size: starred(size),
  seed: ppioSeed,
})
const buildZImageLoraParams: BuildParams = (...given) => ({ ...buildZImageParams(...given), loras: [] })

const buildSeedreamDrawParams: BuildParams = (_input, { size = '2048x2048', addWatermark = true }) => ({
  size,
  watermark: addWatermark,
  sequential_image_generation: 'disabled',
})

const buildSeedreamEditParams =
  (takesDataUrls: boolean): BuildParams =>
  (input, painting, mode) => {
    const image = firstFile(input)
    return {
      ...(takesDataUrls
        ? { images: image ? [image] : [] }
        : { image: image ? [image.replace(/^data:[^;,]*;base64,/, '')] : [] }),
      ...buildSeedreamDrawParams(input, painting, mode),
    }
  }

const buildSeedreamParams =
  (takesDataUrls = false): BuildParams =>
  (input, painting, mode) =>
    (mode === 'edit' ? buildSeedreamEditParams(takesDataUrls) : buildSeedreamDrawParams)(
      input,
      painting,
      mode,
    )

const BUILDERS: Partial<Record<string, BuildParams>> = {
  'jimeng-txt2img-v3.1': buildJimengParams,
  'jimeng-txt2img-v3.0': buildJimengParams,
  'hunyuan-image-3': buildHunyuanParams,
  'qwen-image-txt2img': buildQwenTxt2ImgParams,
  'qwen-image-edit': buildQwenEditParams,
  'qwen-image-edit-2509': buildQwenEditParams,
  'glm-image': buildGlmParams,
  'z-image-turbo': buildZImageParams,
  'z-image-turbo-lora': buildZImageLoraParams,
  'seedream-5.0-lite': buildSeedreamParams(),
  'seedream-4.5': buildSeedreamParams(),
  'seedream-4.0': buildSeedreamParams(true),
}

export function buildRequestParams(
  input: ImageSubmitInput,
  painting: Painting,
  { id, mode }: Pick<ImageModelDescriptor, 'id' | 'mode'>,
): Record<string, unknown> {
  const { prompt } = input
  const build = Object.hasOwn(BUILDERS, id) ? BUILDERS[id] : undefined
  return build ? withoutAbsent({ prompt, ...build(input, painting, mode) }) : prompt ? { prompt } : {}
}

/** Nothing when the answer has no pictures at all. */
export function extractSyncImageUrls(answer: unknown): string[] | undefined {
  const images = isRecord(answer) ? answer['images'] : undefined
  if (!Array.isArray(images)) return undefined
  return textsOf(
    images.map((image: unknown) => (isRecord(image) ? image['image_url'] || image['url'] : image)),
  )
}

// ---- the service ------------------------------------------------------------------------------------------

const SYNC_TIMEOUT_MS = 1_800_000
const TASK_TIMEOUT_MS = 120_000
const POLL_TIMEOUT_MS = 10_000
const MAX_POLLS = 120
const MAX_ERROR_TEXT = 500

interface TaskResult {
  task?: { status?: string; progress_percent?: number; reason?: string }
  images?: { image_url?: string }[]
}

interface PpioPollOptions extends ImagePollOptions {
  interval?: number
  maxAttempts?: number
}

export class PpioTransport implements ImageTaskTransport {
  constructor(private readonly settings: Pick<ProviderSettings, 'apiKey' | 'baseURL' | 'fetch'>) {}

  async submit(input: ImageSubmitInput): Promise<ImageSubmitResult> {
    const { modelDescriptor, modelId, size, seed, providerParams, signal } = input
    if (!modelDescriptor) throw new Error(`Unknown model: ${modelId}`)
    const painting = { ...withoutAbsent({ size, ppioSeed: seed }), ...withoutAbsent(providerParams) }
    const params = buildRequestParams(input, painting, modelDescriptor)
    const { endpoint, isSync } = modelDescriptor
    if (isSync)
      return { imageUrls: extractSyncImageUrls(await this.request(endpoint, params, 'POST', { signal })) }
    const answer = await this.request(endpoint, params, 'POST', { timeout: TASK_TIMEOUT_MS, signal })
    return { taskId: answer['task_id'] as string | undefined }
  }

  async poll(taskId: string, options: PpioPollOptions): Promise<string[]> {
    const { images } = await this.pollTaskResult(taskId, options)
    return textsOf(recordsOf(images).map((image) => image['image_url']))
  }

  pollTaskResult(taskId: string, options: PpioPollOptions): Promise<TaskResult> {
    const { interval, maxAttempts = MAX_POLLS, onProgress, signal } = options
    return pollTask({
      signal,
      maxAttempts,
      pauseMs: (elapsed) => interval ?? (elapsed < 60_000 ? 3_000 : 10_000),
      query: async () => {
        const result = await this.getTaskResult(taskId, POLL_TIMEOUT_MS, signal)
        const { status, progress_percent: percent, reason } = result.task ?? {}
        if (percent !== undefined) onProgress?.(percent)
        if (status === 'TASK_STATUS_FAILED') throw new PpioTaskFailedError(reason || undefined)
        return status === 'TASK_STATUS_SUCCEED' ? result : undefined
      },
    })
  }

  getTaskResult(taskId: string, timeout = TASK_TIMEOUT_MS, signal?: AbortSignal): Promise<TaskResult> {
    const path = `/v3/async/task-result?task_id=${encodeURIComponent(taskId)}`
    return this.request(path, undefined, 'GET', { timeout, signal })
  }

  async request(
    path: string,
    body?: Record<string, unknown>,
    method: 'GET' | 'POST' = 'POST',
    { timeout = SYNC_TIMEOUT_MS, signal }: { timeout?: number; signal?: AbortSignal } = {},
  ): Promise<Record<string, unknown>> {
    const { apiKey, baseURL, fetch: ask = fetch } = this.settings
    const limit = AbortSignal.timeout(timeout)
    try {
      const response = await ask((baseURL || DEFAULT_PPIO_BASE_URL) + path, {
        method,
        headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${apiKey}` },
        ...(method === 'POST' && { body: JSON.stringify(body) }),
        signal: signal ? AbortSignal.any([signal, limit]) : limit,
      })
      if (!response.ok) {
        const text = await response.text().catch(() => '')
        throw new PpioApiError(response.status, text.slice(0, MAX_ERROR_TEXT))
      }
      return (await response.json()) as Record<string, unknown>
    } catch (error) {
      if (signal?.aborted) throw new DOMException('PPIO API request aborted', 'AbortError')
      if (limit.aborted) throw new KnownError('too_slow', `PPIO does not answer within ${timeout / 1000} s`)
      throw error
    }
  }
}

/** The image models stand beside the OpenAI-like part of the service. */
export const buildPpioTransport = ({ baseURL = '', ...settings }: ProviderSettings): PpioTransport =>
  new PpioTransport({
    ...settings,
    baseURL: withoutTrailingSlashes(baseURL).replace(/\/v3(?:\/openai)?$/, ''),
  })
