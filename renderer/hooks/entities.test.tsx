import { mainProcess } from '@renderer/services/testing'

import type { AgentSessionMessage } from '@shared/data/agent'
import { DataApiErrorFactory } from '@shared/data/api/errors'
import type { Assistant } from '@shared/data/assistant'
import type { Model } from '@shared/data/model'
import type { Provider } from '@shared/data/provider'
import { beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'

import { initI18n } from '@renderer/i18n'
import { cacheService } from '@renderer/services/cache/CacheService'
import type { UiMessage } from '@renderer/services/messages/messageListItem'
import { onNotice } from '@renderer/services/notices'

import { reservedUIMessageToAgentSessionMessage, useAgentSessionParts } from './agents'
import { useAssistant, useAssistantMutations, useAssistants } from './assistants'
import { useChannels } from './channels'
import { useDefaultModel, useModelMutations, useModels } from './models'
import { getProviderDisplayName, useProvider, useProviders } from './providers'
import { useBundledCatalog } from './useBundledCatalog'

const model = (id: string, rest: Partial<Model> = {}) =>
  ({ id, providerId: 'p', apiModelId: id, capabilities: [], ...rest }) as unknown as Model
const changes = () =>
  mainProcess.requests.filter(({ method }) => method !== 'GET').map(({ method, path }) => `${method} ${path}`)
const reads = () => mainProcess.requests.filter(({ method }) => method === 'GET').map(({ path }) => path)

beforeAll(initI18n)
beforeEach(() => (mainProcess.requests.length = 0))

describe('models', () => {
  it('of quick assistant and translation follow the chat model until they have their own', async () => {
    for (const id of ['p::a', 'p::b']) mainProcess.serve('GET', `/models/${id}`, () => model(id))
    const { result } = await renderHook(() => useDefaultModel())
    await result.current.setQuickModel(model('p::b'))
    await result.current.setDefaultModel(model('p::a'))
    await vi.waitFor(() =>
      expect(result.current).toMatchObject({
        defaultModel: { id: 'p::a' },
        quickModel: { id: 'p::b' },
        translateModel: { id: 'p::a' },
        paintingModel: undefined,
      }),
    )
    await result.current.setDefaultModel(model('p::b'), { forceCascade: true })
    expect(mainProcess.preferences['feature.translate.model_id']).toBe('p::b')
    expect(mainProcess.preferences['feature.paintings.default_model_id']).toBeNull()
  })

  it('are added one by one or together, and their list shows it', async () => {
    const stored = [model('p::a')]
    mainProcess.serve('GET', '/models', () => stored)
    mainProcess.serve('POST', '/models', ({ body }) => {
      const added = (body as { modelId: string }[]).map(({ modelId }) => model(`p::${modelId}`))
      stored.push(...added)
      return added
    })
    const { result } = await renderHook(() => ({
      ...useModels({ providerId: undefined }),
      ...useModelMutations(),
    }))
    await vi.waitFor(() => expect(result.current.models).toHaveLength(1))
    expect(await result.current.createModel({ providerId: 'p', modelId: 'x' })).toMatchObject({ id: 'p::x' })
    await vi.waitFor(() => expect(result.current.models).toHaveLength(2))

    mainProcess.serve('DELETE', '/models/p::a/b', () => Promise.reject(new Error('in use')))
    await expect(result.current.deleteModel('p', 'a/b')).rejects.toThrow('in use')
    expect(mainProcess.logged.at(-1)).toMatchObject({
      message: 'Failed to delete model',
      values: [{ providerId: 'p', modelId: 'a/b' }],
    })
  })
})

it('calls shipped providers by their name in each language, and others as the user does', async () => {
  const provider = (id: string) => ({ id, name: 'Stored' }) as Provider
  expect(['anthropic', 'local-embedding', 'mine'].map((id) => getProviderDisplayName(provider(id)))).toEqual([
    'Anthropic',
    'This computer',
    'Stored',
  ])

  mainProcess.serve('GET', '/providers', () => [provider('mine')])
  mainProcess.serve('GET', '/providers/mine', () => provider('mine'))
  mainProcess.serve('PATCH', '/providers/mine', () => provider('mine'))
  const { result } = await renderHook(() => ({ list: useProviders().providers, ...useProvider('mine') }))
  await vi.waitFor(() => expect(result.current).toMatchObject({ list: [{}], provider: {} }))
  mainProcess.requests.length = 0
  await result.current.enableProvider()
  expect(mainProcess.requests[0]!.body).toEqual({ isEnabled: true })
  expect(reads().toSorted()).toEqual(['/providers', '/providers/mine'])
})

describe('assistants', () => {
  const assistant = {
    id: 'a',
    modelId: 'p::a',
    settings: { reasoning_effort: 'high', enableWebSearch: false },
  } as unknown as Assistant

  it('keep their topics unless they are to go too', async () => {
    mainProcess.serve('GET', '/assistants', () => ({ items: [assistant], total: 1, page: 1 }))
    mainProcess.serve('DELETE', '/assistants/a', () => ({ deleted: true }))
    const { result } = await renderHook(() => ({ ...useAssistants(), ...useAssistantMutations() }))
    await vi.waitFor(() => expect(result.current.hasLoaded).toBe(true))
    await result.current.removeAssistant('a')
    await result.current.deleteAssistant('a', { deleteTopics: true })
    const deletions = mainProcess.requests.filter(({ method }) => method === 'DELETE')
    expect(deletions.map(({ params }) => params)).toEqual([undefined, { deleteTopics: true }])
    await expect(result.current.updateAssistant('', {})).rejects.toThrow('empty id')
  })

  it('take another model with the settings that it knows', async () => {
    mainProcess.serve('GET', '/assistants/a', () => assistant)
    mainProcess.serve('GET', '/models/p::a', () => model('p::a'))
    mainProcess.serve('PATCH', '/assistants/a', () => assistant)
    const { result } = await renderHook(() => useAssistant('a'))
    await vi.waitFor(() =>
      expect(result.current).toMatchObject({ isModelPending: false, model: { id: 'p::a' } }),
    )
    const bodyAfter = async (next: Model, extra?: object) => {
      await result.current.setModel(next, extra)
      return mainProcess.requests.findLast(({ method }) => method === 'PATCH')!.body
    }
    expect(await bodyAfter(model('p::plain'))).toEqual({
      modelId: 'p::plain',
      settings: { reasoning_effort: 'default', enableWebSearch: false },
    })
    const reasoning = {
      controls: [{ kind: 'effort', values: ['low', 'high'] }],
      selectableEfforts: ['low', 'high'],
    }
    const thinking = model('p::b', { capabilities: ['reasoning'], reasoning } as Partial<Model>)
    expect(await bodyAfter(thinking)).toEqual({ modelId: 'p::b' })
    expect(await bodyAfter(thinking, { temperature: 1 })).toMatchObject({ settings: { temperature: 1 } })
    expect(changes()).toHaveLength(3)
  })

  it('leave their chats to the default model when they are deleted', async () => {
    mainProcess.setPreference('chat.default_model_id', 'p::b')
    mainProcess.serve('GET', '/assistants/a', () => assistant)
    mainProcess.serve('GET', '/models/p::a', () => model('p::a'))
    mainProcess.serve('GET', '/models/p::b', () => model('p::b'))
    mainProcess.serve('DELETE', '/assistants/a', () => ({ deleted: true }))
    const { result } = await renderHook(() => ({ ...useAssistant('a'), ...useAssistantMutations() }))
    await vi.waitFor(() => expect(result.current.model?.id).toBe('p::a'))
    mainProcess.serve('GET', '/assistants/a', () => {
      throw DataApiErrorFactory.notFound('Assistant', 'a')
    })
    await result.current.deleteAssistant('a')
    await vi.waitFor(() => expect(result.current.model?.id).toBe('p::b'))
    expect(result.current.assistant).toBeUndefined()
  })

  it('have no model when there is none to take', async () => {
    const { result } = await renderHook(() => useAssistant(null, { loadDefaultModel: false }))
    expect(result.current).toMatchObject({ isModelPending: false, isModelMissing: true })
    expect(await result.current.updateAssistant({ name: 'x' })).toBeUndefined()
  })
})

describe('the messages of an agent session', () => {
  const text = (content: string) => [{ type: 'text', text: content }] as UiMessage['parts']
  const row = (id: string) =>
    ({ id, role: 'user', data: { parts: text(id) }, status: 'success' }) as AgentSessionMessage

  it('stand in the order of time, with what a flow in the background has written', async () => {
    const pages: Record<string, object> = {
      '': { items: [row('d'), row('c')], nextCursor: 'c' },
      c: { items: [row('b'), row('a')] },
    }
    mainProcess.serve('GET', '/agent-sessions/s/messages', ({ params }) => {
      return pages[(params as { cursor?: string }).cursor ?? '']
    })
    const { result, act } = await renderHook(() => useAgentSessionParts('s'))
    const ids = () => result.current.messages.map(({ id }) => id).join('')
    await vi.waitFor(() => expect(ids()).toBe('cd'))
    await act(() => result.current.loadOlder())
    expect(ids()).toBe('abcd')
    const reserved = { id: 'e', role: 'assistant', parts: [] } as UiMessage
    await act(() => result.current.addReserved([reserved, { ...reserved, id: 'd' }]))
    expect(ids()).toBe('abcde')

    const [first] = result.current.messages
    await act(() => cacheService.setShared('agent.session.flow_parts.s.e', text('done')))
    expect(result.current.messages.at(-1)!.parts).toEqual(text('done'))
    expect(result.current.messages[0]).toBe(first)
  })

  it.each([
    ['pending', [], undefined],
    ['success', text('x'), undefined],
    ['error', [], 'error'],
  ] as const)('are %s as the main process reserves them', (expected, parts, status) => {
    const message = { id: 'm', role: 'assistant', parts, metadata: { status } } as unknown as UiMessage
    expect(reservedUIMessageToAgentSessionMessage('s', message).status).toBe(expected)
  })
})

it('tells of a channel that could not be stored', async () => {
  mainProcess.serve('GET', '/agent-channels', () => [])
  mainProcess.serve('DELETE', '/agent-channels/c', () => Promise.reject(new Error('locked')))
  const heard = vi.fn()
  const stop = onNotice(heard)
  const { result } = await renderHook(() => useChannels('telegram'))
  await result.current.deleteChannel('c')
  await vi.waitFor(() =>
    expect(heard).toHaveBeenCalledWith({
      type: 'error',
      title: expect.stringMatching(/^The channel could not be deleted: .*locked/),
    }),
  )
  stop()
})

it('loads a catalog once its place is known', async () => {
  const load = vi.fn((path: string, language: string) => Promise.resolve([path, language]))
  const { result, act } = await renderHook(() => useBundledCatalog({ catalog: 'prompts', load }))
  expect(result.current).toEqual({ isLoading: false, items: [] })
  await act(() => cacheService.set('app.path.resources', '/resources'))
  await vi.waitFor(() => expect(result.current).toEqual({ isLoading: false, items: ['/resources', 'en-US'] }))
})
