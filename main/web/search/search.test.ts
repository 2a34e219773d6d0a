import http, { type IncomingMessage, type ServerResponse } from 'node:http'
import { text as readBody } from 'node:stream/consumers'
import type { AddressInfo } from 'node:net'

import { beforeAll, beforeEach, expect, it } from 'vitest'

import type { WebSearchProviderId } from '@shared/data/preference'
import { CacheService } from '@main/data/CacheService'
import { DbService } from '@main/data/db/DbService'
import { PreferenceService } from '@main/data/PreferenceService'
import { testApp } from '@tests/support/testApp'

import { searchWeb } from './lookups'
import { WebSearchService } from './WebSearchService'

/** Plays every service: it wants the key "good" and finds one page, named after the words it was asked. */
const ANSWERS: Record<string, (query: string) => unknown> = {
  tavily: (title) => ({ results: [{ title, content: 'found', url: 'https://a.example/' }] }),
  exa: (title) => ({ results: [{ title, text: 'found', url: 'https://a.example/' }] }),
  zhipu: (title) => ({ search_result: [{ title, content: 'found', link: 'https://a.example/' }] }),
  bocha: (name) => ({
    code: 200,
    msg: null,
    data: { webPages: { value: [{ name, summary: '', snippet: 'found', url: 'https://a.example/' }] } },
  }),
  querit: (title) => ({
    error_code: 200,
    results: { result: [{ title, snippet: 'found', url: 'https://a.example/' }] },
  }),
  firecrawl: (title) => ({
    success: true,
    data: { web: [{ title, description: 'found', url: 'https://a.example/' }] },
  }),
  jina: (title) => ({ data: [{ title, content: 'found', url: 'https://a.example/' }] }),
  reader: (url) => ({ data: { title: 'Foxes', content: 'found', url } }),
  searxng: (title) => ({ results: [{ title, content: 'found', url: 'https://a.example/' }] }),
}
let seen: { id: string; login: string; query: string }[] = []

const server = http.createServer(async (request, response) => {
  const [, id = ''] = request.url!.split('/')
  const elsewhere = `${origin.replace('127.0.0.1', 'localhost')}/exa/search`
  if (id === 'moved') return void response.writeHead(307, { location: elsewhere }).end()
  const json = async () => JSON.parse(await readBody(request)) as Record<string, string>
  const { authorization = '', 'x-api-key': key = '' } = request.headers
  const login = String(key || authorization.split(' ').at(-1))
  const isGood = ['good', 'better', Buffer.from('ann:good').toString('base64')].includes(login)
  if (!isGood) return void response.writeHead(401).end(`${id} does not know this key`)
  if (id === 'exa-mcp') return answerMcp(request, response)
  const body = request.method === 'POST' ? await json() : {}
  const words = new URL(request.url!, origin).searchParams.get('q')
  const query = body['query'] ?? body['search_query'] ?? body['q'] ?? body['url'] ?? words ?? ''
  seen.push({ id, login, query })
  if (id === 'tavily' && query.length > 400) return void response.writeHead(400).end('Query is too long.')
  if (query === 'bad') return void response.writeHead(500).end('x'.repeat(800))
  response.end(JSON.stringify(ANSWERS[id]!(query)))
})

async function answerMcp(request: IncomingMessage, response: ServerResponse) {
  if (request.method !== 'POST') return void response.writeHead(405).end()
  const { id, method, params } = JSON.parse(await readBody(request)) as {
    id?: number
    method: string
    params: { protocolVersion: string; arguments: { query: string } }
  }
  if (id === undefined) return void response.writeHead(202).end()
  const hello = {
    protocolVersion: params.protocolVersion,
    capabilities: { tools: {} },
    serverInfo: { name: 'a', version: '1' },
  }
  const text = () => `Title: ${params.arguments.query}\nURL: https://a.example/\nText: found`
  const result = method === 'initialize' ? hello : { content: [{ type: 'text', text: text() }] }
  response.writeHead(200, { 'Content-Type': 'application/json' })
  response.end(JSON.stringify({ jsonrpc: '2.0', id, result }))
}

const app = await testApp({ services: { DbService, CacheService, PreferenceService, WebSearchService } })
const preferences = () => app.get('PreferenceService')
const service = () => app.get('WebSearchService')
let origin = ''

beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  return async () => {
    server.close().closeAllConnections()
    await app.stop()
  }
})
beforeEach(() => void (seen = []))

async function setUp(id: WebSearchProviderId, apiKeys: string[]) {
  const capabilities = { searchKeywords: { apiHost: `${origin}/${id}/` } }
  const login = { basicAuthUsername: 'ann', basicAuthPassword: apiKeys[0] }
  await preferences().set('chat.web_search.default_search_keywords_provider', id)
  await preferences().set('chat.web_search.provider_overrides', { [id]: { apiKeys, capabilities, ...login } })
}

