import type { EndpointType } from '@shared/data/model'
import {
  buildEndpointBaseURLs,
  resolveBaseURL,
  type CreateProviderDto,
  formatBaseURL,
  routeToEndpoint,
} from '@shared/data/provider'
import { testProviders } from '@tests/modelServer/testProviders'
import { createLanguageModel } from '@tests/support/languageModel'
import { generateText } from 'ai'
import { afterAll, afterEach, beforeAll, describe, expect, it, vi } from 'vitest'

import { providerService } from '../../data/provider/ProviderService'
import {
  getExtraHeaders,
  resolveAiSdkProviderId,
  resolveEffectiveEndpoint,
  resolveProviderOptionsKey,
} from './endpoints'
import { formatPrivateKey } from './privateKeys'
import { resolveProviderAiSdkConfig } from './sdkConfig'
import { vertexAiService } from './vertex/VertexAiService'

let world: Awaited<ReturnType<typeof testProviders>>
beforeAll(async () => {
  world = await testProviders()
})
afterEach(() => vi.unstubAllEnvs())
afterAll(() => world.stop())

const KEY = 'A'.repeat(64) + 'B'.repeat(36)
const PEM = `-----BEGIN PRIVATE KEY-----\n${'A'.repeat(64)}\n${'B'.repeat(36)}\n-----END PRIVATE KEY-----`

describe('addresses', () => {
  it.each<[string, string, EndpointType | undefined, string]>([
    ['https://h/', 'mine', undefined, 'https://h/v1'],
    ['https://h/v3', 'mine', undefined, 'https://h/v3'],
    [' https://h/x# ', 'mine', undefined, 'https://h/x'],
    ['https://h', 'perplexity', undefined, 'https://h'],
    ['https://h', 'mine', 'google-generate-content', 'https://h/v1beta'],
    ['https://h/v1', 'mine', 'ollama-chat', 'https://h/api'],
    ['https://h/api/chat', 'ollama', undefined, 'https://h/api'],
    ['', 'mine', undefined, ''],
  ])('"%s" of %s for %s is "%s"', (typed, id, endpointType, expected) => {
    expect(formatBaseURL(typed, { id }, endpointType)).toBe(expected)
  })

  it.each([
    ['https://h/v1/chat/completions', 'https://h/v1'],
    ['https://h/v1beta/models/gemini-4:generateContent/', 'https://h/v1beta'],
    ['http://messages', 'http://messages/v1'],
  ])('"%s" is pasted for "%s"', (typed, expected) => {
    expect(resolveBaseURL(typed, { id: 'mine' }).baseURL).toBe(expected)
  })

  it.each([
    [' https://h/v1/ ', 'https://h/v1', ''],
    ['https://h/v1/chat/completions#', 'https://h/v1', 'chat/completions'],
    ['https://h/models/g:streamGenerateContent#', 'https://h/models/g', 'streamGenerateContent'],
    ['https://h/other#', 'https://h/other', ''],
  ])('"%s" splits into "%s" and "%s"', (host, baseURL, endpoint) => {
    expect(routeToEndpoint(host)).toEqual({ baseURL, endpoint })
  })

  it('are known for every endpoint that has one', () => {
    const endpointConfigs = {
      'openai-chat-completions': { baseUrl: 'https://h' },
      'anthropic-messages': { baseUrl: 'https://h/typed/messages#' },
      'openai-embeddings': {},
    }
    expect(buildEndpointBaseURLs({ id: 'mine', endpointConfigs })).toEqual({
      'openai-chat-completions': 'https://h/v1',
      'anthropic-messages': 'https://h/typed',
    })
  })
})

