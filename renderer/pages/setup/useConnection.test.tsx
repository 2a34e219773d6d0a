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
  mainProcess.serve('GET', '/providers/own/models:resolve', () => [])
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
