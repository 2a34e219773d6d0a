import type { LanguageModelV4FunctionTool } from '@ai-sdk/provider'
import type { Provider } from '@shared/data/provider'
import { testModel } from '@tests/support/testModel'
import { describe, expect, it } from 'vitest'

import { resolveQuorDocumentUpload, supportsNativePdf } from './documents'
import {
  resolveEffectiveThinkingBudget,
  resolveRequestedMaxOutputTokens,
  resolveToolCallLimit,
} from './limits'
import { normalizeToolSchemas } from './toolSchemas'

describe('schemas of tools', () => {
  const functionTool = (inputSchema: object, strict?: boolean): LanguageModelV4FunctionTool => ({
    type: 'function',
    name: 'f',
    inputSchema,
    ...(strict !== undefined && { strict }),
  })
  const b = { type: 'array', items: {} }
  const schema = {
    $schema: 'https://json-schema.org/draft-07/schema#',
    type: 'object',
    properties: {
      // A property may be called like a keyword.
      pattern: { type: 'string', pattern: '^a' },
      list: { type: 'array', items: { anyOf: [{ minLength: 1 }, { $id: 'x', type: 'null' }] } },
    },
    enum: [{ pattern: 'data' }],
  }

  it('lose what services refuse, and more in strict tools', () => {
    const { tools } = normalizeToolSchemas({ tools: [functionTool(schema), functionTool(schema, true)] })
    const [loose, strict] = tools!.map((cleaned) => (cleaned as LanguageModelV4FunctionTool).inputSchema)
    expect(loose).toEqual({
      type: 'object',
      properties: {
        pattern: { type: 'string', pattern: '^a' },
        list: { type: 'array', items: { anyOf: [{ minLength: 1 }, { type: 'null' }] } },
      },
      enum: [{ pattern: 'data' }],
    })
    expect(strict).toEqual({
      type: 'object',
      properties: {
        pattern: { type: 'string' },
        list: { type: 'array', items: { anyOf: [{}, { type: 'null' }] } },
      },
      enum: [{ pattern: 'data' }],
    })
  })

  it.each([
    [
      'of one branch or the other',
      { oneOf: [{ $ref: '#/$defs/a' }, { properties: { a: { type: 'null' }, b }, required: ['b', 'a'] }] },
    ],
    [
      'that refers to itself',
      { properties: { b }, allOf: [{ $ref: '#/$defs/a' }, { $ref: '#' }], required: ['gone'] },
    ],
  ])('join what a tool takes %s', (_name, odd) => {
    const a = { properties: { a: { type: 'string' } }, required: ['a'] }
    const { tools } = normalizeToolSchemas({ tools: [functionTool({ $defs: { a }, ...odd })] })
    const { inputSchema } = tools![0] as LanguageModelV4FunctionTool
    expect(Object.keys(inputSchema)).not.toContain('oneOf')
    expect(inputSchema).toMatchObject({ type: 'object', required: ['a'], properties: { a: {}, b } })
  })

  it('stay the same objects when nothing is wrong with them', () => {
    const fine = functionTool({ type: 'object', properties: {} }, true)
    const params = { tools: [fine] }
    expect(normalizeToolSchemas(params)).toBe(params)
    expect(normalizeToolSchemas({ tools: [fine, functionTool(schema)] }).tools?.[0]).toBe(fine)
  })
})

describe('limits', () => {
  it.each([
    [undefined, 20],
    [{}, 100],
    [{ maxToolCalls: 1000 }, 1000],
    [{ maxToolCalls: 1001 }, 100],
    [{ maxToolCalls: 0 }, 100],
    [{ maxToolCalls: 5, enableMaxToolCalls: false }, 100],
  ])('of tool calls for an assistant with %j: %i', (settings, limit) => {
    expect(resolveToolCallLimit(settings && { settings })).toBe(limit)
  })

  it('of an answer come from the request, the custom parameters, the assistant, then the model', () => {
    const claude = testModel('claude', { maxOutputTokens: 64_000 })
    const assistant = { settings: { enableMaxTokens: true, maxTokens: 3 } }
    expect(resolveRequestedMaxOutputTokens(1, 2, assistant, claude)).toBe(1)
    expect(resolveRequestedMaxOutputTokens(undefined, 2, assistant, claude)).toBe(2)
    expect(resolveRequestedMaxOutputTokens(undefined, '2', assistant, claude)).toBe(3)
    expect(
      resolveRequestedMaxOutputTokens(undefined, undefined, undefined, claude, 'anthropic-messages'),
    ).toBe(64_000)
    expect(resolveRequestedMaxOutputTokens(undefined, undefined, undefined, claude)).toBeUndefined()
  })

  it.each([
    [undefined, 7],
    [{ type: 'enabled', budgetTokens: 2048 }, 2048],
    [{ type: 'disabled', budgetTokens: 2048 }, undefined],
    [null, undefined],
  ])('of thinking as %j: %s', (thinking, budget) => {
    expect(resolveEffectiveThinkingBudget({ anthropic: { thinking } }, 'anthropic', 7)).toBe(budget)
  })
})

describe('documents', () => {
  const provider = (id: string) => ({ id }) as Provider
  it.each([
    ['openai', 'gpt-5', 'openai', true],
    ['openai', 'o3', 'openai-chat', true],
    ['someone', 'gpt-5', 'openai', false],
    ['anthropic', 'claude-sonnet-4-5', 'anthropic', true],
    ['deepseek', 'deepseek-chat', 'anthropic', false],
    ['vertexai', 'claude-opus-4-5', 'google-vertex-anthropic', true],
    ['gemini', 'gemma-3', 'google', false],
    ['someone', 'm', 'openai-compatible', false],
  ])('%s reads PDF files with %s over %s: %s', (id, modelId, sdkProviderId, expected) => {
    expect(supportsNativePdf(provider(id), testModel(modelId), sdkProviderId)).toBe(expected)
  })

  it('go ahead of the request to the gateway that takes them', () => {
    const config = { providerSettings: { baseURL: 'https://example.com', apiKey: 'key' } }
    const upload = { baseURL: 'https://example.com', apiKey: 'key' }
    expect(resolveQuorDocumentUpload(provider('zentriin'), 'openai-responses', config)).toEqual(upload)
    expect(resolveQuorDocumentUpload(provider('zentriin'), 'anthropic-messages', config)).toBeUndefined()
    expect(resolveQuorDocumentUpload(provider('openai'), 'openai-responses', config)).toBeUndefined()
  })
})
