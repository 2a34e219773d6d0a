import { withoutTrailingSlashes } from '@shared/data/provider'
import { isRecord, recordsOf } from '@shared/utils/isRecord'
import { withoutAbsent } from '@shared/utils/withoutAbsent'

import type { ProviderSettings } from '../providerSettings'
import { fileToDataUrl, firstFile, textsOf } from './imageTexts'
import {
  type ImageModelDescriptor,
  type ImagePollOptions,
  type ImageSubmitInput,
  type ImageSubmitResult,
  type ImageTaskTransport,
} from './ImageTaskTransport'
import { pollTask, TaskFailedError } from './pollTask'
import { askService, authorize, type ServiceRequest } from './requests'

/** DashScope's image models. Each family takes its request in another form and answers in one of three. */

interface ImageRequestBody {
  model: string
  input: Record<string, unknown>
  parameters?: Record<string, unknown>
}

type ResultFamily = 'choices' | 'results' | 'image_url'

interface Family {
  models: readonly string[]
  build(input: ImageSubmitInput): Omit<ImageRequestBody, 'model'>
  results: ResultFamily
  /** Where the registry names no address. */
  endpoint: string
  isSync?: boolean
}

type Bag = Record<string, unknown>

const text = (value: unknown) => (typeof value === 'string' && value !== '' ? value : undefined)
const number = (value: unknown) => (typeof value === 'number' ? value : undefined)

/** "1024*1024", as the service writes it. */
export const resolveSizeParameter = (size: string | undefined, bag: Bag): string | undefined =>
  (size ?? text(bag['size']) ?? text(bag['imageResolution']) ?? text(bag['resolution']))?.replace('x', '*')

const countAndSeed = ({ n = 1, seed }: ImageSubmitInput) => ({
  n: n > 1 ? n : undefined,
  seed: number(seed),
})
const sizeCountAndSeed = (input: ImageSubmitInput) => ({
  size: resolveSizeParameter(input.size, input.providerParams),
  ...countAndSeed(input),
})
const words = ({ prompt, providerParams: bag }: ImageSubmitInput) => ({
  prompt: text(prompt),
  negative_prompt: text(bag['negativePrompt']),
})

const buildText2ImageBody: Family['build'] = (input) => ({
  input: words(input),
  parameters: {
    ...sizeCountAndSeed(input),
    prompt_extend: input.providerParams['promptExtend'],
    watermark: input.providerParams['addWatermark'],
  },
})

const buildChatLikeBody: Family['build'] = (input) => {
  const { prompt, files = [], providerParams: bag } = input
  const content = [
    ...(prompt ? [{ text: prompt }] : []),
    ...files.map((file) => ({ image: fileToDataUrl(file) })),
  ]
  return {
    input: { messages: [{ role: 'user', content }] },
    parameters: {
      ...sizeCountAndSeed(input),
      negative_prompt: text(bag['negativePrompt']),
      prompt_extend: bag['promptExtend'],
      thinking_mode: bag['thinkingMode'],
      enable_interleave: bag['enableInterleave'],
      watermark: bag['addWatermark'],
    },
  }
}

const buildWanxV1Body: Family['build'] = (input) => ({
  input: { ...words(input), ref_image: firstFile(input) },
  parameters: {
    ...sizeCountAndSeed(input),
    style: text(input.providerParams['style']),
    ref_strength: number(input.providerParams['refStrength']),
    ref_mode: text(input.providerParams['refMode']),
  },
})

const buildWan25I2IBody: Family['build'] = (input) => ({
  input: { ...words(input), images: input.files?.length ? input.files.map(fileToDataUrl) : undefined },
  parameters: {
    ...sizeCountAndSeed(input),
    prompt_extend: input.providerParams['promptExtend'],
    watermark: input.providerParams['addWatermark'],
  },
})

const buildQwenMtImageBody: Family['build'] = (input) => ({
  input: {
    image_url: firstFile(input),
    source_lang: text(input.providerParams['sourceLang']),
    target_lang: text(input.providerParams['targetLang']),
  },
})

const buildWanxImageEditBody: Family['build'] = (input) => {
  const { prompt, mask, providerParams: bag } = input
  return {
    input: {
      function: text(bag['function']),
      prompt: text(prompt),
      base_image_url: firstFile(input),
      mask_image_url: mask && fileToDataUrl(mask),
    },
    parameters: {
      ...countAndSeed(input),
      watermark: bag['addWatermark'],
      strength: number(bag['strength']),
      upscale_factor: number(bag['upscaleFactor']),
      top_scale: number(bag['topScale']),
      bottom_scale: number(bag['bottomScale']),
      left_scale: number(bag['leftScale']),
      right_scale: number(bag['rightScale']),
      is_sketch: bag['isSketch'],
    },
  }
}

const TEXT_TO_IMAGE = '/services/aigc/text2image/image-synthesis'
const IMAGE_TO_IMAGE = '/services/aigc/image2image/image-synthesis'

