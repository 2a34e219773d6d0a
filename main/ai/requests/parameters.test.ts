import { describe, expect, it } from 'vitest'

import { type Model, REASONING_FORMAT_PROFILES, type ThinkingOption } from '@shared/data/model'

import { getCustomParameters, mergeCustomProviderParameters, splitCustomParameters } from './customParameters'
import { createCustomParamsFetch } from './customParamsFetch'
import { resolveKnowledgeBaseScope } from './knowledgeScope'
import { encodeEmissions, resolveReasoningInvocation } from './reasoning'
import { extractProviderCostWithCurrency } from './usageRecording'
import { mapRegexToPatterns } from './webSearch'

describe('the effort of thinking', () => {
  const { anthropic, gemini } = REASONING_FORMAT_PROFILES
  const invoke = (
    selection: ThinkingOption,
    selectableEfforts: ThinkingOption[],
    { profile = anthropic.wire, maxTokens }: { profile?: typeof anthropic.wire; maxTokens?: number } = {},
  ) => {
    const reasoning = { controls: [], selectableEfforts } as unknown as Model['reasoning']
    return resolveReasoningInvocation({ model: { reasoning }, profile, selection, maxTokens })
  }

  it.each<[ThinkingOption, offered: ThinkingOption[], kind: string, chosen?: ThinkingOption]>([
    ['high', ['low', 'medium'], 'effort', 'medium'],
    ['auto', ['none'], 'omit', undefined],
    ['none', ['high', 'low'], 'effort', 'low'],
    ['none', ['none', 'low'], 'off', 'none'],
    ['default', ['low'], 'omit', 'default'],
  ])('%s of %j becomes %s %s', (selection, offered, kind, chosen) => {
    expect(invoke(selection, offered)).toMatchObject({ kind, ...(chosen && { selection: chosen }) })
  })

  it('is one that the model has, where thinking is only switched on', () => {
    const profile = REASONING_FORMAT_PROFILES['openai-chat'].wire
    const effort = (...offered: ThinkingOption[]) => invoke('auto', offered, { profile }).effort
    expect([effort('high'), effort('low', 'high'), effort('low', 'medium'), effort('auto')]).toEqual([
      'high',
      'high',
      'medium',
      'medium',
    ])
  })

  it('is a budget that leaves room for the answer', () => {
    const profile = anthropic.budgetWire!
    const budget = (maxTokens: number) => invoke('high', ['high'], { profile, maxTokens })
    expect(encodeEmissions(budget(4096))).toMatchObject({ thinking: { type: 'enabled', budgetTokens: 3276 } })
    expect(budget(1024)).toMatchObject({ kind: 'omit', emissions: [] })
    const { budgetTokens } = invoke('high', ['high'], { profile: gemini.budgetWire ?? gemini.wire })
    expect(budgetTokens).toBe(-1)
  })
})

describe('parameters that the user wrote down', () => {
  it('are read by their type and sorted by who knows them', () => {
    const customParameters = [
      { name: 'top_p', type: 'number' as const, value: 0.5 },
      { name: 'stop', type: 'string' as const, value: 'END' },
      { name: 'max_tokens', type: 'string' as const, value: 'many' },
      { name: 'more', type: 'json' as const, value: '{"a": 1}' },
      { name: 'off', type: 'json' as const, value: ' null' },
      { name: 'odd', type: 'json' as const, value: '{"a":' },
      { name: ' ', type: 'string' as const, value: 'nobody' },
    ]
    const parameters = getCustomParameters({ settings: { customParameters } as never })
    expect(splitCustomParameters(parameters)).toEqual({
      standardParams: { topP: 0.5, stopSequences: ['END'] },
      providerParams: { max_tokens: 'many', more: { a: 1 }, off: null, odd: '{"a":' },
    })
  })

  it.each([
    ['go to the provider that answers', { openai: { a: 1 } }, 'openai', { b: 2 }, { openai: { a: 1, b: 2 } }],
    [
      'may name the place',
      { google: {}, vertex: {} },
      'x',
      { vertex: { b: 2 } },
      { google: {}, vertex: { b: 2 } },
    ],
    [
      'may name the provider by its id',
      { openai: { a: 1 } },
      'mine',
      { mine: { b: 2 } },
      { openai: { a: 1, b: 2 } },
    ],
    [
      'are spelled as the SDK wants it',
      { mine: {} },
      'openai-compatible',
      { reasoning_effort: 'low' },
      { mine: { reasoningEffort: 'low' } },
    ],
  ])('%s', (_what, options, provider, parameters, expected) => {
    expect(mergeCustomProviderParameters(options, parameters, provider)).toEqual(expected)
  })

  it('join the body that goes out, below what stands there', async () => {
    const bodies: unknown[] = []
    const inner: typeof fetch = async (_input, init) => {
      bodies.push(init?.body)
      return new Response()
    }
    const custom = createCustomParamsFetch(inner, { a: 1, model: 'other' })
    expect(createCustomParamsFetch(inner, { a: 1, model: 'other' })).toBe(custom)
    expect(createCustomParamsFetch(inner, {})).toBe(inner)
    for (const body of ['{"model":"mine"}', 'no JSON', '[1]']) await custom('x:', { method: 'POST', body })
    await custom('x:')
    expect(bodies).toEqual(['{"a":1,"model":"mine"}', 'no JSON', '[1]', undefined])
  })
})

it.each([
  [
    ['*://*.spam.example/*', 'https://ads.example/path'],
    ['spam.example', 'ads.example'],
  ],
  [
    ['/\\.bad\\.example/', 'plain.example', 'plain.example'],
    ['bad.example', 'plain.example'],
  ],
  [['<all_urls>', 'word', ''], []],
])('reads the domains of %j', (patterns, domains) => {
  expect(mapRegexToPatterns(patterns)).toEqual(domains)
})

it.each([
  [{ cost: 0.2, currency: 'EUR' }, 'USD', { amount: 0.2, currency: 'EUR' }],
  [{ usage: { cost: 0.2 } }, 'USD', { amount: 0.2, currency: 'USD' }],
  [{ cost: 0.1, usage: { cost: 0.2 } }, 'USD', { amount: 0.1, currency: 'USD' }],
  [{ cost: 0.2 }, null, undefined],
  [{ cost: 'much' }, 'USD', undefined],
  [undefined, 'USD', undefined],
])('finds what the service charged in %j', (raw, currency, expected) => {
  expect(extractProviderCostWithCurrency(raw, currency)).toEqual(expected)
})

it.each([
  [[], ['b', 'a'], ['a', 'b']],
  [['b', 'a'], [], ['a', 'b']],
  [['a', 'b'], ['c', 'b'], ['b']],
  [['a', 'b'], ['c'], ['a', 'b']],
])('searches of the knowledge bases %j and the chosen %j', (configured, selected, expected) => {
  expect(resolveKnowledgeBaseScope(configured, selected)).toEqual(expected)
})