describe('the endpoint of a call', () => {
  const provider = (more: Partial<CreateProviderDto> = {}, preset?: string) =>
    world.createProvider(preset, 'openai-chat-completions', 'https://usual', more)
  const model = (apiModelId: string, endpointTypes?: EndpointType[]) =>
    ({ id: `p::${apiModelId}`, endpointTypes }) as const

  it('is that of the model, at the usual address when it has none of its own', () => {
    expect(resolveEffectiveEndpoint(provider(), model('m', ['anthropic-messages']))).toEqual({
      endpointType: 'anthropic-messages',
      baseUrl: 'https://usual',
    })
  })

  it('moves with the usual one, unless the user has put it elsewhere', () => {
    const moved = world.createProvider('openai', 'openai-responses', 'https://relay')
    const baseUrlOf = (type: EndpointType) => resolveEffectiveEndpoint(moved, model('m', [type])).baseUrl
    expect(baseUrlOf('openai-embeddings')).toBe('https://relay')
    moved.endpointConfigs!['openai-image-edit'] = { baseUrl: 'https://pictures' }
    expect(baseUrlOf('openai-image-edit')).toBe('https://pictures')
  })

  it.each<[string, EndpointType, moved: string, EndpointType, string]>([
    ['gemini', 'google-generate-content', 'https://relay/g', 'openai-image-generation', 'https://relay/g'],
    [
      'deepseek',
      'openai-chat-completions',
      'https://relay/v1',
      'anthropic-messages',
      'https://relay/anthropic',
    ],
  ])('takes no key of a relay to %s', (preset, usual, moved, type, expected) => {
    const relay = world.createProvider(preset, usual, moved)
    expect(resolveEffectiveEndpoint(relay, model('m', [type])).baseUrl).toBe(expected)
  })

  it('is the one of the maker at a gateway, unless the user moved the gateway', () => {
    const aihubmix = world.createProvider('aihubmix', 'openai-chat-completions', 'https://aihubmix.com')
    expect(resolveEffectiveEndpoint(aihubmix, model('claude-sonnet-4'))).toEqual({
      endpointType: 'anthropic-messages',
      baseUrl: 'https://aihubmix.com',
      providerOptionsKey: 'anthropic',
    })
    expect(
      resolveEffectiveEndpoint(aihubmix, model('claude-sonnet-4', ['openai-responses'])),
    ).not.toHaveProperty('providerOptionsKey')
    const moved = world.createProvider('aihubmix', 'openai-chat-completions', 'https://proxy')
    expect(resolveEffectiveEndpoint(moved, model('claude-sonnet-4')).baseUrl).toBe('https://proxy')
  })

  it.each([
    ['azure-openai', 'openai-chat-completions', 'https://h.openai.azure.com', 'azure-anthropic', 'anthropic'],
    ['vertexai', 'google-generate-content', '', 'google-vertex-anthropic', 'vertex'],
  ] as const)('is that of Claude for its models at %s', async (preset, usual, host, spokenBy, key) => {
    const google = { type: 'iam-gcp', project: 'p', location: 'eu' } as const
    const cloud = world.createProvider(preset, usual, host, { authConfig: google })
    const claude = world.createModel(cloud, 'claude-typed-by-hand')
    expect(resolveEffectiveEndpoint(cloud, claude).endpointType).toBe('anthropic-messages')
    const { config } = await resolveProviderAiSdkConfig(cloud, claude)
    expect(config).toMatchObject({ providerId: spokenBy, providerOptionsKey: key })
  })

  it.each<[string | undefined, EndpointType | undefined, string]>([
    ['openai', 'openai-chat-completions', 'openai-chat'],
    ['openai', 'openai-responses', 'openai'],
    ['azure', 'openai-responses', 'azure-responses'],
    ['zentriin', 'openai-chat-completions', 'zentriin-chat'],
    ['unheard-of', 'openai-responses', 'openai-compatible'],
    ['constructor', 'openai-responses', 'openai-compatible'],
    ['openai', undefined, 'openai-compatible'],
  ])('with the adapter %s over %s is spoken by %s', (adapterFamily, endpointType, expected) => {
    const endpointConfigs = endpointType && { [endpointType]: { adapterFamily } }
    expect(resolveAiSdkProviderId({ endpointConfigs }, endpointType)).toBe(expected)
  })

  it.each([
    ['openai-chat', {}, 'openai'],
    ['google-vertex-anthropic', {}, 'vertex'],
    ['openai-compatible', { actualProviderId: 'mine' }, 'mine'],
    ['newapi', { endpointType: 'anthropic-messages' }, 'anthropic'],
    ['newapi', { endpointType: 'openai-chat-completions' }, 'newapi'],
    ['newapi', { gatewayProviderOptionsKey: 'google' }, 'google'],
    ['openrouter', {}, 'openrouter'],
  ] as const)('%s with %j reads the options "%s"', (id, context, expected) => {
    expect(resolveProviderOptionsKey(id, context)).toBe(expected)
  })

  it('carries the name of the program where a service wants it', () => {
    const settings = { extraHeaders: { 'x-source': 'a', Other: 'b' } }
    expect(getExtraHeaders({ id: 'radeon-cloud', settings })).toEqual({
      Other: 'b',
      'X-Source': 'zentri-studio',
    })
    expect(getExtraHeaders({ id: 'mine', settings })).toEqual(settings.extraHeaders)
  })
})