it.each<[WebSearchProviderId, string]>([
  ['tavily', 'Tavily search failed'],
  ['exa', 'Exa search failed'],
  ['exa-mcp', 'Exa MCP search failed'],
  ['zhipu', 'Zhipu search failed'],
  ['bocha', 'Bocha search failed'],
  ['querit', 'Querit search failed'],
  ['firecrawl', 'Firecrawl search failed'],
  ['jina', 'Jina search failed'],
  ['searxng', 'SearXNG search failed'],
])('searches with %s, and passes on what it says of a wrong key', async (providerId, failure) => {
  await setUp(providerId, ['good'])
  const { results } = await service().searchKeywords({ keywords: ['foxes'] })
  expect(results).toEqual([
    { title: 'foxes', content: 'found', url: 'https://a.example/', sourceInput: 'foxes' },
  ])
  await setUp(providerId, ['wrong'])
  const refused = service().searchKeywords({ keywords: ['foxes'] })
  await expect(refused).rejects.toThrow(failure)
  await expect(refused).rejects.toThrow(`${providerId} does not know this key`)
})

it('takes no key to another host', async () => {
  const capabilities = { searchKeywords: { apiHost: `${origin}/moved` } }
  await preferences().set('chat.web_search.default_search_keywords_provider', 'exa')
  await preferences().set('chat.web_search.provider_overrides', { exa: { apiKeys: ['good'], capabilities } })
  await expect(service().searchKeywords({ keywords: ['foxes'] })).rejects.toThrow('passes requests on')
  expect(seen).toEqual([])
})

it('uses several keys in turn, and only warns of a word that fails', async () => {
  await setUp('tavily', ['good', ' ', 'better'])
  const keywords = ['one', 'bad', 'three']
  const { query, results } = await service().searchKeywords({ keywords })
  expect(query).toBe('one | bad | three')
  expect(results.map(({ sourceInput }) => sourceInput)).toEqual(['one', 'three'])
  const used = new Map(seen.map((each) => [each.query, each.login]))
  expect(keywords.map((keyword) => used.get(keyword))).toEqual(['good', 'better', 'good'])
  await expect(service().searchKeywords({ keywords: ['bad'] })).rejects.toThrow(
    `Tavily search failed: HTTP 500 ${'x'.repeat(500)}... [truncated]`,
  )
})

it('asks Tavily no longer questions than it reads', async () => {
  await setUp('tavily', ['good'])
  const { results } = await service().searchKeywords({ keywords: [`What ${'do foxes eat '.repeat(50)}`] })
  expect(results).toHaveLength(1)
})

it('leaves out blocked websites and shortens long results', async () => {
  await setUp('tavily', ['good'])
  await preferences().set('chat.web_search.compression.method', 'cutoff')
  await preferences().set('chat.web_search.compression.cutoff_limit', 1)
  const search = async () => (await service().searchKeywords({ keywords: ['foxes'] })).results
  expect((await search()).map(({ content }) => content)).toEqual(['foun...'])
  for (const blocked of ['*://*.example/*', '/a\\.example/']) {
    await preferences().set('chat.web_search.exclude_domains', ['/', '/(/', 'nonsense', blocked])
    expect(await search()).toEqual([])
  }
})

it('tells models what the user must set up first', async () => {
  await preferences().set('chat.web_search.default_search_keywords_provider', null)
  expect(service().canServe('searchKeywords')).toBe(false)
  expect(await searchWeb('foxes')).toMatchObject({
    terminal: true,
    i18nKey: 'web_search_provider_unavailable',
  })
  await setUp('exa', [])
  expect(await searchWeb('foxes')).toMatchObject({ terminal: true, i18nKey: 'web_search_api_key_missing' })
})

it.each([
  [['ftp://a.example/', 'https://a.example/'], 'Invalid URL format: ftp://a.example/'],
  [[' '], 'At least one URL is required'],
  [Array<string>(21).fill('https://a.example/'), 'Web search supports at most 20 inputs per request'],
])('refuses to read %j', async (urls, message) => {
  await expect(service().fetchUrls({ providerId: 'fetch', urls })).rejects.toThrow(message)
})

it('tells no outside reader of addresses in the own network', async () => {
  const capabilities = { fetchUrls: { apiHost: `${origin}/reader` } }
  await preferences().set('chat.web_search.provider_overrides', { jina: { apiKeys: ['good'], capabilities } })
  const read = (url: string) => service().fetchUrlsUnprocessed({ providerId: 'fetch', urls: [url] })
  await expect(read('http://127.0.0.1/plans?of=ann')).rejects.toThrow('Unsafe remote url')
  expect(seen).toEqual([])
  const { results } = await read('http://nowhere.invalid/foxes')
  expect(seen.map(({ query }) => query)).toEqual(['http://nowhere.invalid/foxes'])
  expect(results[0]?.sourceInput).toBe('http://nowhere.invalid/foxes')
})
