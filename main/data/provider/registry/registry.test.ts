import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { describe, expect, it, onTestFinished } from 'vitest'
import { z } from 'zod'

import { isUsableModelId, REASONING_FORMAT_PROFILES } from '@shared/data/model'
import {
  CLAUDE_CODE_PROVIDER_ID,
  GROK_CLI_PROVIDER_ID,
  LOCAL_EMBEDDING_PROVIDER_ID,
  OPENAI_CODEX_PROVIDER_ID,
  SystemProviderIdSchema,
  ZENTRIAI_PROVIDER_ID,
} from '@shared/data/provider'
import { FAMILIES } from '@main/ai/providers/images/dashScope'
import { testApi } from '@tests/support/testApi'

import { ProviderRegistryService, providerRegistryService } from '../ProviderRegistryService'
import { applyCapabilityOverride, applyPresetAndOverride, mergePresetModel } from './mergePresets'
import {
  ModelPresetSchema,
  type ProviderModelOverride,
  ProviderModelOverrideSchema,
  ProviderPresetSchema,
} from './presets'
import { RegistryLoader } from './RegistryLoader'

const SHIPPED = join(import.meta.dirname, '../../../../resources/provider-registry')

const loaderOf = (folder: string) =>
  new RegistryLoader({
    providers: join(folder, 'providers.json'),
    models: join(folder, 'models.json'),
    providerModels: join(folder, 'provider-models.json'),
  })

describe('the shipped files', () => {
  const loader = loaderOf(SHIPPED)
  const models = (file: string) =>
    (JSON.parse(readFileSync(join(SHIPPED, file), 'utf8')) as { models: { id: string }[] }).models

  it('fit their schemas', () => {
    expect(() => z.array(ProviderPresetSchema.strict()).parse(loader.loadProviders())).not.toThrow()
    expect(() =>
      z.array(ProviderModelOverrideSchema.strict()).parse(loader.loadProviderModels()),
    ).not.toThrow()
    expect(() => z.array(ModelPresetSchema.strict()).parse(models('models.json'))).not.toThrow()
  })

  it('describe the providers that the application knows by name, and no others', () => {
    const others = [
      CLAUDE_CODE_PROVIDER_ID,
      OPENAI_CODEX_PROVIDER_ID,
      GROK_CLI_PROVIDER_ID,
      LOCAL_EMBEDDING_PROVIDER_ID,
      ZENTRIAI_PROVIDER_ID,
    ]
    const ids = loader.loadProviders().map(({ id }) => id)
    expect(new Set(ids)).toEqual(new Set([...SystemProviderIdSchema.options, ...others]))
    for (const { id, defaultChatEndpoint, endpointConfigs } of loader.loadProviders()) {
      if (defaultChatEndpoint) expect(endpointConfigs, id).toHaveProperty(defaultChatEndpoint)
    }
  })

  it('name each model once, and correct only providers and models that exist', () => {
    const ids = models('models.json').map((model) => model.id)
    expect(ids.filter((id, i) => ids.indexOf(id) !== i || !isUsableModelId(id))).toEqual([])
    for (const { providerId, modelId, replaceWith = modelId } of loader.loadProviderModels()) {
      expect(loader.findProvider(providerId), providerId).toBeDefined()
      expect([ids.includes(modelId), ids.includes(replaceWith)], modelId).toEqual([true, true])
    }
  })
})

const offeredChatModels = () => {
  const loader = loaderOf(SHIPPED)
  return loader.loadProviderModels().filter(({ modelId, disabled, endpointTypes }) => {
    const capabilities = loader.findModel(modelId)?.capabilities ?? []
    const isOther = capabilities.some((one) =>
      /^(?:embedding|rerank|.*-generation|audio-transcript)$/.test(one),
    )
    return !disabled && !isOther && !endpointTypes?.includes('openai-text-to-speech')
  })
}

it('knows of every chat model that is still offered how much it reads', () => {
  const loader = loaderOf(SHIPPED)
  const unknown = offeredChatModels().filter(
    ({ modelId, limits }) => !(limits?.contextWindow ?? loader.findModel(modelId)?.contextWindow),
  )
  expect(unknown.map(({ providerId, modelId }) => `${providerId} ${modelId}`)).toEqual([])
})

