import type { Assistant } from '@shared/data/assistant'
import {
  isClaude45ReasoningModel,
  isClaude47SeriesModel,
  isClaude4SeriesModel,
  isClaudeReasoningModel,
  isGemini3Model,
  isMaxTemperatureOneModel,
  isSupportTemperatureModel,
  isSupportTopPModel,
  isTemperatureTopPMutuallyExclusiveModel,
  type Model,
} from '@shared/data/model'
import { isAwsBedrockProvider, isVertexProvider, type Provider } from '@shared/data/provider'

import { loggerService } from '../../core/logger'
import type { ReasoningInvocation } from './reasoning'

const logger = loggerService.withContext('SamplingParams')

/** What the user wants of the answer's variety, as far as the model lets anybody have a say in it. */

export interface StandardParams {
  temperature?: number
  topP?: number
  topK?: number
  maxOutputTokens?: number
  stopSequences?: string[]
  presencePenalty?: number
  frequencyPenalty?: number
  seed?: number
}

type WithSettings = Pick<Assistant, 'settings'>
const isThinking = ({ kind }: Pick<ReasoningInvocation, 'kind'>) => kind !== 'omit' && kind !== 'off'

export function getTemperature(
  assistant: WithSettings | undefined,
  model: Model,
  reasoning: Pick<ReasoningInvocation, 'kind'>,
): number | undefined {
  const { enableTemperature = false, temperature = 1, enableTopP = false } = assistant?.settings ?? {}
  if (isGemini3Model(model)) {
    return drop(`Gemini 3.x model ${model.id} uses default sampling settings, disabling temperature`)
  }
  if (!enableTemperature) return undefined
  if (isClaude47SeriesModel(model)) {
    return drop(`Model ${model.id} rejects sampling parameters, disabling temperature`)
  }
  if (isClaudeReasoningModel(model) && isThinking(reasoning)) {
    return drop(`Model ${model.id} does not support reasoning with temperature, disabling temperature`)
  }
  if (!isSupportTemperatureModel(model)) {
    return drop(`Model ${model.id} does not support temperature, disabling temperature`)
  }
  if (isTemperatureTopPMutuallyExclusiveModel(model) && enableTopP) {
    logger.info(
      `Model ${model.id} only accepts one of temperature and topP, both enabled; keeping temperature`,
    )
  }
  if (isMaxTemperatureOneModel(model) && temperature > 1) {
    logger.info(`Model ${model.id} has max temperature of 1, clamping temperature from ${temperature} to 1`)
    return 1
  }
  return temperature
}

export function getTopP(
  assistant: WithSettings | undefined,
  model: Model,
  reasoning: Pick<ReasoningInvocation, 'kind'>,
): number | undefined {
  const { enableTemperature = false, enableTopP = false, topP = 1 } = assistant?.settings ?? {}
  if (isGemini3Model(model)) {
    return drop(`Gemini 3.x model ${model.id} uses default sampling settings, disabling topP`)
  }
  if (!enableTopP) return undefined
  if (isClaude47SeriesModel(model)) {
    return drop(`Model ${model.id} rejects sampling parameters, disabling topP`)
  }
  if (!isSupportTopPModel(model)) return drop(`Model ${model.id} does not support topP, disabling topP.`)
  if (isTemperatureTopPMutuallyExclusiveModel(model) && enableTemperature) {
    return drop(`Model ${model.id} only accepts one of temperature and topP, disabling topP.`)
  }
  if (isClaudeReasoningModel(model) && isThinking(reasoning) && topP < MIN_THINKING_TOP_P) {
    logger.info(
      `Claude Model ${model.id} has reasoning enabled, clamping topP from ${topP} to ${MIN_THINKING_TOP_P}`,
    )
    return MIN_THINKING_TOP_P
  }
  return topP
}

const MIN_THINKING_TOP_P = 0.95

/** Without the values that the model refuses, wherever they came from. */
export function filterStandardParams<Params extends StandardParams>(params: Params, model: Model): Params {
  const refusesAll = isClaude47SeriesModel(model)
  const refused = {
    temperature: refusesAll || !isSupportTemperatureModel(model),
    topP: refusesAll || !isSupportTopPModel(model),
    topK: refusesAll || isGemini3Model(model),
  }
  const kept = { ...params }
  for (const name of ['temperature', 'topP', 'topK'] as const) {
    if (!refused[name] || params[name] === undefined) continue
    drop(`Model ${model.id} does not support ${name}, dropping ${name}=${params[name]}`)
    delete kept[name]
  }
  return kept
}

function drop(reason: string): undefined {
  logger.info(reason)
}

const INTERLEAVED_THINKING = 'interleaved-thinking-2025-05-14'
const WEB_SEARCH = 'web-search-2025-03-05'

/** Features of Claude that a request must ask for by name. */
export function addAnthropicHeaders(
  model: Model,
  provider: Provider | undefined,
  serverWebSearch = false,
): string[] {
  const isOnVertex = !!provider && isVertexProvider(provider)
  const isOnBedrock = !!provider && isAwsBedrockProvider(provider)
  return [
    ...(isClaude45ReasoningModel(model) && !isOnVertex && !isOnBedrock ? [INTERLEAVED_THINKING] : []),
    ...(isClaude4SeriesModel(model) && isOnVertex && serverWebSearch ? [WEB_SEARCH] : []),
  ]
}
