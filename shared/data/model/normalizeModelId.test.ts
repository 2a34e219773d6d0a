import { describe, expect, it } from 'vitest'

import {
  getDefaultGroupName,
  getLowerBaseModelName,
  normalizeModelId,
  stripVariantSuffixes,
} from './normalizeModelId'
import { deriveResolvedModelName } from './resolvedModelName'

describe('normalizeModelId', () => {
  it.each([
    ['GPT-4o', 'gpt-4o'],
    ['openai/gpt-4o:free', 'gpt-4o'],
    ['azure-openai-gpt-4o-2024-08-06', 'gpt-4o'],
    ['gpt-4-0613', 'gpt-4'],
    ['mistral-large-2411', 'mistral-large'],
    ['us.anthropic.claude-sonnet-4-20250514-v1:0', 'claude-sonnet-4'],
    ['us-gov.anthropic.claude-sonnet-4-5-20250929-v1:0', 'claude-sonnet-4-5'],
    ['claude-opus-5@default', 'claude-opus-5'],
    ['anthropic--claude-3.5-sonnet', 'claude-3-5-sonnet'],
    ['claude-3-5-sonnet-20241022', 'claude-3-5-sonnet'],
    ['mm-m2', 'minimax-m2'],
    ['deepseek-ai/DeepSeek-R1-Distill-Qwen-1.5B', 'deepseek-r1-distill-qwen'],
    ['Qwen/Qwen3-30B-A3B-Instruct-2507-FP8', 'qwen3-a3b-instruct'],
    ['meta_llama_3.1', 'llama-3-1'],
    ['glm-4.6-no-think', 'glm-4-6'],
    ['phi-4-non-reasoning', 'phi-4-non-reasoning'],
    ['web-', 'web-'],
  ])('%s is %s', (id, expected) => {
    expect(normalizeModelId(id)).toBe(expected)
    expect(normalizeModelId(expected)).toBe(expected)
  })

  it.each([
    ['qwen3:8b', 'qwen3-8b'],
    ['qwen3:8b-fp16', 'qwen3-8b'],
    ['llama3.1:latest', 'llama3-1'],
    ['openai/gpt-oss-120b:exacto', 'gpt-oss-120b'],
    ['Qwen/Qwen2.5-1.5B-Instruct', 'qwen2-5-1-5b-instruct'],
  ])('%s with its size is %s', (id, expected) => {
    expect(normalizeModelId(id, { keepParameterSize: true })).toBe(expected)
  })
})

it.each([
  ['llama:free', 'llama'],
  [':free', ':free'],
  ['Model (free)', 'Model'],
  ['a-no-think', 'a'],
  ['a-anti-think', 'a-anti-think'],
  ['a-free-search', 'a-free'],
])('stripVariantSuffixes takes one suffix off %s', (id, expected) => {
  expect(stripVariantSuffixes(id)).toBe(expected)
})

it('leaves official names with a suffix alone', () => {
  expect(stripVariantSuffixes('o3-high', { officialModelsWithSuffix: new Set(['o3-high']) })).toBe('o3-high')
})

it.each([
  ['accounts/fireworks/models/kimi-k2p5', 'kimi-k2.5'],
  ['Qwen/Qwen3-8B:free', 'qwen3-8b'],
  ['gpt-oss:20b-cloud', 'gpt-oss:20b-cloud'],
  ['kimi-k2:cloud', 'kimi-k2'],
])('the base name of %s is %s', (id, expected) => {
  expect(getLowerBaseModelName(id)).toBe(expected)
})

it.each([
  ['Qwen/Qwen3-8B', undefined, 'qwen'],
  ['gpt-4o-mini', undefined, 'gpt-4o'],
  ['gpt-4o-mini', 'silicon', 'gpt'],
  ['llama3:8b', undefined, 'llama3'],
  ['Sonar', undefined, 'sonar'],
  [String.raw`C:\models\llama-3-8b.gguf`, undefined, 'llama-3'],
])('%s of %s belongs to the group %s', (id, providerId, expected) => {
  expect(getDefaultGroupName(id, providerId)).toBe(expected)
})

it.each([
  ['gpt-4o', 'GPT-4o', 'gpt-4o', 'GPT-4o'],
  ['gpt-4o-2024-08-06', 'GPT-4o', 'gpt-4o', 'GPT-4o (2024-08-06)'],
  ['openai/gpt-4o', 'GPT-4o', 'gpt-4o', 'OpenAI: GPT-4o'],
  ['deepseek-r1:free', 'DeepSeek R1', null, 'DeepSeek R1 (free)'],
  [
    'us.anthropic.claude-sonnet-4-20250514-v1:0',
    'Claude Sonnet 4',
    null,
    'us.anthropic: Claude Sonnet 4 (20250514-v1:0)',
  ],
  ['claude-opus-4-1', null, null, 'Claude Opus 4.1'],
  ['Qwen/Qwen3-8B', null, null, 'Qwen: Qwen3 8B'],
])('the name of %s, known as %s, is "%4$s"', (rawId, curated, canonical, expected) => {
  expect(deriveResolvedModelName(rawId, curated, canonical)).toBe(expected)
})