/** Chat models whose price nobody has found, or which have one that the registry can't express. */
const UNPRICED = {
  doubao: ['seed-2.1-turbo', 'seed-2.1-pro'],
  zhipu: ['glm-5.3-flashx', 'glm-4.6', 'glm-4.5', 'glm-4.5v'],
  minimax: ['minimax-m4', 'minimax-m3.1-flash'],
  perplexity: ['sonar', 'sonar-pro', 'sonar-reasoning-pro', 'sonar-deep-research'],
  groq: ['gpt-oss-120b', 'gpt-oss-20b'],
}
/** Paid by subscription, or not at all. */
const UNBILLED = [CLAUDE_CODE_PROVIDER_ID, OPENAI_CODEX_PROVIDER_ID, GROK_CLI_PROVIDER_ID, 'ollama']

it('has a price for every chat model that is still offered, but for those known to have none', () => {
  const unpriced = offeredChatModels().filter(
    ({ providerId, pricing }) => !pricing && !UNBILLED.includes(providerId),
  )
  const found = Object.groupBy(unpriced, ({ providerId }) => providerId)
  const names = Object.entries(found).map(([id, models]) => [id, models!.map(({ modelId }) => modelId)])
  expect(Object.fromEntries(names)).toEqual(UNPRICED)
})

it.each([
  ['openai/gpt-4o:free', 'gpt-4o'],
  ['gpt-4o-2024-11-20', 'gpt-4o'],
  ['us.anthropic.claude-sonnet-4-20250514-v1:0', 'claude-sonnet-4'],
  ['us-gov.anthropic.claude-sonnet-4-5-20250929-v1:0', 'claude-sonnet-4-5'],
  ['claude-opus-5@default', 'claude-opus-5'],
  ['anthropic/claude-3.7-sonnet:thinking', 'claude-3-7-sonnet'],
  ['Pro/deepseek-ai/DeepSeek-V3.2', 'deepseek-v3.2'],
  ['qwen3:8b', 'qwen3-8b'],
  ['llama3.2-vision:latest', 'llama-3.2-vision'],
  ['kimi-k2-thinking', 'kimi-k2-thinking'],
  ['gpt-oss:20b', 'gpt-oss-20b'],
  ['deepseek-r1:7b', 'deepseek-r1'],
  ['moonshotai/kimi-k2:free', 'kimi-k2'],
  ['gpt-4o-search-preview-2025-03-11', 'gpt-4o-search-preview'],
  ['mystery', undefined],
])('%s is the model %s', (id, expected) => {
  expect(loaderOf(SHIPPED).findModel(id)?.id).toBe(expected)
})