export const FAMILIES: readonly Family[] = [
  {
    models: [
      'z-image-turbo',
      'qwen-image-edit',
      'qwen-image-edit-plus',
      'qwen-image-edit-max',
      'qwen-image-max',
      'qwen-image-2.0',
      'qwen-image-2.0-pro',
      'wan2.6-t2i',
      'wan2.6-image',
      'wan2.7-image',
      'wan2.7-image-pro',
    ],
    build: buildChatLikeBody,
    results: 'choices',
    endpoint: '/services/aigc/multimodal-generation/generation',
    isSync: true,
  },
  {
    models: [
      'qwen-image',
      'qwen-image-plus',
      'wan2.5-t2i-preview',
      'wan2.2-t2i-plus',
      'wan2.2-t2i-flash',
      'wanx2.1-t2i-turbo',
      'wanx2.1-t2i-plus',
      'wanx2.0-t2i-turbo',
    ],
    build: buildText2ImageBody,
    results: 'results',
    endpoint: TEXT_TO_IMAGE,
  },
  { models: ['wanx-v1'], build: buildWanxV1Body, results: 'results', endpoint: TEXT_TO_IMAGE },
  {
    models: ['wan2.5-i2i-preview'],
    build: buildWan25I2IBody,
    results: 'results',
    endpoint: IMAGE_TO_IMAGE,
  },
  { models: ['qwen-mt-image'], build: buildQwenMtImageBody, results: 'image_url', endpoint: IMAGE_TO_IMAGE },
  {
    models: ['wanx2.1-imageedit'],
    build: buildWanxImageEditBody,
    results: 'results',
    endpoint: IMAGE_TO_IMAGE,
  },
]

function familyOf(id: string): Family {
  // Some have the day of their edition at the end.
  const name = id.replace(/-\d{4}-\d{2}-\d{2}$/, '')
  const family = FAMILIES.find(({ models }) => models.includes(name))
  if (!family) throw new Error(`Unsupported DashScope image model: ${id}`)
  return family
}

export function buildRequestBody(
  input: ImageSubmitInput,
  { id }: Pick<ImageModelDescriptor, 'id'>,
): ImageRequestBody {
  const { input: given, parameters: wishes = {} } = familyOf(id).build(input)
  const parameters = withoutAbsent(wishes)
  return {
    model: input.modelId,
    input: withoutAbsent(given),
    ...(Object.keys(parameters).length > 0 && { parameters }),
  }
}

export function extractImageUrls(output: unknown, family: ResultFamily): string[] {
  if (!isRecord(output)) return []
  if (family === 'image_url') return textsOf([output['image_url']])
  if (family === 'results') {
    return textsOf(recordsOf(output['results']).map((result) => text(result['url']) ?? result['image_url']))
  }
  const parts = recordsOf(output['choices']).flatMap(({ message }) =>
    recordsOf(isRecord(message) ? message['content'] : undefined),
  )
  return textsOf(parts.map((part) => part['image']))
}

// ---- the service ------------------------------------------------------------------------------------------

const POLL_INTERVAL_MS = 2_000
const PENDING: readonly unknown[] = ['PENDING', 'RUNNING', 'SUSPENDED', 'UNKNOWN']

export class DashScopeTransport implements ImageTaskTransport {
  constructor(private readonly settings: ProviderSettings) {}

  async submit(input: ImageSubmitInput): Promise<ImageSubmitResult> {
    const { modelDescriptor, modelId, signal } = input
    const id = modelDescriptor?.id ?? modelId
    const family = familyOf(id)
    const { endpoint, isSync = false } = modelDescriptor ?? family
    const output = await this.ask(endpoint, {
      body: { ...buildRequestBody(input, { id }) },
      headers: isSync ? {} : { 'X-DashScope-Async': 'enable' },
      signal,
    })
    const taskId = text(output['task_id'])
    return taskId && !isSync ? { taskId } : { imageUrls: extractImageUrls(output, family.results) }
  }

  poll(taskId: string, { signal }: ImagePollOptions): Promise<string[]> {
    return pollTask({
      signal,
      pauseMs: () => POLL_INTERVAL_MS,
      query: async () => {
        const output = await this.ask(`/tasks/${encodeURIComponent(taskId)}`, { signal })
        const status = output['task_status']
        if (status === 'SUCCEEDED') return RESULTS.flatMap((family) => extractImageUrls(output, family))
        if (PENDING.includes(status)) return undefined
        throw new TaskFailedError(text(output['message']))
      },
    })
  }

  async cancel(taskId: string): Promise<void> {
    await this.ask(`/tasks/${encodeURIComponent(taskId)}/cancel`, { method: 'POST' })
  }

  private async ask(path: string, request: ServiceRequest): Promise<Record<string, unknown>> {
    const { baseURL = '', fetch } = this.settings
    const headers = { ...authorize(this.settings, DASHSCOPE_KEY), ...request.headers }
    const { output } = await askService(getDashScopeTaskBaseURL(baseURL) + path, {
      ...request,
      headers,
      fetch,
    })
    return isRecord(output) ? output : {}
  }
}

export const DASHSCOPE_KEY = { variable: 'DASHSCOPE_API_KEY', service: 'DashScope' }
/** The answer to a task has one of them. */
const RESULTS: readonly ResultFamily[] = ['results', 'choices', 'image_url']

/** Chat, tasks and rerankings stand side by side: ".../compatible-mode/v1", ".../api/v1", ".../compatible-api/v1". */
const besideChat = (baseURL: string, path: string) =>
  withoutTrailingSlashes(baseURL).replace(/(?:\/(?:compatible-mode|compatible-api|api))?\/v\d+$/, '') + path
const getDashScopeTaskBaseURL = (baseURL: string): string => besideChat(baseURL, '/api/v1')
export const getDashScopeRerankBaseURL = (baseURL: string): string =>
  besideChat(baseURL, '/compatible-api/v1')
