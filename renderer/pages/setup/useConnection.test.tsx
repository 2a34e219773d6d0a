import { mainProcess } from '@renderer/services/testing'

import type { Provider } from '@shared/data/provider'
import { expect, it } from 'vitest'
import { renderHook } from 'vitest-browser-react'

import { useConnection } from './useConnection'

const RIGHT = 'http://localhost:11434'
const addressOf = ({ endpointConfigs }: Provider) => endpointConfigs?.['openai-chat-completions']?.baseUrl

it('keeps the address of a service that does not answer at another one', async () => {
  const provider = {
    id: 'own',
    name: 'Own',
    defaultChatEndpoint: 'openai-chat-completions',
    endpointConfigs: { 'openai-chat-completions': { baseUrl: RIGHT } },
    apiKeys: [],
  } as unknown as Provider
  let stored = provider
  mainProcess.serve('PATCH', '/providers/own', ({ body }) => (stored = { ...stored, ...(body as object) }))
  mainProcess.answer('ai.provider.model.list', () => {
    if (addressOf(stored) !== RIGHT) throw new Error('Nobody is there')
    return []
  })

  const { result } = await renderHook(() => useConnection())
  const connect = (address: string) => result.current.connect({ provider, name: 'Own', address, key: '' })
  await expect(connect('http://localhost:1')).rejects.toThrow('Nobody is there')
  expect(addressOf(stored)).toBe(RIGHT)
  // The form still holds the provider as it was, and is given the old address again.
  await expect(connect(RIGHT)).resolves.toMatchObject({ offered: [] })
})

it('lets go of a model that is no longer wanted, and gives its assistants another one', async () => {
  const provider = { id: 'own', name: 'Own', apiKeys: [] } as unknown as Provider
  const model = (apiModelId: string, name = apiModelId) => ({
    id: `own::${apiModelId}`,
    providerId: 'own',
    apiModelId,
    name,
    capabilities: [],
  })
  const calls: unknown[] = []
  const note = (answer: unknown) => (request: { body?: unknown; params?: unknown }) => {
    calls.push(request.body ?? request.params)
    return answer
  }
  const assistant = { id: 'anna', name: 'Anna', modelId: 'own::old' }
  mainProcess.serve('GET', '/models', () => [model('old')])
  mainProcess.serve('GET', '/assistants', () => ({ items: [assistant], total: 1, page: 1 }))
  mainProcess.serve('POST', '/providers/own/models:reconcile', note([model('old'), model('new')]))
  mainProcess.serve('PATCH', '/assistants/anna', note(assistant))
  mainProcess.serve('DELETE', '/models', note(undefined))
  mainProcess.serve('PATCH', '/providers/own', note(provider))

  const { result } = await renderHook(() => useConnection())
  const offered = { ...model('new', 'Brand New'), contextWindow: 64_000 }
  const connection = { provider, offered: [offered] as never }
  await expect
    .poll(async () => {
      calls.length = 0
      await result.current.adoptModels(connection, ['new'])
      return calls
    })
    .toEqual([
      {
        toAdd: [{ providerId: 'own', modelId: 'new', name: 'Brand New', contextWindow: 64_000 }],
        toRemove: [],
      },
      { modelId: 'own::new' },
      { ids: ['own::old'] },
      { isEnabled: true },
    ])
})
