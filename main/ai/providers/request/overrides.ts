import type { Model } from '@shared/data/model'

import type { CallOverrides, ProviderOptions } from '../../requests/AiRequest'
import { withoutAbsent } from '../../requests/mergeOptions'
import { filterStandardParams, type StandardParams } from '../../requests/samplingParams'

export interface CallParameters {
  standardParams: StandardParams
  providerOptions: ProviderOptions
}

/** The caller's own values come last, so they win; what the model refuses stays out all the same. */
export function applyCallOverrides(
  params: CallParameters,
  overrides: CallOverrides | undefined,
  model: Model,
): CallParameters {
  if (!overrides) return params
  const { temperature, maxOutputTokens, topP, topK, stopSequences } = overrides
  const given = withoutAbsent({ temperature, maxOutputTokens, topP, topK, stopSequences })
  const providerOptions = { ...params.providerOptions }
  for (const [namespace, options] of Object.entries(overrides.providerOptions ?? {}))
    providerOptions[namespace] = { ...providerOptions[namespace], ...options }
  return {
    standardParams: { ...params.standardParams, ...filterStandardParams(given, model) },
    providerOptions,
  }
}
