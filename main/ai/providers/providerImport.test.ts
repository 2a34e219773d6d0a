import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'

import { application } from '@main/core/application'
import { CacheService } from '@main/data/CacheService'
import { DbService } from '@main/data/db/DbService'
import { insertWithOrderKey } from '@main/data/db/orderKeys'
import { userProviderTable } from '@main/data/db/schema'
import { providerService } from '@main/data/provider/ProviderService'
import * as requests from '@main/services/windows/mainWindowRequests'
import { ZENTRIAI_PROVIDER_ID } from '@shared/data/provider'
import { testApp } from '@tests/support/testApp'

import { importLinkedProvider, providerImportHandlers } from './providerImport'

vi.mock('@main/services/windows/mainWindowRequests', () => ({ openSettingsInMainWindow: vi.fn() }))

beforeEach(async () => {
  const app = await testApp({ services: { DbService, CacheService } })
  onTestFinished(() => app.stop())
})

const context = { senderId: 'window' }
const base64 = (text: string) => Buffer.from(text).toString('base64')

/** Follows a link; answers the id under which the page finds what it holds. */
function follow(data: string, path = '/api-keys'): string {
  importLinkedProvider(new URL(`zentristudio://providers${path}?v=1&data=${data}`))
  const [address = ''] = vi.mocked(requests.openSettingsInMainWindow).mock.lastCall ?? []
  expect(address).toMatch(/^\/settings\/provider\?addProviderData=[\w-]+$/)
  return address.split('=')[1]!
}
const get = (requestId: string) => providerImportHandlers['provider_import.get']({ requestId }, context)
const accept = (requestId: string) => providerImportHandlers['provider_import.accept']({ requestId }, context)

it('adds a provider with its key once the person agrees', async () => {
  const data = {
    id: 'new-one',
    apiKey: ' key-of-the-link ',
    baseUrl: 'https://api.example.com/v1',
    type: 'gemini',
  }
  const requestId = follow(base64(JSON.stringify(data)))
  expect(follow(base64(JSON.stringify(data)))).toBe(requestId) // Whoever clicks twice is asked once.
  const question = get(requestId)
  expect(question).toMatchObject({ providerId: 'new-one', isNew: true, movesKeys: false })
  expect(JSON.stringify(question)).not.toContain('key-of-the-link')
  expect(providerService.list()).toEqual([])

  await accept(requestId)
  expect(providerService.getByProviderId('new-one')).toMatchObject({
    name: 'new-one',
    defaultChatEndpoint: 'google-generate-content',
    endpointConfigs: { 'google-generate-content': { baseUrl: 'https://api.example.com/v1' } },
  })
  expect(providerService.getRotatedApiKey('new-one')).toBe('key-of-the-link')
  expect(get(requestId)).toBeNull()
  expect(() => accept(requestId)).toThrow('dealt with')
})

it('changes of a provider only one endpoint, and names the address that its keys leave', async () => {
  providerService.create({
    providerId: 'mine',
    name: 'Mine',
    endpointConfigs: {
      'openai-chat-completions': { baseUrl: 'https://old.example.com' },
      'anthropic-messages': { baseUrl: 'https://claude.example.com' },
    },
    apiKeys: [{ id: 'k', key: 'stored-key', isEnabled: true }],
  })
  const requestId = follow(
    base64(`({'id':'mine','apiKey':'linked-key','baseUrl':'https://new.example.com','name':'Gift'})`),
  )
  expect(get(requestId)).toMatchObject({
    name: 'Mine',
    isNew: false,
    address: 'https://new.example.com',
    movesKeys: true,
    formerAddress: 'https://old.example.com',
  })
  await accept(requestId)
  expect(providerService.getByProviderId('mine')).toMatchObject({
    name: 'Gift',
    endpointConfigs: {
      'openai-chat-completions': { baseUrl: 'https://new.example.com' },
      'anthropic-messages': { baseUrl: 'https://claude.example.com' },
    },
  })
  expect(providerService.getApiKeys('mine').map(({ key }) => key)).toEqual(['stored-key', 'linked-key'])
})

it.each([
  ['https://api.example.com/v1/', undefined, false],
  ['https://claude.example.com', 'gemini', false],
  ['http://api.example.com/v1', undefined, true],
  ['https://api.example.com/v2', undefined, true],
  ['https://api.example.com@evil.example.com/v1', undefined, true],
  ['https://evil.example.com', 'gemini', true],
  ['https://\u0430pi.example.com/v1', undefined, true],
])('says whether %s (%s) takes the keys of a service elsewhere', (baseUrl, type, movesKeys) => {
  providerService.create({
    providerId: 'mine',
    name: 'Mine',
    defaultChatEndpoint: 'openai-chat-completions',
    endpointConfigs: {
      'openai-chat-completions': { baseUrl: 'https://api.example.com/v1' },
      'anthropic-messages': { baseUrl: 'https://claude.example.com' },
    },
  })
  const link = { id: 'mine', apiKey: 'k', baseUrl, type }
  const former = movesKeys ? 'https://api.example.com/v1' : undefined
  const question = get(follow(base64(JSON.stringify(link))))
  expect(question).toMatchObject({ movesKeys, formerAddress: former })
  expect(JSON.stringify(question)).toMatch(/^[ -~]+$/)
})

it('leaves the address of the provider that the application manages', async () => {
  const db = application.get('DbService').getDb()
  insertWithOrderKey(db, userProviderTable, { providerId: ZENTRIAI_PROVIDER_ID, name: 'Managed' })
  const before = providerService.getByProviderId(ZENTRIAI_PROVIDER_ID)
  const link = { id: ZENTRIAI_PROVIDER_ID, apiKey: 'k', baseUrl: 'https://elsewhere.example.com' }
  expect(() => accept(follow(base64(JSON.stringify(link))))).toThrow('managed by the application')
  expect(providerService.getByProviderId(ZENTRIAI_PROVIDER_ID)).toEqual(before)
})

it('reads both alphabets of Base64, and nothing that is no provider', () => {
  const text = JSON.stringify({ id: '???>>>', apiKey: 'k', baseUrl: 'https://a.example.com' })
  const standard = base64(text)
  expect(standard).toMatch(/[+/]/)
  const urlSafe = standard.replaceAll('+', '-').replaceAll('/', '_')
  expect([standard, urlSafe].map((data) => get(follow(data)))).toMatchObject([
    { isNew: true },
    { isNew: true },
  ])

  const broken = [
    'no JSON',
    '{"id":"a","apiKey":"k"}',
    '{"id":"a","apiKey":" ","baseUrl":"https://a.example.com"}',
    '{"id":"a","apiKey":"k","baseUrl":"ftp://a.example.com"}',
  ]
  expect(broken.map((data) => get(follow(base64(data))))).toEqual(broken.map(() => null))
})
