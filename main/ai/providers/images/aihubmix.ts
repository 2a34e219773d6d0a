import type { ImageModelV4File } from '@ai-sdk/provider'
import { isRecord, recordsOf } from '@shared/utils/isRecord'
import { withoutAbsent } from '@shared/utils/withoutAbsent'

import { findReason } from '../fetch/refusals'
import { fileToDataUrl, parseOpenAIImageResults, textsOf, toBlob } from './imageTexts'
import type {
  ImagePollOptions,
  ImageSubmitInput,
  ImageSubmitResult,
  ImageTaskTransport,
} from './ImageTaskTransport'
import type { ImageDialect, ImageModelConfig } from './JsonImageModel'
import { withServiceNames } from './parameterNames'
import { pollTask, TaskFailedError } from './pollTask'
import { askService } from './requests'

/** What AiHubMix passes on to makers whose models it doesn't serve as OpenAI does. */

/** Flux models that run as tasks. */
export const asyncFluxModels: readonly string[] = ['flux-2-flex', 'flux-2-pro', 'flux-kontext-max']

const POLL_INTERVAL_MS = 2_000

export class FluxTransport implements ImageTaskTransport {
  constructor(private readonly config: Pick<ImageModelConfig, 'url' | 'headers' | 'fetch'>) {}

  async submit(input: ImageSubmitInput): Promise<ImageSubmitResult> {
    const { modelId, prompt = '', size, seed, files = [], providerParams, signal } = input
    const [width, height] = size?.split('x').map(Number) ?? []
    const images = files.map((file, at) => [
      at ? `input_image_${at + 1}` : 'input_image',
      fileToDataUrl(file),
    ])
    const answer = await this.ask(`/models/bfl/${modelId}/predictions`, {
      body: {
        input: withoutAbsent({
          ...withServiceNames(providerParams),
          prompt,
          width,
          height,
          seed,
          ...Object.fromEntries(images),
        }),
      },
      signal,
    })
    const [task = answer] = recordsOf(answer['output'])
    const taskId = task['taskId'] ?? task['task_id'] ?? task['id']
    return typeof taskId === 'string' ? { taskId } : { imageUrls: readImages(answer) }
  }

  poll(taskId: string, { signal }: ImagePollOptions): Promise<string[]> {
    return pollTask({
      signal,
      pauseMs: () => POLL_INTERVAL_MS,
      query: async () => {
        const answer = await this.ask(`/tasks/${encodeURIComponent(taskId)}`, { signal })
        const status = String(answer['status']).toLowerCase()
        if (/fail|error|moderated|not found/.test(status))
          throw new TaskFailedError(findReason(answer) ?? String(answer['status']))
        const images = readImages(answer)
        return images.length > 0 || /ready|succe/.test(status) ? images : undefined
      },
    })
  }

  private ask(path: string, request: { body?: Record<string, unknown>; signal?: AbortSignal }) {
    const { url, headers, fetch } = this.config
    return askService(url({ path, modelId: '' }), {
      ...request,
      headers: withoutAbsent(headers()) as Record<string, string>,
      fetch,
    })
  }
}

const readImages = (answer: Record<string, unknown>): string[] => {
  const { output, result } = answer
  const sample = isRecord(result) ? result['sample'] : undefined
  const outputs = Array.isArray(output) ? output : [output]
  const urls = outputs.map((entry: unknown) => (isRecord(entry) ? (entry['url'] ?? entry['image']) : entry))
  return [...textsOf([sample, ...urls]), ...parseOpenAIImageResults(answer)]
}

export const isIdeogramModel = (modelId: string): boolean => /^(?:V_[123]|ideogram)/i.test(modelId)

export const ideogram: ImageDialect = {
  maxImagesPerCall: 8,
  path: (_modelId, { files }) => (files?.length ? '/ideogram/remix' : '/ideogram/generate'),
  build(modelId, { prompt = '', n, aspectRatio, seed, files = [], providerOptions }) {
    const bag = providerOptions['aihubmix'] ?? {}
    const { magicPromptOption: isMagic, negativePrompt, styleType, renderingSpeed, imageWeight } = bag
    const ratio = aspectRatio ?? bag['aspectRatio']
    const request = withoutAbsent({
      model: modelId,
      prompt,
      num_images: n,
      seed,
      aspect_ratio: typeof ratio === 'string' ? `ASPECT_${ratio.replace(':', '_')}` : undefined,
      magic_prompt_option: isMagic === undefined ? undefined : isMagic ? 'ON' : 'OFF',
      negative_prompt: negativePrompt,
      style_type: styleType,
      rendering_speed: renderingSpeed,
      image_weight: files.length > 0 ? imageWeight : undefined,
    })
    return files[0] ? toForm(files[0], request) : { image_request: request }
  },
  read: parseOpenAIImageResults,
}

async function toForm(file: ImageModelV4File, request: Record<string, unknown>): Promise<FormData> {
  const form = new FormData()
  form.append('image_request', JSON.stringify(request))
  form.append('image_file', await toBlob(file), 'image.png')
  return form
}
