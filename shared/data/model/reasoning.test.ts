import { describe, expect, it } from 'vitest'

import {
  ProviderModelReasoningContractSchema,
  type ReasoningEffort,
  type ReasoningSupport,
  type ThinkingOption,
} from './reasoning'
import {
  deriveSelectableEfforts,
  deriveThinkingOptions,
  nearestEffortForBudget,
  nearestThinkingOption,
  resolveBudgetEffort,
  resolveBudgetTokens,
} from './reasoningEffort'
import { inferCustomModelReasoning, inferReasoningMembership } from './reasoningInference'
import {
  deriveLegacyReasoningFields,
  REASONING_FORMAT_PROFILES,
  resolveReasoningEndpointType,
  resolveReasoningProfileFromRegistry,
} from './reasoningProfile'

const effort = (...values: ReasoningEffort[]) => ({ kind: 'effort' as const, values })
const toggle = { kind: 'toggle' as const }
const budget = { kind: 'budget' as const, min: 1024, max: 32000 }
const chatWire = REASONING_FORMAT_PROFILES['openai-chat'].wire
const { off, auto } = chatWire as Extract<typeof chatWire, { off?: unknown }>

describe('selectable efforts', () => {
  it.each<[string, ReasoningSupport, ReasoningEffort[]]>([
    ['efforts with a switch', { controls: [effort('low', 'high'), toggle] }, ['low', 'high', 'none']],
    ['a budget with a switch', { controls: [budget, toggle] }, ['none', 'low', 'medium', 'high']],
    ['a budget alone', { controls: [budget] }, ['low', 'medium', 'high']],
    ['a switch alone', { controls: [toggle] }, ['none', 'auto']],
    ['the flat description', { supportedEfforts: ['low'] }, ['low']],
    ['no control at all', { controls: [], thinkingTokenLimits: budget }, []],
  ])('%s', (_, support, expected) => {
    expect(deriveSelectableEfforts(support)).toEqual(expected)
    expect(deriveSelectableEfforts(support, { disabled: true })).toEqual([])
  })

  it('offers only what the endpoint can be told', () => {
    const all = { controls: [effort('auto', 'low'), toggle] }
    expect(deriveSelectableEfforts(all, { off, auto })).toEqual(['auto', 'none'])
    expect(deriveSelectableEfforts(all, { off })).toEqual(['none'])
    expect(deriveSelectableEfforts(all, { auto })).toEqual(['auto'])
  })
})

it('describes controls in the flat form too', () => {
  expect(deriveLegacyReasoningFields([effort('low'), toggle, budget])).toEqual({
    supportedEfforts: ['low', 'none'],
    thinkingTokenLimits: { min: 1024, max: 32000 },
  })
  expect(deriveLegacyReasoningFields([toggle])).toEqual({ supportedEfforts: ['none', 'auto'] })
})

describe('choosing an effort for another model', () => {
  it.each<[ThinkingOption, ThinkingOption[], ThinkingOption | undefined]>([
    ['medium', ['default', 'low', 'high'], 'high'],
    ['high', ['default', 'high'], 'high'],
    ['max', ['default', 'none', 'low', 'medium'], 'medium'],
    ['auto', ['default', 'none', 'low'], 'none'],
    ['high', ['default', 'none', 'auto'], 'auto'],
    ['high', ['default'], undefined],
  ])('%s among %j is %s', (target, options, expected) => {
    expect(nearestThinkingOption(target, options)).toBe(expected)
  })

  it('offers the efforts of a model in their order', () => {
    const reasoning = { selectableEfforts: ['low', 'none'] as ReasoningEffort[] }
    const thinking = { capabilities: ['reasoning' as const], reasoning }
    expect(deriveThinkingOptions(thinking)).toEqual(['default', 'none', 'low'])
  })
})

