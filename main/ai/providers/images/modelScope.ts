import { withoutTrailingSlashes } from '@shared/data/provider'
import { isRecord } from '@shared/utils/isRecord'
import { withoutAbsent } from '@shared/utils/withoutAbsent'

import type { ProviderSettings } from '../providerSettings'
import { fileToDataUrl, parseOpenAIImageResults, textsOf } from './imageTexts'
import type {
  ImagePollOptions,
  ImageSubmitInput,
  ImageSubmitResult,
  ImageTaskTransport,
} from './ImageTaskTransport'
import { withServiceNames } from './parameterNames'
import { pollTask, TaskFailedError } from './pollTask'
import { askService, authorize, type ServiceRequest } from './requests'

const POLL_INTERVAL_MS = 3_000
const MODELSCOPE_KEY = { variable: 'MODELSCOPE_API_KEY', service: 'ModelScope' }

/** ModelScope's image models, which run as tasks beside its OpenAI-like API. */
export class ModelScopeTransport implements ImageTaskTransport {
  constructor(private readonly settings: ProviderSettings) {}

  async submit(input: ImageSubmitInput): Promise<ImageSubmitResult> {
    const { modelId: model, prompt = '', n = 1, size, seed, files = [], providerParams, signal } = input
    const images = files.map(fileToDataUrl)
    const answer = await this.ask('/images/generations', {
      headers: { 'X-ModelScope-Async-Mode': 'true' },
      body: withoutAbsent({
        ...withServiceNames(providerParams),
        model,
        prompt,
        n: n > 1 ? n : undefined,
        size,
        seed,
        image_url: images.length > 1 ? images : images[0],
      }),
      signal,
    })
    const { task_id: taskId } = answer
    return typeof taskId === 'string' ? { taskId } : { imageUrls: parseOpenAIImageResults(answer) }
  }

  poll(taskId: string, { signal }: ImagePollOptions): Promise<string[]> {
    return pollTask({
      signal,
      pauseMs: () => POLL_INTERVAL_MS,
      query: async () => {
        const answer = await this.ask(`/tasks/${encodeURIComponent(taskId)}`, {
          headers: { 'X-ModelScope-Task-Type': 'image_generation' },
          signal,
        })
        const { task_status: status, output_images: images, errors } = answer
        if (status === 'SUCCEED') return textsOf(Array.isArray(images) ? images : [])
        if (status !== 'FAILED') return undefined
        const reason = isRecord(errors) ? errors['message'] : undefined
        throw new TaskFailedError(typeof reason === 'string' ? reason : undefined)
      },
    })
  }

  private ask(path: string, request: ServiceRequest): Promise<Record<string, unknown>> {
    const { baseURL = '', fetch } = this.settings
    const headers = { ...authorize(this.settings, MODELSCOPE_KEY), ...request.headers }
    return askService(withoutTrailingSlashes(baseURL) + path, { ...request, headers, fetch })
  }
}
