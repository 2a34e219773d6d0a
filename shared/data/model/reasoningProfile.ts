import { ENDPOINT_TYPE, traitsOf, type EndpointType, REASONING_ENDPOINT_TYPES } from './endpointType'
import type {
  ReasoningContract,
  ReasoningControl,
  ReasoningFormat,
  ReasoningFormatType,
  ReasoningProfile,
  ReasoningSupport,
  WireMode,
  WireOperation,
  WireProfile,
} from './reasoning'

const set = (target: string, value: string | number | boolean): WireOperation => ({
  target,
  value: { source: 'literal', value },
})
const from = (target: string, source: 'effort' | 'budget' | 'assistant-summary'): WireOperation => ({
  target,
  value: { source },
})

const OPENAI_CHAT = {
  off: { operations: [set('reasoningEffort', 'none')] },
  auto: { operations: [from('reasoningEffort', 'effort')], effortMap: { auto: 'medium' } },
  effort: { operations: [from('reasoningEffort', 'effort')] },
} satisfies WireProfile

const withSummary = (mode: WireMode): WireMode => ({
  ...mode,
  operations: [...mode.operations, from('reasoningSummary', 'assistant-summary')],
})

const ANTHROPIC_ADAPTIVE = [set('thinking.type', 'adaptive'), set('thinking.display', 'summarized')]

const ANTHROPIC_BUDGET: WireMode = {
  operations: [
    set('thinking.type', 'enabled'),
    from('thinking.budgetTokens', 'budget'),
    set('sendReasoning', true),
  ],
  budget: { missing: { type: 'fallback', value: 13312 }, clampToMaxTokens: true },
}

const includeThoughts = (include: boolean) => set('thinkingConfig.includeThoughts', include)

export const REASONING_FORMAT_PROFILES: Record<
  ReasoningFormatType,
  { wire: WireProfile; budgetWire?: WireProfile; gptOssWire?: WireProfile }
> = {
  'openai-chat': { wire: OPENAI_CHAT },
  'openai-responses': {
    wire: {
      off: withSummary(OPENAI_CHAT.off),
      auto: withSummary(OPENAI_CHAT.auto),
      effort: withSummary(OPENAI_CHAT.effort),
    },
  },
  anthropic: {
    wire: {
      off: { operations: [set('thinking.type', 'disabled')] },
      auto: { operations: ANTHROPIC_ADAPTIVE },
      effort: {
        operations: [...ANTHROPIC_ADAPTIVE, from('effort', 'effort')],
        effortMap: { minimal: 'low' },
      },
    },
    budgetWire: {
      off: { operations: [set('thinking.type', 'disabled')] },
      auto: ANTHROPIC_BUDGET,
      effort: ANTHROPIC_BUDGET,
    },
  },
  gemini: {
    wire: {
      off: { operations: [includeThoughts(false), set('thinkingConfig.thinkingLevel', 'minimal')] },
      auto: { operations: [includeThoughts(true)] },
      effort: { operations: [includeThoughts(true), from('thinkingConfig.thinkingLevel', 'effort')] },
    },
    budgetWire: {
      off: { operations: [includeThoughts(false), set('thinkingConfig.thinkingBudget', 0)] },
      auto: { operations: [includeThoughts(true), set('thinkingConfig.thinkingBudget', -1)] },
      effort: {
        operations: [includeThoughts(true), from('thinkingConfig.thinkingBudget', 'budget')],
        budget: { missing: { type: 'fallback', value: -1 } },
      },
    },
  },
  // Many versions of Ollama refuse effort levels for models other than gpt-oss.
  ollama: {
    wire: { off: { operations: [set('think', false)] }, auto: { operations: [set('think', true)] } },
    gptOssWire: {
      auto: { operations: [set('think', 'medium')] },
      effort: { operations: [from('think', 'effort')] },
    },
  },
  none: { wire: { disabled: true } },
}

export const DEFAULT_WIRE = REASONING_FORMAT_PROFILES['openai-chat'].wire

/** Endpoint types by precedence for models with several: those with the most detailed reasoning settings first. */
const CHAT_REASONING_ENDPOINT_PRIORITY: ReadonlySet<EndpointType> = new Set([
  ENDPOINT_TYPE.OPENAI_RESPONSES,
  ENDPOINT_TYPE.ANTHROPIC_MESSAGES,
  ENDPOINT_TYPE.GOOGLE_GENERATE_CONTENT,
  ...REASONING_ENDPOINT_TYPES,
])

