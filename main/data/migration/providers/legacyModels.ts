import {
  type CreateModelDto,
  CURRENCY,
  endpointImpliedCapability,
  type EndpointType,
  type ModelCapability,
  type ModelPricing,
} from '@shared/data/model'
import { isRecord } from '@shared/utils/isRecord'
import { withoutAbsent } from '@shared/utils/withoutAbsent'

import { readList, readText } from '../legacyValues'
import { toCapability, toEndpointType } from './legacyWords'

type LegacyRecord = Record<string, unknown>

/**
 * A model of the earlier generation. What it says of a model that the registry knows was shipped with it, mostly, and is
 * older: of such a model only what a person may have chosen counts.
 */
export function transformModel(
  model: LegacyRecord,
  { providerId, modelId, isKnown }: { providerId: string; modelId: string; isKnown: boolean },
): CreateModelDto {
  const endpointTypes = mapEndpointTypes(model)
  const capabilities = readList(model['capabilities']).filter(isRecord)
  const isChosen = capabilities.some(
    ({ type, isUserSelected }) => type !== 'web_search' && typeof isUserSelected === 'boolean',
  )
  const name = readText(model['name'])
  return withoutAbsent({
    providerId,
    modelId,
    name: name === modelId ? undefined : name,
    endpointTypes,
    capabilities: isKnown && !isChosen ? undefined : mapCapabilities(capabilities, endpointTypes),
    ...(!isKnown && {
      description: readText(model['description']),
      group: readText(model['group']),
      supportsStreaming: model['supported_text_delta'] !== false,
      pricing: mapPricing(model['pricing']),
    }),
  })
}

function mapEndpointTypes({
  endpoint_type,
  supported_endpoint_types,
}: LegacyRecord): EndpointType[] | undefined {
  const words = readList(supported_endpoint_types ?? [endpoint_type])
  const types = new Set(words.flatMap((word) => toEndpointType(word) ?? []))
  return types.size > 0 ? [...types] : undefined
}

/** A capability that a person has switched off stays off, whatever else speaks for it. */
function mapCapabilities(
  listed: readonly LegacyRecord[],
  endpointTypes: readonly EndpointType[] = [],
): ModelCapability[] {
  const found = listed.map(({ type, isUserSelected }) => ({
    capability: toCapability(type),
    isOn: isUserSelected !== false,
  }))
  found.push({ capability: endpointImpliedCapability(endpointTypes[0]), isOn: true })
  const isOff = (capability: ModelCapability) =>
    found.some((other) => other.capability === capability && !other.isOn)
  return [...new Set(found.flatMap(({ capability }) => (capability && !isOff(capability) ? capability : [])))]
}

function mapPricing(pricing: unknown): ModelPricing | undefined {
  if (!isRecord(pricing)) return undefined
  const currency = CURRENCIES[readText(pricing['currencySymbol'])?.trim() ?? '']
  if (!currency) return undefined
  const tier = (price: unknown) => ({
    perMillionTokens: typeof price === 'number' && price >= 0 ? price : null,
    currency,
  })
  return {
    input: tier(pricing['input_per_million_tokens']),
    output: tier(pricing['output_per_million_tokens']),
  }
}

const CURRENCIES: Partial<Record<string, string>> = {
  '': CURRENCY.USD,
  $: CURRENCY.USD,
  '¥': CURRENCY.CNY,
  '\uffe5': CURRENCY.CNY,
}
