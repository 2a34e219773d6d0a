import { ENDPOINT_TYPE, type EndpointType } from '@shared/data/model'
import type { EndpointConfigs } from '@shared/data/provider'

/** No address at all is fine, too: the provider's own one then counts. */
export function validateApiHost(apiHost: string | undefined): boolean {
  const text = apiHost?.trim().replace(/#$/, '')
  if (!text) return true
  const url = URL.parse(text)
  return url !== null && ['http:', 'https:'].includes(url.protocol)
}

/** Changes the given map. An entry without anything goes. */
function setEndpointBaseUrl(configs: EndpointConfigs, type: EndpointType, baseUrl: string): void {
  const { baseUrl: _old, movedUrl, ...rest } = configs[type] ?? {}
  const url = baseUrl.trim()
  // Nobody has touched it, so it goes on moving with the usual endpoint.
  if (url && url === movedUrl) return
  if (url) configs[type] = { ...rest, baseUrl: url }
  else if (Object.keys(rest).length > 0) configs[type] = rest
  else delete configs[type]
}

export type EndpointDrafts = Partial<Record<EndpointType, { baseUrl: string }>>

/** Endpoints without a draft stay as they are. */
export function mergeEndpointConfigs(
  existing: EndpointConfigs | undefined,
  drafts: EndpointDrafts,
): EndpointConfigs {
  const merged = { ...existing }
  for (const [type, draft] of Object.entries(drafts))
    setEndpointBaseUrl(merged, type as EndpointType, draft.baseUrl)
  return merged
}

/** The same endpoints at another host of the service. */
export function replaceEndpointConfigDomain(
  configs: EndpointConfigs | undefined,
  domain: string,
): EndpointConfigs {
  const moved = Object.entries(configs ?? {}).map(([type, config]) => {
    const url = config?.baseUrl ? URL.parse(config.baseUrl) : null
    if (!url) return [type, { ...config }]
    url.hostname = domain
    return [type, { ...config, baseUrl: url.href.replace(/\/$/, '') }]
  })
  return Object.fromEntries(moved) as EndpointConfigs
}

export interface ImageEndpointDraft {
  imageGenerationBaseUrl: string
  imageEditBaseUrl: string
}

const IMAGE_FIELDS = {
  imageGenerationBaseUrl: ENDPOINT_TYPE.OPENAI_IMAGE_GENERATION,
  imageEditBaseUrl: ENDPOINT_TYPE.OPENAI_IMAGE_EDIT,
} as const

export const mergeProviderImageEndpointDraft = (
  existing: EndpointConfigs | undefined,
  draft: ImageEndpointDraft,
): EndpointConfigs =>
  mergeEndpointConfigs(existing, {
    [IMAGE_FIELDS.imageGenerationBaseUrl]: { baseUrl: draft.imageGenerationBaseUrl },
    [IMAGE_FIELDS.imageEditBaseUrl]: { baseUrl: draft.imageEditBaseUrl },
  })

export const findInvalidProviderImageEndpointDraft = (
  draft: ImageEndpointDraft,
): keyof ImageEndpointDraft | null =>
  (['imageGenerationBaseUrl', 'imageEditBaseUrl'] as const).find((field) => !validateApiHost(draft[field])) ??
  null

export const findInvalidSecondaryEndpointUrl = (
  drafts: EndpointDrafts,
  defaultChatEndpoint: EndpointType,
): EndpointType | undefined =>
  (Object.keys(drafts) as EndpointType[]).find(
    (type) => type !== defaultChatEndpoint && !validateApiHost(drafts[type]?.baseUrl),
  )
