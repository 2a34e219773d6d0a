import { isModelChatEndpointType } from './endpointType'
import type { Model } from './model'
import { getFamilyName, getLowerBaseModelName } from './normalizeModelId'
import type { ThinkingOption } from './reasoning'
import { isUniqueModelId, parseUniqueModelId } from './uniqueModelId'

/**
 * Questions about models and what their makers' APIs refuse. Capabilities come first; where no record can tell
 * (sampling limits, series), the model family is read from the id.
 */

type Capable = Pick<Model, 'capabilities'>
type Served = Pick<Model, 'capabilities' | 'endpointTypes' | 'outputModalities'>
type Named = Pick<Model, 'id'> & { apiModelId?: string }

const can = (capability: Model['capabilities'][number]) => (model: Capable) =>
  model.capabilities.includes(capability)

export const isFunctionCallingModel = can('function-call')
export const isSupportedToolUse = isFunctionCallingModel
export const isReasoningModel = can('reasoning')
export const isEmbeddingModel = can('embedding')
export const isRerankModel = can('rerank')
export const isGenerateImageModel = can('image-generation')
export const isGenerateVideoModel = can('video-generation')
export const isGenerateAudioModel = can('audio-generation')

export const isVisionModel = (model: Pick<Model, 'capabilities' | 'inputModalities'>): boolean =>
  model.capabilities.includes('image-recognition') || (model.inputModalities?.includes('image') ?? false)

export const isTextToSpeechModel = (model: Pick<Model, 'endpointTypes'>): boolean =>
  model.endpointTypes?.[0] === 'openai-text-to-speech'

export const isSpeechToTextModel = (model: Pick<Model, 'capabilities' | 'endpointTypes'>): boolean =>
  model.capabilities.includes('audio-transcript') ||
  ['openai-audio-transcription', 'openai-audio-translation'].includes(model.endpointTypes?.[0] ?? '')

const servesChat = (model: Pick<Model, 'endpointTypes'>) =>
  model.endpointTypes?.some(isModelChatEndpointType) ?? false

/** Whether a model only generates images; a chat model that also does is not meant. */
export const isTextToImageModel = (model: Served): boolean =>
  isGenerateImageModel(model) && !servesChat(model) && !model.outputModalities?.includes('text')

export const isNonChatModel = (model: Served): boolean =>
  isEmbeddingModel(model) ||
  isRerankModel(model) ||
  isTextToImageModel(model) ||
  (!servesChat(model) &&
    (isSpeechToTextModel(model) ||
      isTextToSpeechModel(model) ||
      ((isGenerateVideoModel(model) || isGenerateAudioModel(model)) &&
        !model.outputModalities?.includes('text'))))

export const isGatewayRoutableModel = (model: Served & Pick<Model, 'isHidden'>): boolean =>
  !model.isHidden && !isNonChatModel(model) && (!model.endpointTypes?.length || servesChat(model))

/** The id that the provider's API knows. */
export const getRawModelId = (model: Named): string =>
  model.apiModelId || (isUniqueModelId(model.id) ? parseUniqueModelId(model.id).modelId : model.id)

export const isFreeModel = (model: Named & Pick<Model, 'name'>): boolean =>
  [getRawModelId(model), model.name].some((text) => /(?::free|\(free\)|-free)$/i.test(text))

const isNamed = (pattern: RegExp) => (model: Named) => pattern.test(getFamilyName(getRawModelId(model)))

export const isOpenAIModel = isNamed(/^(?:gpt|chatgpt|o[134](?:-|$))/)
export const isGeminiModel = isNamed(/^gemini/)
export const isGemini3Model = isNamed(/^gemini-3/)
export const isAnthropicModel = isNamed(/^claude/)
export const isMistralModel = isNamed(
  /^(?:open-)?(?:mi[sx]tral|magistral|ministral|codestral|devstral|pixtral)/,
)
export const isQwenMTModel = isNamed(/^qwen-mt/)
export const isGPT5FamilyModel = isNamed(/^gpt-5/)
export const isGPT5SeriesModel = isNamed(/^gpt-5(?![.-]\d(?!\d))/)
export const isGPT51SeriesModel = isNamed(/^gpt-5[.-]1(?!\d)/)
const isGPT52SeriesModel = isNamed(/^gpt-5[.-]2(?!\d)/)
/** From GPT 5.4 on, OpenAI refuses tools over Chat Completions while the model reasons. */
export const callsToolsOverResponses = isNamed(/^gpt-(?:5[.-][4-9]|[6-9])(?!.*chat)/)
export const isOpenAIDeepResearchModel = isNamed(/^o\d.*deep-research/)
/** OpenAI models that search the web by themselves, and only over Chat Completions. */
export const isOpenAIWebSearchChatCompletionOnlyModel = isNamed(/^gpt-.*search-preview|^gpt-5-search-api/)

