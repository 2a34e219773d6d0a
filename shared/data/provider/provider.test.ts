import { testModel } from '@tests/support/testModel'
import { describe, expect, it } from 'vitest'

import type { Model } from '../model/model'
import { formatApiHost, formatOllamaApiHost } from './apiHost'
import { createProviderId } from './createProviderId'
import { DEFAULT_API_FEATURES } from './defaults'
import { getProviderLabelKey } from './labels'
import {
  canManageProvider,
  isExternalCliProvider,
  isLoginBasedProvider,
  isOpenAIProvider,
  matchesPreset,
} from './predicates'
import type { Provider } from './provider'
import { reconcileReasoningEffortForModel, reconcileWebSearchForModel } from './reconcileForModel'
import { keepStoredSecret, maskApiKey } from './secrets'
import { isSystemProviderId } from './systemProviders'
import { finalizeWebToolRoutes, resolveWebToolRoutes, type WebToolRouteOptions } from './webToolRoutes'

const provider = (fields: Partial<Provider> = {}): Provider => ({
  id: 'mine',
  name: 'Mine',
  apiKeys: [],
  authType: 'api-key',
  serverTools: [],
  apiFeatures: DEFAULT_API_FEATURES,
  settings: {},
  isEnabled: true,
  ...fields,
})

const model = (apiModelId: string, fields: Partial<Model> = {}) =>
  testModel(apiModelId, { capabilities: ['function-call'], ...fields })

it.each([
  ['https://api.openai.com/', 'https://api.openai.com/v1'],
  [' https://api.openai.com ', 'https://api.openai.com/v1'],
  ['https://open.bigmodel.cn/api/paas/v4/', 'https://open.bigmodel.cn/api/paas/v4'],
  ['https://host/v1beta/openai', 'https://host/v1beta/openai'],
  ['https://host/v2/chat/completions#', 'https://host/v2/chat/completions'],
  ['https://host/vendor', 'https://host/vendor/v1'],
  ['  ', ''],
])('the API of "%s" stands at "%s"', (host, expected) => {
  expect(formatApiHost(host)).toBe(expected)
})

it.each(['http://localhost:11434', 'http://localhost:11434/v1', 'http://localhost:11434/api/chat'])(
  'Ollama at %s has one API',
  (host) => {
    expect(formatOllamaApiHost(host)).toBe('http://localhost:11434/api')
  },
)

it.each([
  ['My relay!', /^my-relay-[0-9a-f]{4}$/],
  ['Große Küche 2', /^gro-e-kuche-2-[0-9a-f]{4}$/],
  ['智谱', /^service-[0-9a-f]{4}$/],
])('calls a service by its name, in letters that go everywhere: %s', (name, id) => {
  expect(createProviderId(name)).toMatch(id)
})

it('tells presets, their instances and other providers apart', () => {
  expect(['zentriin', 'minimax-global', '', 'OpenAI', 'toString'].filter(isSystemProviderId)).toEqual([
    'zentriin',
    'minimax-global',
  ])
  const instance = provider({ id: 'uuid', presetProviderId: 'openai' })
  expect([
    matchesPreset(instance, 'openai'),
    isOpenAIProvider(instance),
    canManageProvider(instance),
  ]).toEqual([true, true, true])
  expect(canManageProvider(provider({ id: 'openai', presetProviderId: 'openai' }))).toBe(false)
  expect(getProviderLabelKey('gateway')).toBe('provider.ai-gateway')
  expect(getProviderLabelKey('uuid')).toBe('uuid')
})

it.each<[Provider['authMethods'], boolean, boolean]>([
  [undefined, false, false],
  [['api-key', 'oauth'], false, false],
  [['oauth'], true, false],
  [['external-cli'], true, true],
])('%j: login %s, another program %s', (authMethods, isLogin, isCli) => {
  expect([isLoginBasedProvider({ authMethods }), isExternalCliProvider({ authMethods })]).toEqual([
    isLogin,
    isCli,
  ])
})

it('shows a key so that nobody can use it, and takes it back', () => {
  const key = 'sk-abcdefghijklmnop'
  expect(maskApiKey(key)).toBe('sk-a****mnop')
  expect(maskApiKey('short-key-12')).toBe('****')
  expect(keepStoredSecret(maskApiKey(key), key)).toBe(key)
  expect(keepStoredSecret(undefined, key)).toBe(key)
  expect(keepStoredSecret('new', key)).toBe('new')
  expect(keepStoredSecret('', key)).toBe('')
})

