import type { ProviderV4 } from '@ai-sdk/provider'
import { describe, expect, it, vi } from 'vitest'

import { buildAppProviderIds } from '../endpoints'
import type { ProviderSettings } from '../providerSettings'
import { extensionRegistry } from './core'
import { ExtensionRegistry, ProviderCreationError } from './ExtensionRegistry'
import { ProviderExtension, type ProviderExtensionConfig } from './ProviderExtension'

const provider = (settings: ProviderSettings = {}) => ({ settings }) as unknown as ProviderV4
const extension = (config: Partial<ProviderExtensionConfig> & { name: string }) =>
  new ProviderExtension({ create: async (settings) => provider(settings), ...config })

describe('the registry', () => {
  const resolveModel = () => null as never
  const search = () => () => ({})
  const registry = new ExtensionRegistry().registerAll([
    extension({
      name: 'a',
      aliases: ['alpha'],
      variants: [{ suffix: 'chat', resolveModel }, { suffix: 'plain' }],
      toolFactories: { 'web-search': search },
    }),
    extension({ name: 'b' }),
  ])

  it('finds extensions by name, alias and variant', () => {
    expect(['a', 'alpha', 'a-chat', 'b', 'c'].map((id) => registry.has(id))).toEqual([
      true,
      true,
      true,
      true,
      false,
    ])
    expect(registry.parseProviderId('a-chat')).toEqual({ baseId: 'a', mode: 'chat', isVariant: true })
    expect(registry.parseProviderId('alpha')).toEqual({ baseId: 'a', isVariant: false })
    expect(registry.getVariants('alpha')).toEqual(['a-chat', 'a-plain'])
    expect([
      registry.resolveProviderIdWithMode('alpha', 'chat'),
      registry.resolveProviderIdWithMode('a', 'x'),
    ]).toEqual(['a-chat', null])
    expect([registry.getModelResolver('a-chat'), registry.getModelResolver('a')]).toEqual([
      resolveModel,
      undefined,
    ])
    expect(registry.getToolFactory('a-plain', 'web-search')).toBe(search)
    expect(buildAppProviderIds(registry.getAll())).toEqual({
      a: 'a',
      alpha: 'a',
      'a-chat': 'a-chat',
      'a-plain': 'a-plain',
      b: 'b',
    })
  })

  it('keeps the first of a name, and refuses a taken alias', () => {
    const other = new ExtensionRegistry().registerAll([
      extension({ name: 'a', aliases: ['x'] }),
      extension({ name: 'a' }),
    ])
    expect(() => other.register(extension({ name: 'b', aliases: ['x'] }))).toThrow(
      'Provider alias "x" is already registered for "a"',
    )
    expect([
      other.getAllProviderIds(),
      other.has('b'),
      other.unregister('x'),
      other.unregister('a'),
      other.has('x'),
    ]).toEqual([['a', 'x', 'b'], true, false, true, false])
  })

  it('finds the tools of whoever a gateway passes a call to', async () => {
    expect(await registry.resolveToolCapability('b', 'web-search', 'gateway.a')).toMatchObject({
      factory: search,
    })
    expect(await registry.resolveToolCapability('b', 'web-search', 'b.c')).toBeUndefined()
  })

  it('says which provider could not be created, and why', async () => {
    const cause = new Error('No address')
    const broken = new ExtensionRegistry().register(
      extension({ name: 'a', create: () => Promise.reject(cause) }),
    )
    await expect(broken.createProvider('a', {})).rejects.toEqual(new ProviderCreationError('a', cause))
    await expect(broken.createProvider('x', {})).rejects.toThrow(
      '"x" not found. Did you forget to register it?',
    )
  })
})

describe('created providers', () => {
  it('are shared by equal settings, and never by functions that only look alike', async () => {
    const create = vi.fn<ProviderExtensionConfig['create']>(async (settings) => provider(settings))
    const shared = extension({ name: 'a', create })
    const trace = () => () => Promise.resolve(new Response())
    const [one, other] = [trace(), trace()]
    const settings = { apiKey: 'k', headers: { a: 'b' } }
    const first = await shared.createProvider({ ...settings, fetch: one })
    expect(await shared.createProvider({ ...settings, fetch: one })).toBe(first)
    expect(await shared.createProvider({ ...settings, fetch: other })).not.toBe(first)
    expect(await shared.createProvider({ ...settings, fetch: one }, 'chat')).not.toBe(first)
    expect(await shared.createProvider({ ...settings, apiKey: 'other', fetch: one })).not.toBe(first)
    expect(create).toHaveBeenCalledTimes(4)
  })

  it('for describing tools are never used for calls', async () => {
    const registry = new ExtensionRegistry().register(extension({ name: 'a' }))
    const describing = await registry.getToolProvider('a')
    expect(describing).toEqual(provider({ apiKey: '_tool_descriptor' }))
    expect(await registry.createProvider('a', {})).not.toBe(describing)
  })
})

describe('every kind of provider', () => {
  it('can be created, and offers the search that it has', async () => {
    const settings = { baseURL: 'https://h/v1', apiKey: 'k', project: 'p', location: 'eu', region: 'eu' }
    const searching: string[] = []
    for (const id of extensionRegistry.getAllProviderIds()) {
      const created = await extensionRegistry.createProvider(id, settings)
      if (id === 'local-embedding') {
        expect(() => created.languageModel('m')).toThrow('only supports text embeddings')
        continue
      }
      const resolveModel = extensionRegistry.getModelResolver(id)
      const model = resolveModel ? resolveModel(created, 'm') : created.languageModel('m')
      expect(model.specificationVersion, id).toBe('v4')
      const found = await extensionRegistry.resolveToolCapability(id, 'web-search')
      const { tools, providerOptions } = found?.factory(found.provider)({}) ?? {}
      if (tools ?? providerOptions) searching.push(id)
    }
    expect(searching.toSorted()).toEqual([
      'anthropic',
      'azure-anthropic',
      'azure-responses',
      'google',
      'google-vertex',
      'google-vertex-anthropic',
      'moonshot',
      'openai',
      'openrouter',
      'xai-responses',
    ])
  })
})
