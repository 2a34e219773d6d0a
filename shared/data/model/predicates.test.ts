import { testModel } from '@tests/support/testModel'
import { describe, expect, it } from 'vitest'

import type { Model } from './model'
import {
  getModelSupportedVerbosity,
  isAnthropicModel,
  isClaude45ReasoningModel,
  isClaude47SeriesModel,
  isClaude4SeriesModel,
  isClaudeReasoningModel,
  isFreeModel,
  isGPT51SeriesModel,
  isGPT5FamilyModel,
  isGPT5SeriesModel,
  isGatewayRoutableModel,
  isGeminiModel,
  isMaxTemperatureOneModel,
  isNonChatModel,
  isOpenAIModel,
  isSupportTemperatureModel,
  isTemperatureTopPMutuallyExclusiveModel,
  supportsServerToolFunctionMixing,
} from './predicates'

describe('families, by real model names', () => {
  it.each([
    [
      'isOpenAIModel',
      isOpenAIModel,
      ['gpt-4o', 'openai/gpt-5.1', 'o3-mini', 'chatgpt-4o-latest', 'azure-gpt-4.1'],
      ['ollama', 'o5x', 'claude-3-opus'],
    ],
    ['isGeminiModel', isGeminiModel, ['gemini-2.5-pro', 'google/gemini-3-pro-preview'], ['gemma-3-27b-it']],
    [
      'isAnthropicModel',
      isAnthropicModel,
      ['claude-opus-4-1', 'us.anthropic.claude-sonnet-4-20250514-v1:0', 'anthropic/claude-3.5-haiku'],
      ['gpt-4o'],
    ],
    [
      'isGPT5SeriesModel',
      isGPT5SeriesModel,
      ['gpt-5', 'gpt-5-mini', 'gpt-5-2025-08-07'],
      ['gpt-5.1', 'gpt-5.2-pro', 'gpt-4.1'],
    ],
    ['isGPT51SeriesModel', isGPT51SeriesModel, ['gpt-5.1', 'gpt-5.1-codex'], ['gpt-5', 'gpt-5.2']],
    ['isGPT5FamilyModel', isGPT5FamilyModel, ['gpt-5', 'gpt-5.2'], ['gpt-4o']],
    [
      'isClaudeReasoningModel',
      isClaudeReasoningModel,
      ['claude-3-7-sonnet-20250219', 'claude-sonnet-4-5', 'claude-opus-4-20250514'],
      ['claude-3-5-sonnet-20241022', 'claude-3-opus-20240229'],
    ],
    [
      'isClaude4SeriesModel',
      isClaude4SeriesModel,
      ['claude-opus-4-20250514', 'claude-haiku-4.5'],
      ['claude-3-7-sonnet-latest'],
    ],
    [
      'isClaude45ReasoningModel',
      isClaude45ReasoningModel,
      ['claude-sonnet-4-5-20250929'],
      ['claude-opus-4-1', 'claude-sonnet-4-20250514'],
    ],
    [
      'isClaude47SeriesModel',
      isClaude47SeriesModel,
      ['claude-opus-4-7'],
      ['claude-opus-4-6', 'claude-sonnet-4-5'],
    ],
    [
      'isTemperatureTopPMutuallyExclusiveModel',
      isTemperatureTopPMutuallyExclusiveModel,
      ['claude-opus-4-1', 'claude-haiku-4-5'],
      ['claude-sonnet-4-0'],
    ],
    [
      'isSupportTemperatureModel',
      isSupportTemperatureModel,
      ['gpt-4o', 'gpt-5-chat-latest', 'gpt-oss-20b'],
      ['gpt-5-mini', 'o3', 'o4-mini'],
    ],
    [
      'isMaxTemperatureOneModel',
      isMaxTemperatureOneModel,
      ['claude-sonnet-4', 'kimi-k2', 'glm-4.6'],
      ['gpt-4o', 'qwen3-max'],
    ],
    ['isFreeModel', isFreeModel, ['deepseek/deepseek-r1:free', 'Model (Free)'], ['freepik', 'gpt-4o']],
  ])('%s', (_, matches, members, others) => {
    for (const id of members) expect(matches(testModel(id)), id).toBe(true)
    for (const id of others) expect(matches(testModel(id)), id).toBe(false)
  })

  it.each([
    ['gemini-2.5-flash', false],
    ['google/gemini-1.5-pro', false],
    ['gemini-3-pro-preview', true],
    ['gpt-4o', true],
  ])('%s mixes server tools with functions: %s', (id, mixes) => {
    expect(supportsServerToolFunctionMixing(id)).toBe(mixes)
  })
})

it.each<[string, Partial<Model>, boolean]>([
  ['a chat model', { capabilities: ['function-call'] }, false],
  ['an embedding model', { capabilities: ['embedding'], endpointTypes: ['openai-chat-completions'] }, true],
  ['a picture model', { capabilities: ['image-generation'] }, true],
  [
    'a chat model that draws',
    { capabilities: ['image-generation'], outputModalities: ['text', 'image'] },
    false,
  ],
  [
    'a chat model that draws, by its endpoint',
    { capabilities: ['image-generation'], endpointTypes: ['google-generate-content'] },
    false,
  ],
  ['a voice', { endpointTypes: ['openai-text-to-speech'] }, true],
  ['a transcriber', { capabilities: ['audio-transcript'], outputModalities: ['text'] }, true],
  ['a film maker', { capabilities: ['video-generation'], outputModalities: ['video'] }, true],
  [
    'a chat model that speaks',
    { capabilities: ['audio-generation'], outputModalities: ['text', 'audio'] },
    false,
  ],
])('%s is not for chat: %3$s', (_, fields, expected) => {
  const subject = testModel('m', fields)
  expect(isNonChatModel(subject)).toBe(expected)
  expect(isGatewayRoutableModel(subject)).toBe(!expected)
})

it.each([
  ['gpt-4o', [undefined]],
  ['gpt-5-chat-latest', [undefined, null, 'medium']],
  ['gpt-5.1-codex', [undefined, null, 'medium']],
  ['gpt-5.3-codex', [undefined, null, 'low', 'medium', 'high']],
  ['gpt-5', [undefined, null, 'low', 'medium', 'high']],
])('%s accepts the verbosities %j', (id, expected) => {
  expect(getModelSupportedVerbosity(testModel(id))).toEqual(expected)
})