/** As services list them, from their documentation and model pages. */
const LISTED: Record<string, string[]> = {
  'function-call image-recognition': [
    'gpt-4o-2024-08-06',
    'gpt-4.1-mini-2025-04-14',
    'gpt-4-turbo-2024-04-09',
    'claude-3-5-sonnet-20241022',
    'claude-3-5-sonnet-latest',
    'claude-3-5-sonnet-v2@20241022',
    'anthropic.claude-3-haiku-20240307-v1:0',
    'gemini-2.0-flash-001',
    'gemini-2.0-flash-lite-001',
    'google/gemini-2.0-flash-exp:free',
    'google/gemini-flash-1.5',
    'gemini-1.5-pro-002',
    'mistral-medium-2508',
    'mistral-small-2506',
    'mistralai/mistral-small-3.2-24b-instruct',
    'pixtral-12b-2409',
    'accounts/fireworks/models/llama4-maverick-instruct-basic',
    'meta-llama/llama-4-scout-17b-16e-instruct',
    'us.amazon.nova-lite-v1:0',
  ],
  'function-call reasoning image-recognition': [
    'gpt-5-2025-08-07',
    'o4-mini-2025-04-16',
    'openai/o4-mini-high',
    'claude-opus-4-1-20250805',
    'anthropic/claude-sonnet-4.5',
    'claude-4-sonnet',
    'us.anthropic.claude-sonnet-4-5-20250929-v1:0',
    'gemini-flash-latest',
    'gemini-2.5-flash-preview-09-2025',
    'models/gemini-2.5-pro-exp-03-25',
    'x-ai/grok-4-0709',
    'doubao-seed-1-6-250615',
  ],
  'function-call reasoning': [
    'o3-mini-2025-01-31',
    'openai/gpt-oss-20b:free',
    'gpt-oss:120b-cloud',
    'accounts/fireworks/models/deepseek-v3p1',
    'accounts/fireworks/models/glm-4p6',
    'deepseek-r1:8b',
    'us.deepseek.r1-v1:0',
    'magistral-medium-2506',
    'qwen-plus-latest',
    'qwen-turbo-2025-04-28',
    'qwen3:1.7b',
    'qwen3:30b-a3b-q4_K_M',
    'Qwen/Qwen3-235B-A22B-fp8-tput',
    'z-ai/glm-4.5-air:free',
    'MiniMaxAI/MiniMax-M1-80k',
    'grok-3-mini-fast-latest',
    'hunyuan-t1-latest',
  ],
  'function-call': [
    'gpt-3.5-turbo-0125',
    'mistral-large-2411',
    'open-mixtral-8x22b',
    'codestral-2501',
    'devstral-small-2507',
    'qwen-max-latest',
    'qwen2.5:14b-instruct-q4_K_M',
    'Qwen/Qwen2.5-72B-Instruct-Turbo',
    'qwen3-coder:30b',
    'accounts/fireworks/models/llama-v3p3-70b-instruct',
    'llama-3.3-70b-versatile',
    'llama3.1:8b',
    'llama3.2:latest',
    '@cf/meta/llama-3.1-8b-instruct',
    'deepseek/deepseek-chat-v3-0324',
    'kimi-k2-0905-preview',
    'moonshot-v1-128k',
    'command-r-08-2024',
    'glm-4-flash-250414',
    'doubao-1-5-pro-32k-250115',
    'ernie-4.5-turbo-128k',
  ],
  'image-recognition': [
    'qwen-vl-max-latest',
    'gemma3:27b-it-qat',
    'Qwen/Qwen2.5-VL-32B-Instruct',
    'llava:7b',
  ],
  reasoning: ['o1-mini-2024-09-12', 'deepseek-r1-distill-llama-70b'],
  'image-generation': ['gemini-2.5-flash-image-preview', 'black-forest-labs/FLUX.1-schnell'],
  embedding: ['nomic-embed-text:latest', 'BAAI/bge-m3'],
  rerank: ['Pro/BAAI/bge-reranker-v2-m3'],
}

it('knows what models can do by the names that services give them', () => {
  const loader = loaderOf(SHIPPED)
  const unknown = Object.entries(LISTED).flatMap(([needed, ids]) =>
    ids.filter(
      (id) => !needed.split(' ').every((one) => loader.findModel(id)?.capabilities.includes(one as never)),
    ),
  )
  expect(unknown).toEqual([])
})

it('knows the models of Alibaba that draw, however they are asked', () => {
  const loader = loaderOf(SHIPPED)
  const unknown = FAMILIES.flatMap(({ models }) => models).filter((id) => {
    const { modelId, endpointTypes } = loader.findOverride('dashscope', id) ?? {}
    return modelId !== id || endpointTypes?.[0] !== 'openai-image-generation'
  })
  expect(unknown).toEqual([])
})

it('takes no word on the newest release for one on an old release that it knows', () => {
  const loader = loaderOf(SHIPPED)
  expect(loader.findOverride('mistral', 'mistral-large-latest')).toBeDefined()
  expect(loader.findOverride('mistral', 'mistral-large-2512')).toBeDefined()
  expect(loader.findOverride('mistral', 'mistral-large-2411')).toBeUndefined()
})

describe('merging', () => {
  it.each([
    [undefined, ['function-call', 'reasoning']],
    [{ add: ['reasoning', 'rerank'], remove: ['function-call'] }, ['reasoning', 'rerank']],
    [{ force: ['embedding'] }, ['embedding']],
    [{ force: [] }, ['function-call', 'reasoning']],
  ] as const)('corrects capabilities by %j', (correction, expected) => {
    expect(applyCapabilityOverride(['function-call', 'reasoning'], correction as never)).toEqual(expected)
  })

  it('prices a model only in both directions', () => {
    const tier = (perMillionTokens: number) => ({ perMillionTokens, currency: 'USD' })
    const preset = { id: 'm', capabilities: [], pricing: { input: tier(1) } }
    const override = (pricing: object) => ({ providerId: 'p', modelId: 'm', pricing })
    expect(applyPresetAndOverride(preset).pricing).toBeUndefined()
    expect(applyPresetAndOverride(preset, override({ output: tier(2) })).pricing).toEqual({
      input: tier(1),
      output: tier(2),
    })
  })

  it('says what takes the place of a withdrawn model', () => {
    const override = { providerId: 'p', modelId: 'm', disabled: true, replaceWith: 'n' }
    expect(mergePresetModel({ id: 'm', capabilities: [] }, override, 'mine')).toMatchObject({
      id: 'mine::m',
      name: 'm',
      isEnabled: false,
      replaceWith: 'mine::n',
    })
  })
})