describe('web tools', () => {
  const options: WebToolRouteOptions = {
    webSearchEnabled: true,
    clientSearchAvailable: false,
    clientFetchAvailable: false,
    clientToolsPreferred: false,
    hasFunctionToolSignals: false,
  }
  const search = { kind: 'web-search', modelScope: 'eligible' } as const
  const fetch = { kind: 'url-context', modelScope: 'all-chat' } as const
  const gemini = provider({
    defaultChatEndpoint: 'google-generate-content',
    serverTools: [search, fetch],
  })
  const openai = provider({ id: 'openai', presetProviderId: 'openai', serverTools: [search, fetch] })

  it.each<[string, Model, Provider | undefined, Partial<WebToolRouteOptions>, string[]]>([
    ['switched off', model('m'), openai, { webSearchEnabled: false }, ['none no-backend', 'none no-backend']],
    [
      'a model without functions',
      model('m', { capabilities: [] }),
      undefined,
      { clientSearchAvailable: true },
      ['none model-unsupported', 'none no-backend'],
    ],
    [
      'client preferred, server can only fetch',
      model('m'),
      provider({ serverTools: [fetch] }),
      { clientToolsPreferred: true, clientSearchAvailable: true },
      ['client', 'none no-backend'],
    ],
    [
      'server first, client can only fetch',
      model('gpt-4o'),
      provider({ serverTools: [search] }),
      { clientFetchAvailable: true },
      ['server', 'none no-backend'],
    ],
    [
      'client preferred, but only the server can search',
      model('gpt-4o'),
      openai,
      { clientToolsPreferred: true, clientFetchAvailable: true },
      ['server', 'server'],
    ],
    [
      'minimal effort blocks the search of OpenAI',
      model('gpt-5'),
      openai,
      { clientFetchAvailable: true, reasoningEffort: 'minimal' },
      ['none openai-minimal-reasoning', 'server'],
    ],
    [
      'minimal effort blocks the search of OpenAI, not that of a search service',
      model('gpt-5'),
      openai,
      { clientSearchAvailable: true, reasoningEffort: 'minimal' },
      ['client', 'none no-backend'],
    ],
    [
      'an older Gemini with functions',
      model('gemini-2.5-pro'),
      gemini,
      { hasFunctionToolSignals: true },
      ['none gemini-function-tool-conflict', 'none gemini-function-tool-conflict'],
    ],
    [
      'an older Gemini with functions and a search service',
      model('gemini-2.5-pro'),
      gemini,
      { hasFunctionToolSignals: true, clientSearchAvailable: true, clientFetchAvailable: true },
      ['client', 'client'],
    ],
    [
      'Gemini 3 with functions',
      model('gemini-3-pro'),
      gemini,
      { hasFunctionToolSignals: true },
      ['server', 'server'],
    ],
  ])('%s', (_, subject, host, given, expected) => {
    const { webSearch, webFetch, reasons } = resolveWebToolRoutes(subject, host, { ...options, ...given })
    expect([
      [webSearch, reasons?.webSearch].filter(Boolean).join(' '),
      [webFetch, reasons?.webFetch].filter(Boolean).join(' '),
    ]).toEqual(expected)
  })

  it('takes the provider tools back once an older Gemini got functions', () => {
    const routes = { webSearch: 'server', webFetch: 'server' } as const
    expect(finalizeWebToolRoutes(routes, model('gemini-2.5-pro'), gemini, true)).toEqual({
      webSearch: 'none',
      webFetch: 'none',
      reasons: {
        webSearch: 'gemini-function-tool-conflict',
        webFetch: 'gemini-function-tool-conflict',
      },
    })
    expect(finalizeWebToolRoutes(routes, model('gpt-4o'), openai, true)).toBe(routes)
  })
})

it('fits an assistant to its new model', () => {
  const thinking = model('m', {
    capabilities: ['reasoning', 'function-call'],
    reasoning: { selectableEfforts: ['low', 'high'] },
  })
  expect(reconcileReasoningEffortForModel(thinking, 'medium')).toEqual({ reasoning_effort: 'high' })
  expect(reconcileReasoningEffortForModel(thinking, 'low')).toBeUndefined()
  expect(reconcileReasoningEffortForModel(model('m'), 'low')).toEqual({ reasoning_effort: 'default' })
  expect(reconcileWebSearchForModel(thinking, { enableWebSearch: true })).toBeUndefined()
  expect(reconcileWebSearchForModel(model('m', { capabilities: [] }), { enableWebSearch: true })).toEqual({
    enableWebSearch: false,
  })
})