describe('budgets', () => {
  const limits = { min: 1024, max: 32000 }

  it('grow with the effort and fit the answer', () => {
    const tokens = (selection: ThinkingOption, max?: number) =>
      resolveBudgetTokens(selection, { thinkingTokenLimits: limits }, max)
    expect(tokens('low')).toBeLessThan(tokens('high')!)
    expect(tokens('max')).toBe(32000)
    expect(tokens('high', 4096)).toBe(4096)
    expect([tokens('default'), tokens('none')]).toEqual([undefined, undefined])
  })

  it('read back as the effort they came from', () => {
    for (const selection of ['minimal', 'low', 'medium', 'high', 'xhigh', 'max'] as const) {
      const tokens = resolveBudgetTokens(selection, { thinkingTokenLimits: limits })
      expect(nearestEffortForBudget(tokens, limits)).toBe(selection)
    }
    expect(nearestEffortForBudget(NaN, limits)).toBeUndefined()
  })

  it('"auto" stands for the default of the model', () => {
    expect(resolveBudgetEffort('auto', { defaultEffort: 'none' })).toBeUndefined()
    expect(resolveBudgetEffort('auto', { defaultEffort: 'low' })).toBe('low')
    expect(resolveBudgetEffort('auto', {})).toBe('high')
  })
})

describe('models that no preset describes', () => {
  it.each<[string, ReasoningEffort[] | undefined]>([
    ['gpt-5.2', ['none', 'low', 'medium', 'high', 'xhigh']],
    ['openai/gpt-5-mini', ['minimal', 'low', 'medium', 'high']],
    ['gpt-5-codex', ['low', 'medium', 'high']],
    ['gpt-5-chat-latest', undefined],
    ['o3-mini', ['low', 'medium', 'high']],
    ['o1-mini', undefined],
    ['us.anthropic.claude-sonnet-4-20250514-v1:0', ['none', 'low', 'medium', 'high']],
    ['claude-opus-4-7', ['low', 'medium', 'high', 'xhigh', 'max', 'none']],
    ['gemini-2.5-pro', ['low', 'medium', 'high']],
    ['gemini-2.5-flash-image', undefined],
    ['qwen3-235b-a22b-thinking-2507', ['low', 'medium', 'high']],
    ['qwen3:8b', ['none', 'low', 'medium', 'high']],
    ['qwen3-coder-plus', undefined],
    ['deepseek-r1:7b', undefined],
    ['deepseek-chat', ['none', 'auto']],
    ['glm-4.6', ['none', 'auto']],
    ['text-embedding-3-large', undefined],
  ])('%s offers %j', (id, expected) => {
    expect(inferCustomModelReasoning(id)?.selectableEfforts).toEqual(expected)
  })

  it.each([
    ['deepseek-ai/DeepSeek-R1', true],
    ['o1-mini', true],
    ['kimi-k2-thinking', true],
    ['grok-4-fast-non-reasoning', false],
    ['qwen3-embedding-8b', false],
    ['gpt-4o', false],
    ['llama-3.3-70b-instruct', false],
  ])('%s thinks: %s', (id, thinks) => {
    expect(inferReasoningMembership(id)).toBe(thinks)
  })
})

describe('profiles', () => {
  it('takes the wire of contract, endpoint or format, in this order', () => {
    const contract = { wire: { off } }
    const reasoningFormat = { type: 'anthropic' as const, wire: { auto } }
    const { anthropic } = REASONING_FORMAT_PROFILES
    expect(resolveReasoningProfileFromRegistry({ contract, reasoningFormat }).wire).toEqual({ off })
    expect(resolveReasoningProfileFromRegistry({ reasoningFormat }).wire).toEqual({ auto })
    const endpointType = 'anthropic-messages'
    expect(resolveReasoningProfileFromRegistry({ endpointType }).wire).toBe(anthropic.wire)
    expect(resolveReasoningProfileFromRegistry({ endpointType, wireDialect: 'budget' }).wire).toBe(
      anthropic.budgetWire,
    )
  })

  it('chooses the endpoint that tells of the thinking', () => {
    expect(resolveReasoningEndpointType(['openai-embeddings', 'ollama-chat'])).toBe('ollama-chat')
    const both = ['openai-chat-completions', 'anthropic-messages'] as const
    expect(resolveReasoningEndpointType(both, 'openai-chat-completions')).toBe('openai-chat-completions')
    expect(resolveReasoningEndpointType(both, 'ollama-chat')).toBe('anthropic-messages')
    expect(resolveReasoningEndpointType([], 'openai-embeddings')).toBeUndefined()
  })

  it('refuses an empty contract', () => {
    expect(ProviderModelReasoningContractSchema.safeParse({}).error?.issues[0]?.message).toBe(
      'provider-model reasoning contract must declare support or wire',
    )
  })
})
