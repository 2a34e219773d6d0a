import { withoutTrailingSlashes } from '@shared/data/provider'
import { withoutAbsent } from '@shared/utils/withoutAbsent'

import type { ProviderSettings } from '../providerSettings'
import { fileToDataUrl, parseOpenAIImageResults, parseResponsesApiOutput, toBlob } from './imageTexts'
import type { ImageSubmitInput, ImageSubmitResult, ImageTaskTransport } from './ImageTaskTransport'
import { withServiceNames } from './parameterNames'
import { askService } from './requests'

/**
 * DMXAPI passes pictures on to many makers. Most are asked at OpenAI's addresses; those whose address in the registry
 * ends in "/responses" get a conversation.
 */
class DmxapiTransport implements ImageTaskTransport {
  constructor(private readonly settings: ProviderSettings) {}

  async submit(input: ImageSubmitInput): Promise<ImageSubmitResult> {
    const { modelDescriptor, files = [], signal } = input
    const { baseURL = '', apiKey = '', headers, fetch } = this.settings
    const isConversation = modelDescriptor?.endpoint.endsWith('/responses') ?? false
    const path =
      modelDescriptor?.endpoint ?? (files.length > 0 ? '/v1/images/edits' : '/v1/images/generations')
    const answer = await askService(baseURL + path, {
      headers: { Authorization: `Bearer ${apiKey}`, ...headers },
      body: isConversation ? toConversation(input) : files.length > 0 ? await toForm(input) : toBody(input),
      fetch,
      signal,
    })
    return { imageUrls: [...parseOpenAIImageResults(answer), ...parseResponsesApiOutput(answer)] }
  }
}

const toBody = ({ modelId: model, prompt = '', n, size, seed, providerParams }: ImageSubmitInput) =>
  withoutAbsent({ ...withServiceNames(providerParams), model, prompt, n, size, seed })

const toConversation = (input: ImageSubmitInput) => {
  const { prompt, ...body } = toBody(input)
  const images = (input.files ?? []).map((file) => ({ type: 'input_image', image_url: fileToDataUrl(file) }))
  const content = [...(prompt ? [{ type: 'input_text', text: prompt }] : []), ...images]
  return { ...body, input: [{ role: 'user', content }] }
}

async function toForm(input: ImageSubmitInput): Promise<FormData> {
  const { files = [], mask } = input
  const form = new FormData()
  for (const [name, value] of Object.entries(toBody(input))) form.append(name, String(value))
  const field = files.length > 1 ? 'image[]' : 'image'
  for (const [at, file] of files.entries()) form.append(field, await toBlob(file), `image-${at + 1}.png`)
  if (mask) form.append('mask', await toBlob(mask), 'mask.png')
  return form
}

export function buildDmxapiTransport(settings: ProviderSettings): DmxapiTransport {
  const baseURL = settings.endpointBaseURLs?.['openai-chat-completions'] || settings.baseURL
  if (!baseURL) {
    throw new Error('DMXAPI provider requires a non-empty `baseURL` to build the image transport.')
  }
  return new DmxapiTransport({ ...settings, baseURL: withoutTrailingApiVersion(baseURL) })
}

export const withoutTrailingApiVersion = (baseURL: string): string =>
  withoutTrailingSlashes(baseURL).replace(/\/v\d+(?:beta\d*)?$/, '')