/** Endpoint type whose reasoning format applies to a model. */
export function resolveReasoningEndpointType(
  endpointTypes: readonly EndpointType[] = [],
  defaultChatEndpoint?: EndpointType,
): EndpointType | undefined {
  const candidates = endpointTypes.filter((type) => CHAT_REASONING_ENDPOINT_PRIORITY.has(type))
  if (candidates.length === 1) return candidates[0]
  if (
    defaultChatEndpoint &&
    CHAT_REASONING_ENDPOINT_PRIORITY.has(defaultChatEndpoint) &&
    (!candidates.length || candidates.includes(defaultChatEndpoint))
  ) {
    return defaultChatEndpoint
  }
  return [...CHAT_REASONING_ENDPOINT_PRIORITY].find((type) => candidates.includes(type))
}

export function resolveReasoningProfileFromRegistry(source: {
  endpointType?: EndpointType
  reasoningFormat?: ReasoningFormat
  contract?: ReasoningContract
  wireDialect?: ReasoningSupport['wireDialect']
  modelId?: string
}): ReasoningProfile {
  const format =
    source.reasoningFormat?.type ?? traitsOf(source.endpointType).reasoningFormat ?? 'openai-chat'
  const { wire: usual, budgetWire, gptOssWire } = REASONING_FORMAT_PROFILES[format]
  const wire = (/gpt-oss/i.test(source.modelId ?? '') && gptOssWire) || usual
  const { models = '', wire: own } = source.reasoningFormat ?? {}
  const isTaken = new RegExp(models, 'i').test(source.modelId ?? '')
  return {
    format,
    support: source.contract?.support,
    wire:
      source.contract?.wire ??
      (isTaken ? own : REASONING_FORMAT_PROFILES.none.wire) ??
      (source.wireDialect === 'budget' && budgetWire ? budgetWire : wire),
  }
}

/** Merges two descriptions of reasoning, field by field; the provider's contract overrides the preset. */
export function mergeReasoningSupport(
  preset?: ReasoningSupport,
  contract?: ReasoningSupport,
): ReasoningSupport | undefined {
  if (!preset || !contract) return contract ?? preset
  return {
    controls: contract.controls ?? preset.controls,
    supportedEfforts: contract.supportedEfforts ?? preset.supportedEfforts,
    thinkingTokenLimits: contract.thinkingTokenLimits ?? preset.thinkingTokenLimits,
    defaultEffort: contract.defaultEffort ?? preset.defaultEffort,
    wireDialect: contract.wireDialect ?? preset.wireDialect,
  }
}

/**
 * Form of reasoning settings that a model understands. One that only accepts a budget needs the budget form, even where
 * none is specified.
 */
export function wireDialectOf(support: ReasoningSupport | undefined): ReasoningSupport['wireDialect'] {
  if (!support || support.wireDialect) return support?.wireDialect
  const kinds = support.controls?.map((control) => control.kind) ?? []
  return kinds.includes('budget') && !kinds.includes('effort') ? 'budget' : undefined
}

/** Converts controls into the older, flat fields that parts of the application still read. */
export function deriveLegacyReasoningFields(
  controls: readonly ReasoningControl[],
): Pick<ReasoningSupport, 'supportedEfforts' | 'thinkingTokenLimits' | 'defaultEffort'> {
  const effort = controls.find((control) => control.kind === 'effort')
  const budget = controls.find((control) => control.kind === 'budget')
  const hasToggle = controls.some((control) => control.kind === 'toggle')
  return {
    ...(effort && {
      supportedEfforts:
        hasToggle && !effort.values.includes('none') ? [...effort.values, 'none'] : [...effort.values],
    }),
    ...(!effort && hasToggle && { supportedEfforts: ['none', 'auto'] }),
    ...(budget && {
      thinkingTokenLimits: {
        min: budget.min,
        max: budget.max,
        ...(budget.default !== undefined && { default: budget.default }),
      },
    }),
    ...(effort?.default && { defaultEffort: effort.default }),
  }
}