describe('the catalogue', () => {
  it('keeps the withdrawn models apart', async () => {
    await testApi()
    const openai = providerRegistryService.getLoader().findProvider('openai')!
    const available = providerRegistryService.listProviderPresetModels('mine', openai)
    const withdrawn = providerRegistryService.listProviderPresetModels('mine', openai, true)
    expect(available.map((model) => model.id)).toContain('mine::gpt-4o')
    expect(withdrawn.map((model) => model.id)).toContain('mine::gpt-4.1-nano')
    expect(available.some((model) => withdrawn.some((gone) => gone.id === model.id))).toBe(false)
    expect(providerRegistryService.listProviderRegistryModels({ providerId: 'mine' })).toEqual([])
  })
})

describe('how thinking is told', () => {
  const profileOf = (providerId: string, modelId: string) =>
    providerRegistryService.lookupModel(providerId, modelId).reasoningProfile

  it('depends on the provider that serves the model', async () => {
    await testApi()
    const { anthropic, gemini } = REASONING_FORMAT_PROFILES
    expect(profileOf('anthropic', 'claude-opus-4-7').wire).toBe(anthropic.wire)
    expect(profileOf('anthropic', 'claude-sonnet-4-5').wire).toBe(anthropic.budgetWire)
    expect(profileOf('gemini', 'gemini-2.5-flash').wire).toBe(gemini.budgetWire)
    const target = (providerId: string, modelId: string) => {
      const { wire } = profileOf(providerId, modelId)
      return 'off' in wire ? wire.off?.operations[0]?.target : undefined
    }
    expect(target('dashscope', 'qwen-plus')).toBe('enable_thinking')
    expect(target('zhipu', 'glm-4.6')).toBe('thinking.type')
    expect(target('groq', 'openai/gpt-oss-20b')).toBe('reasoningEffort')
  })

  it('follows the contract of a provider for the endpoint in use', async () => {
    await testApi()
    const model = { apiModelId: 'us.anthropic.claude-opus-4-7', presetModelId: 'claude-opus-4-7' }
    const provider = { id: 'mine', presetProviderId: 'aws-bedrock' }
    const wireFor = (endpointType?: 'openai-chat-completions' | 'anthropic-messages') =>
      JSON.stringify(providerRegistryService.resolveReasoningProfile(provider, model, endpointType).wire)
    expect(wireFor('openai-chat-completions')).toContain('reasoningConfig.maxReasoningEffort')
    expect(wireFor('anthropic-messages')).toContain('thinking.type')
  })
})

/** A registry of one provider, "p". */
function registryOf(overrides: ProviderModelOverride[]): RegistryLoader {
  const folder = mkdtempSync(join(tmpdir(), 'vorelith-registry-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const write = (file: string, content: object) => writeFileSync(join(folder, file), JSON.stringify(content))
  write('providers.json', { wires: {}, providers: [{ id: 'p', name: 'P' }] })
  write('models.json', { models: [] })
  write('provider-models.json', { overrides })
  return loaderOf(folder)
}

it('finds an override by the provider’s own id before a similar one', () => {
  const overrides = [
    { providerId: 'p', modelId: 'a', apiModelId: 'x', modelVariants: ['b'] },
    { providerId: 'p', modelId: 'b' },
  ]
  const loader = registryOf(overrides)
  expect(loader.findOverride('p', 'b')).toEqual(overrides[1])
  expect(loader.findOverride('p', 'X')).toEqual(overrides[0])
  expect(loader.findOverride('q', 'b')).toBeUndefined()
})

it('lists a model that only its provider describes', () => {
  const service = new ProviderRegistryService(
    registryOf([{ providerId: 'p', modelId: 'own', capabilities: { add: ['rerank'] } }]),
  )
  const preset = service.getLoader().findProvider('p')!
  expect(service.listProviderPresetModels('mine', preset)).toMatchObject([
    { id: 'mine::own', name: 'own', capabilities: ['rerank'], presetModelId: 'own' },
  ])
})
