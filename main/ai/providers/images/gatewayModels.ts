import type { ImageModelV4, ProviderV4 } from '@ai-sdk/provider'
import { type EndpointType, isImageParamKey } from '@shared/data/model'
import { withoutTrailingSlashes } from '@shared/data/provider'
import { wrapImageModel } from 'ai'

import type { ProviderSettings } from '../providerSettings'
import { asyncFluxModels, FluxTransport, ideogram, isIdeogramModel } from './aihubmix'
import { withAihubmixGoogleImageOptions, withGoogleImageOptions } from './googleImageOptions'
import { createImageGenerationModel } from './ImageTaskTransport'
import { createJsonImageModel } from './JsonImageModel'
import { toServiceName } from './parameterNames'
import { createDoubaoImageModel, createImagenModel, isImagenModel } from './serviceModels'

/**
 * Gateways serve each maker's image models in its own way. The parameters come under the gateway's name, as the catalogue
 * calls them.
 */
export async function loadGatewayImageModels(
  name: string,
  settings: ProviderSettings,
): Promise<NonNullable<ProviderV4['imageModel']>> {
  const [{ createOpenAICompatible }, { createGoogle }] = await Promise.all([
    import('@ai-sdk/openai-compatible'),
    import('@ai-sdk/google'),
  ])
  const { apiKey = '', headers: configured, fetch } = settings
  const baseURL =
    findBaseURL(settings, 'openai-image-generation') ??
    findBaseURL(settings, 'openai-chat-completions') ??
    settings.baseURL ??
    ''
  const googleBaseURL = findGoogleBaseURL(name, settings)
  const bearer = { ...(apiKey && { Authorization: `Bearer ${apiKey}` }), ...configured }

  const createGoogleModel = (modelId: string, url: string): ImageModelV4 => {
    const id = modelId.replace(/^google\//, '')
    const isGemini = !isImagenModel(id)
    const google = { name: `${name}.google`, baseURL: url, apiKey, headers: bearer, fetch }
    const model = isGemini ? createGoogle(google).imageModel(id) : createImagenModel(id, google)
    return name === 'aihubmix'
      ? withAihubmixGoogleImageOptions(model, isGemini)
      : withGoogleImageOptions(model, name, isGemini)
  }

  const compatible = createOpenAICompatible({ ...settings, name, baseURL })
  const json = {
    provider: `${name}.image`,
    url: ({ path }: { path: string }) => baseURL + path,
    headers: () => bearer,
    fetch,
  }
  return (modelId) => {
    if (googleBaseURL && isGoogleImageModel(modelId)) return createGoogleModel(modelId, googleBaseURL)
    const seedream = createDoubaoImageModel(modelId, { ...settings, name, baseURL })
    if (seedream) return seedream
    if (name === 'aihubmix') {
      if (asyncFluxModels.includes(modelId)) {
        return createImageGenerationModel(modelId, { provider: name, transport: new FluxTransport(json) })
      }
      if (isIdeogramModel(modelId)) {
        const url = ({ path }: { path: string }) =>
          withoutTrailingSlashes(baseURL).replace(/\/v1$/, '') + path
        const headers = () => ({ 'Api-Key': apiKey, ...configured })
        return createJsonImageModel(modelId, { ...json, url, headers }, ideogram)
      }
    }
    return withServiceNames(compatible.imageModel(modelId), name)
  }
}

export const isGoogleImageModel = (modelId: string): boolean =>
  isImagenModel(modelId) || /^(?:google\/)?gemini-.*(?:image|banana)/.test(modelId)

/** Other addresses of the provider, as long as they belong to the host that the key is for. */
function findBaseURL({ baseURL = '', endpointBaseURLs = {} }: ProviderSettings, type: EndpointType) {
  const url = endpointBaseURLs[type]
  return url && URL.parse(url)?.host === URL.parse(baseURL)?.host ? url : undefined
}

function findGoogleBaseURL(name: string, settings: ProviderSettings): string | undefined {
  if (settings.endpointType === 'gemini') return settings.geminiBaseURL || settings.baseURL
  // The others say with each model over which API they serve it.
  if (name !== 'aihubmix' && !name.startsWith('zentriin')) return undefined
  return settings.geminiBaseURL || findBaseURL(settings, 'google-generate-content')
}

const withServiceNames = (model: ImageModelV4, name: string): ImageModelV4 =>
  wrapImageModel({
    model,
    middleware: {
      specificationVersion: 'v4',
      transformParams: async ({ params }) => ({
        ...params,
        providerOptions: nameForService(params.providerOptions, name),
      }),
    },
  })

function nameForService<Options extends Record<string, Record<string, unknown>>>(
  providerOptions: Options,
  name: string,
): Options {
  const bag = providerOptions[name]
  if (!bag) return providerOptions
  const entries = Object.entries(bag).map(([key, value]) => [
    isImageParamKey(key) ? toServiceName(key) : key,
    value,
  ])
  return { ...providerOptions, [name]: Object.fromEntries(entries) as Record<string, unknown> }
}
