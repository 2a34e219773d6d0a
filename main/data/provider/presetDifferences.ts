import type { EndpointType } from '@shared/data/model'
import { type ApiFeatures, DEFAULT_API_FEATURES, type EndpointConfigs } from '@shared/data/provider'

import type { ProviderRow } from './providerRows'
import { providerRegistryService } from './ProviderRegistryService'

/** A provider's row holds only what differs from its preset. */

export const buildApiFeaturesBaseline = (preset: Partial<ApiFeatures> | undefined): ApiFeatures => ({
  ...DEFAULT_API_FEATURES,
  ...preset,
})

export function diffApiFeatures(
  features: Partial<ApiFeatures>,
  preset: Partial<ApiFeatures> | undefined,
): Partial<ApiFeatures> | null {
  const baseline: Record<string, boolean> = { ...buildApiFeaturesBaseline(preset) }
  const changed = Object.entries(features).filter(([name, value]) => value !== baseline[name])
  return changed.length ? Object.fromEntries(changed) : null
}

export const unlessPreset = (value: EndpointType | undefined, ofPreset: EndpointType | undefined) =>
  value === undefined || value === ofPreset ? null : value

/** An endpoint that the preset lacks is kept even when nothing is set: the provider serves it. */
export function projectEndpointConfigOverrides(
  configs: EndpointConfigs | undefined,
  providerId: string,
  presetProviderId: string | null,
  stored?: ProviderRow['endpointConfigs'],
): ProviderRow['endpointConfigs'] {
  const preset =
    providerRegistryService.getProviderPreset(providerId, ['endpointConfigs'], presetProviderId)
      .endpointConfigs ?? {}
  const overrides: NonNullable<ProviderRow['endpointConfigs']> = {}
  for (const type of Object.keys(configs ?? {}) as EndpointType[]) {
    const baseUrl = configs?.[type]?.baseUrl
    const ofPreset = preset[type]
    const adapterFamily = presetProviderId === null ? stored?.[type]?.adapterFamily : undefined
    const override = {
      ...(baseUrl && baseUrl !== ofPreset?.baseUrl && { baseUrl }),
      ...(adapterFamily && { adapterFamily }),
    }
    if (!ofPreset || Object.keys(override).length) overrides[type] = override
  }
  return Object.keys(overrides).length ? overrides : null
}
