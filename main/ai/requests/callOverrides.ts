import type { Model } from '@shared/data/model'
import { withoutAbsent } from '@shared/utils/withoutAbsent'

import type { CallOverrides, ProviderOptions } from './AiRequest'
import { filterStandardParams, type StandardParams } from './samplingParams'

interface CallParams {
  standardParams: StandardParams
  providerOptions: ProviderOptions
}

/** What the caller settles itself wins, except where the model takes no such value. */
export function applyCallOverrides(
  params: CallParams,
  overrides: CallOverrides | undefined,
  model: Model,
): CallParams {
  if (!overrides) return params
  const { temperature, maxOutputTokens, topP, topK, stopSequences, providerOptions = {} } = overrides
  const given = withoutAbsent({ temperature, maxOutputTokens, topP, topK, stopSequences })
  const merged = { ...params.providerOptions }
  for (const [namespace, options] of Object.entries(providerOptions)) {
    merged[namespace] = { ...merged[namespace], ...options }
  }
  return {
    standardParams: { ...params.standardParams, ...filterStandardParams(given, model) },
    providerOptions: merged,
  }
}
