import { isRecord, recordsOf } from '@shared/utils/isRecord'

import type { ProviderSettings } from '../providerSettings'
import { textsOf, toDataUrl } from './imageTexts'
import type { ImageSubmitInput, ImageSubmitResult, ImageTaskTransport } from './ImageTaskTransport'

/**
 * Servers on this computer that draw while the request waits. That may take many minutes; the application's own way out
 * allows for it.
 */

export const DEFAULT_OLLAMA_BASE_URL = 'http://localhost:11434/api'
const DEFAULT_OVMS_BASE_URL = 'http://localhost:8000'

const FAILED = 'Image generation failed'

export class OllamaTransport implements ImageTaskTransport {
  constructor(private readonly settings: Pick<ProviderSettings, 'baseURL' | 'headers' | 'fetch'>) {}

  async submit(input: ImageSubmitInput): Promise<ImageSubmitResult> {
    const { modelId: model, prompt = '', size, seed, providerParams, signal } = input
    const { baseURL = DEFAULT_OLLAMA_BASE_URL, headers, fetch: ask = fetch } = this.settings
    const [width, height] = size?.split('x').map(Number) ?? []
    const { steps } = providerParams
    const response = await ask(`${baseURL}/generate`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', ...headers },
      body: JSON.stringify({
        model,
        prompt,
        stream: false,
        ...(width && height && { width, height }),
        ...(typeof steps === 'number' && { steps }),
        ...(seed !== undefined && { options: { seed } }),
      }),
      signal,
    })
    const { error, image } = await readAnswer(response)
    if (!response.ok) throw new Error((typeof error === 'string' && error) || FAILED)
    return { imageUrls: textsOf([image]) }
  }
}

export class OvmsTransport implements ImageTaskTransport {
  constructor(private readonly settings: Pick<ProviderSettings, 'baseURL' | 'fetch'>) {}

  async submit(input: ImageSubmitInput): Promise<ImageSubmitResult> {
    const { modelId: model, prompt = '', size = '512x512', seed = 0, providerParams, signal } = input
    const { num_inference_steps: steps } = providerParams
    const { baseURL, fetch: ask = fetch } = this.settings
    const response = await ask(`${baseURL || DEFAULT_OVMS_BASE_URL}/images/generations`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({
        model,
        prompt,
        size,
        num_inference_steps: typeof steps === 'number' ? steps : 4,
        rng_seed: seed,
      }),
      signal,
    })
    const { error, data } = await readAnswer(response)
    if (!response.ok) {
      const message = isRecord(error) ? error['message'] : error
      throw new Error((typeof message === 'string' && message) || FAILED)
    }
    const items = recordsOf(data)
    const drawn = textsOf(items.map((item) => item['b64_json'])).map((base64) => toDataUrl(base64))
    return { imageUrls: drawn.length > 0 ? drawn : textsOf(items.map((item) => item['url'])) }
  }
}

async function readAnswer(response: Response): Promise<Record<string, unknown>> {
  const refusal = { error: `HTTP ${response.status}` }
  const answer: unknown = await response.json().catch((error: unknown) => {
    if (response.ok) throw error
    return refusal
  })
  return isRecord(answer) ? answer : refusal
}