/**
 * Version of a Claude model: 3.7 for "claude-3-7-sonnet-20250219", 4 for "claude-opus-4-20250514"; 0 for other models.
 */
function claudeVersion(model: Named): number {
  const match = /^claude-(?:[a-z]+-)?(\d)(?:[.-](\d)(?!\d))?/.exec(getFamilyName(getRawModelId(model)))
  return match ? Number(`${match[1]}.${match[2] ?? 0}`) : 0
}

export const isClaudeReasoningModel = (model: Named): boolean => claudeVersion(model) >= 3.7
export const isClaude4SeriesModel = (model: Named): boolean => Math.floor(claudeVersion(model)) === 4
export const isClaude45ReasoningModel = (model: Named): boolean => claudeVersion(model) === 4.5
/** From Claude 4.7 on, sampling parameters are refused. */
export const isClaude47SeriesModel = (model: Named): boolean => claudeVersion(model) >= 4.7
/** From Claude 5.1 on, reasoning is only accepted back after the unchanged messages that it was based on. */
export const isClaude51SeriesModel = (model: Named): boolean => claudeVersion(model) >= 5.1

// Reasoning and sampling

type Reasoning = Pick<Model, 'capabilities' | 'reasoning'>
const hasControl = (model: Reasoning, ...kinds: string[]) =>
  model.reasoning?.controls?.some((control) => kinds.includes(control.kind)) ?? false

export const isSupportedReasoningEffortModel = (model: Reasoning): boolean =>
  hasControl(model, 'effort') || (!model.reasoning?.controls && !!model.reasoning?.supportedEfforts?.length)
export const isSupportedThinkingTokenModel = (model: Reasoning): boolean =>
  hasControl(model, 'budget', 'toggle') || model.reasoning?.thinkingTokenLimits !== undefined
/** Models whose services refuse to be told which tool to call while the model reasons. */
export const choosesToolsWhileThinking = isNamed(/^(?:deepseek|qw|kimi|glm)/)
/** Whether a model reasons on every request and has no setting for it. */
export const isFixedReasoningModel = (model: Reasoning): boolean =>
  isReasoningModel(model) && !isSupportedReasoningEffortModel(model) && !isSupportedThinkingTokenModel(model)

export const isOpenAIReasoningModel = isNamed(/^(?:o\d|gpt-[5-9](?!.*chat))/)

export const isSupportTemperatureModel = (model: Named & Pick<Model, 'parameterSupport'>): boolean =>
  model.parameterSupport?.temperature ?? !isOpenAIReasoningModel(model)
export const isSupportTopPModel = (model: Named & Pick<Model, 'parameterSupport'>): boolean =>
  model.parameterSupport?.topP ?? !isOpenAIReasoningModel(model)
export const isMaxTemperatureOneModel = isNamed(/^(?:claude|glm|kimi|moonshot)/)
export const isTemperatureTopPMutuallyExclusiveModel = (model: Named): boolean => claudeVersion(model) >= 4.1

export const isSupportVerbosityModel = isGPT5FamilyModel

export type Verbosity = 'low' | 'medium' | 'high'

/** Verbosity levels that a model accepts. The first entry means that none is sent, as for a level outside the list. */
export function getModelSupportedVerbosity(model?: Named): (Verbosity | null | undefined)[] {
  if (!model || !isSupportVerbosityModel(model) || !isGPT5FamilyModel(model)) return [undefined]
  const id = getLowerBaseModelName(getRawModelId(model))
  const isEarlySeries = isGPT5SeriesModel(model) || isGPT51SeriesModel(model) || isGPT52SeriesModel(model)
  if (id.includes('chat') || (id.includes('codex') && isEarlySeries)) return [undefined, null, 'medium']
  return [undefined, null, 'low', 'medium', 'high']
}

// Server tools

/** Gemini before its third generation takes either the provider's tools or functions, not both. */
export const supportsServerToolFunctionMixing = (rawModelId: string): boolean =>
  !/^gemini-[12](?:\D|$)/.test(getFamilyName(rawModelId))

export const isWebSearchEffortUnsupported = (rawModelId: string, effort: ThinkingOption): boolean =>
  effort === 'minimal' && getFamilyName(rawModelId).startsWith('gpt-5')