describe('what the SDK is given', () => {
  type Case = [
    string,
    EndpointType,
    string,
    string,
    Partial<CreateProviderDto>,
    string,
    object,
    string | undefined,
  ]
  const google = {
    type: 'iam-gcp',
    project: 'p',
    location: 'eu',
    credentials: { private_key: KEY, client_email: 'me' },
  } as const
  const googleCredentials = expect.objectContaining({ clientEmail: 'me', privateKey: PEM })

  it.each<Case>([
    // preset, endpoint, host, model, record, SDK provider, settings, credential
    [
      'aws-bedrock',
      'openai-chat-completions',
      '',
      'claude',
      { authConfig: { type: 'iam-aws', region: ' ', accessKeyId: 'id' } },
      'bedrock',
      { accessKeyId: 'id' },
      'iam-aws',
    ],
    [
      'aws-bedrock',
      'openai-chat-completions',
      'https://h',
      'claude',
      { authConfig: { type: 'api-key-aws', region: 'eu' } },
      'bedrock',
      { apiKey: 'key-1', baseURL: 'https://h', region: 'eu' },
      undefined,
    ],
    [
      'vertexai',
      'google-generate-content',
      '',
      'gemini',
      { authConfig: google },
      'google-vertex',
      { project: 'p', location: 'eu', googleCredentials },
      'iam-gcp',
    ],
    [
      'vertexai',
      'google-generate-content',
      'https://h/v1',
      'claude-opus',
      { authConfig: google },
      'google-vertex-anthropic',
      { baseURL: 'https://h/v1/publishers/anthropic/models' },
      'iam-gcp',
    ],
    [
      'vertexai',
      'google-generate-content',
      '',
      'qwen/qwen3-maas',
      { authConfig: google },
      'google-vertex-maas',
      { googleCredentials },
      'iam-gcp',
    ],
    [
      'azure-openai',
      'openai-chat-completions',
      'https://h.openai.azure.com/',
      'gpt',
      { providerSettings: { apiVersion: ' 2025 ' } },
      'azure',
      { apiVersion: '2025', useDeploymentBasedUrls: true, baseURL: 'https://h.openai.azure.com/openai' },
      undefined,
    ],
    [
      'azure-openai',
      'openai-responses',
      'https://h.openai.azure.com',
      'gpt',
      { providerSettings: { apiVersion: 'preview' } },
      'azure-responses',
      { apiVersion: 'preview' },
      undefined,
    ],
    [
      'ollama',
      'ollama-chat',
      'https://h',
      'm',
      { providerSettings: { extraHeaders: { authorization: 'Basic' } } },
      'ollama',
      { headers: expect.objectContaining({ Authorization: 'Bearer key-1' }) },
      undefined,
    ],
    [
      'openai',
      'openai-responses',
      'https://h',
      'm',
      { providerSettings: { extraHeaders: { 'x-title': 'mine' } } },
      'openai',
      { headers: { 'x-title': 'mine' } },
      undefined,
    ],
  ])(
    '%s over %s at "%s": %s',
    async (preset, endpointType, host, modelId, record, providerId, settings, method) => {
      const provider = world.createProvider(preset, endpointType, host, record)
      const model = world.createModel(provider, modelId, { endpointTypes: [endpointType] })
      const { config, credentialReceipt } = await resolveProviderAiSdkConfig(provider, model)
      expect(config).toMatchObject({ providerId, providerSettings: settings, modelId })
      expect(credentialReceipt).toMatchObject(method ? { attribution: 'auth', method } : { id: 'first' })
      if (method === 'iam-aws') expect(JSON.stringify(config.providerSettings)).toBe(JSON.stringify(settings))
    },
  )

  it.each([
    ['vertexai', 'SERVER', 'VertexAI requires iam-gcp auth configuration.'],
    ['gpustack', '', 'Mine has no address yet.'],
  ])('is nothing while %s lacks what it needs', async (preset, host, message) => {
    const provider = world.createProvider(preset, 'openai-chat-completions', host)
    const config = resolveProviderAiSdkConfig(provider, world.createModel(provider, 'm'))
    await expect(config).rejects.toThrow(message)
  })

  it.each([
    ['openai-codex', 'https://chatgpt.com/backend-api/codex'],
    ['grok-cli', 'https://cli-chat-proxy.grok.com/v1'],
  ])('%s signs in instead of sending a key', async (providerId, baseURL) => {
    const provider = providerService.create({ providerId, presetProviderId: providerId, name: 'Mine' })
    const { config, credentialReceipt } = await resolveProviderAiSdkConfig(
      provider,
      world.createModel(provider, 'm'),
    )
    expect(config).toMatchObject({ providerId: 'openai', providerSettings: { baseURL } })
    expect(credentialReceipt).toEqual({ attribution: 'auth', method: 'oauth' })
  })

  it('trades the sign-in at GitHub for a token of Copilot, once until that ends', async () => {
    const authConfig = { type: 'oauth', clientId: 'c', accessToken: 'github-secret' } as const
    const record = { providerId: 'copilot', authConfig }
    const provider = world.createProvider('copilot', 'openai-chat-completions', 'SERVER', record)
    const model = world.createModel(provider, 'gpt')
    const github = vi
      .spyOn(globalThis, 'fetch')
      .mockImplementation(async () =>
        Response.json({ token: 'short-lived', expires_at: Date.now() / 1000 + 600 }),
      )
    for (let call = 0; call < 2; call += 1) {
      const { config } = await resolveProviderAiSdkConfig(provider, model)
      expect(config).toMatchObject({
        providerId: 'github-copilot-openai-compatible',
        providerSettings: { apiKey: 'short-lived' },
      })
      expect(JSON.stringify(config)).not.toContain('github-secret')
    }
    expect(github.mock.calls.map(([url]) => new URL(url as URL).host)).toEqual(['api.github.com'])
    github.mockRestore()
  })

  it.each([
    ['2024-10-21', '/openai/deployments/gpt/chat/completions?api-version=2024-10-21'],
    ['preview', '/openai/v1/chat/completions?api-version=preview'],
  ])('asks version %s of Azure at %s', async (apiVersion, address) => {
    const settings = { providerSettings: { apiVersion } }
    const host = 'https://h.openai.azure.com'
    const provider = world.createProvider('azure-openai', 'openai-chat-completions', host, settings)
    const azure = vi.spyOn(globalThis, 'fetch').mockRejectedValue(new Error('Enough'))
    const { config } = await resolveProviderAiSdkConfig(provider, world.createModel(provider, 'gpt'))
    const model = await createLanguageModel(config)
    await expect(generateText({ model, prompt: 'Hi', maxRetries: 0 })).rejects.toThrow('Enough')
    expect(azure).toHaveBeenCalledWith(new URL(host + address), expect.anything())
    azure.mockRestore()
  })

  it("repeats timed out requests at Quor's proxy alone", async () => {
    vi.stubEnv('QUOR_PROXY_HOST', 'quor.example')
    const fetchOf = async (host: string) => {
      const provider = world.createProvider('zentriin', 'openai-responses', host)
      const { config } = await resolveProviderAiSdkConfig(provider, world.createModel(provider, 'm'))
      return config.providerSettings.fetch
    }
    expect(await fetchOf('https://quor.example')).not.toBe(await fetchOf('https://h'))
  })
})

describe('private keys', () => {
  it.each([
    ['on one line', KEY],
    ['with escaped line breaks', PEM.replaceAll('\n', '\\n')],
    ['of another label', `-----BEGIN RSA PRIVATE KEY-----\n${KEY}\n-----END RSA PRIVATE KEY-----`],
  ])('%s are put in order', (_name, key) => {
    expect(formatPrivateKey(key)).toBe(PEM)
    expect(vertexAiService.formatPrivateKey(key)).toBe(PEM)
  })

  it.each([
    [undefined, 'must be a non-empty string', 'must be a non-empty string'],
    ['-----BEGIN PRIVATE KEY----- -----END PRIVATE KEY-----', 'Invalid PEM format', 'empty after formatting'],
    ['-----BEGIN RSA KEY-----', 'empty after cleaning', 'empty after formatting'],
    ['not base64!', 'not valid Base64', undefined],
  ])('%j are refused', (key, message, messageOfService) => {
    expect(() => formatPrivateKey(key)).toThrow(message)
    if (messageOfService) expect(() => vertexAiService.formatPrivateKey(key)).toThrow(messageOfService)
  })
})
