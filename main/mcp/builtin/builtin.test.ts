import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import os from 'node:os'
import path from 'node:path'

import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { InMemoryTransport } from '@modelcontextprotocol/sdk/inMemory.js'
import { afterEach, beforeAll, beforeEach, expect, it } from 'vitest'

import { createInMemoryMcpServer } from './index'

/** Stands for the outside services; tests look at what was asked and say what is answered. */
const asked: { url: URL; key: string | undefined; body: unknown }[] = []
let answers: Record<string, unknown> = {}
const service = http.createServer(async (request, response) => {
  const url = new URL(request.url!, 'http://service')
  const sent = Buffer.concat(await request.toArray()).toString()
  const { 'x-subscription-token': token, authorization } = request.headers
  asked.push({ url, key: token?.toString() ?? authorization, body: sent ? JSON.parse(sent) : undefined })
  const answer = answers[url.pathname]
  response.writeHead(answer === undefined ? 401 : 200, { 'Content-Type': 'application/json' })
  response.end(answer === undefined ? 'Who are you?' : JSON.stringify(answer))
})
let address: string
beforeAll(async () => {
  await new Promise<void>((resolve) => service.listen(0, '127.0.0.1', resolve))
  address = `http://127.0.0.1:${(service.address() as AddressInfo).port}`
  return () => void service.close()
})

let folder: string
const clients: Client[] = []
beforeEach(() => {
  folder = mkdtempSync(path.join(os.tmpdir(), 'builtin-servers-'))
  asked.length = 0
  answers = {}
})
afterEach(async () => {
  await Promise.all(clients.splice(0).map((client) => client.close()))
  rmSync(folder, { recursive: true, force: true })
})

async function connect(
  name: string,
  { args = [], env = {} }: { args?: string[]; env?: Record<string, string> } = {},
) {
  const [near, far] = InMemoryTransport.createLinkedPair()
  await (await createInMemoryMcpServer(name, args, env)).connect(far)
  const client = new Client({ name: 'test', version: '1' })
  await client.connect(near)
  clients.push(client)
  const call = async (tool: string, given: Record<string, unknown> = {}) => {
    const { content, isError } = await client.callTool({ name: tool, arguments: given })
    const { text } = (content as { text: string }[])[0]!
    return isError ? { error: text } : text
  }
  const ask = async (tool: string, given?: Record<string, unknown>) =>
    JSON.parse((await call(tool, given)) as string) as unknown
  const names = (await client.listTools()).tools.map((tool) => tool.name)
  return { client, call, ask, names }
}

it('remembers for all who share a file, and loses nothing of a damaged one', async () => {
  const file = path.join(folder, 'deep/memory.json')
  const remembering = { env: { MEMORY_FILE_PATH: file } }
  const [memory, other] = [
    await connect('@zentri/memory', remembering),
    await connect('@zentri/memory', remembering),
  ]
  expect(await memory.ask('read_graph')).toEqual({ entities: [], relations: [] })
  expect(readFileSync(file, 'utf8')).toBe('{\n  "entities": [],\n  "relations": []\n}')

  const ada = { name: 'Ada', entityType: 'person', observations: ['likes tea'], since: 1843 }
  const acme = { name: 'Acme', entityType: 'company', observations: [] }
  const works = { from: 'Ada', to: 'Acme', relationType: 'works at' }
  expect(await memory.ask('create_entities', { entities: [ada, acme, ada] })).toEqual([ada, acme])
  const relations = [works, works, { ...works, to: 'Nobody' }]
  expect(await other.ask('create_relations', { relations })).toEqual([works])
  const more = [{ entityName: 'Ada', contents: ['likes tea', 'plays chess'] }]
  expect(await other.ask('add_observations', { observations: more })).toEqual([
    { entityName: 'Ada', addedObservations: ['plays chess'] },
  ])
  const stranger = { observations: [{ entityName: 'Eve', contents: ['?'] }] }
  await expect(memory.call('add_observations', stranger)).rejects.toThrow('Entity with name Eve not found')
  expect(await memory.ask('search_nodes', { query: 'CHESS' })).toMatchObject({
    entities: [{ name: 'Ada', since: 1843 }],
    relations: [],
  })
  expect(await memory.ask('open_nodes', { names: ['Acme', 'Ada'] })).toMatchObject({ relations: [works] })
  await memory.call('delete_observations', {
    deletions: [{ entityName: 'Ada', observations: ['likes tea'] }],
  })
  expect(await other.call('delete_relations', { relations: [works] })).toContain('deleted')
  await other.call('delete_entities', { entityNames: ['Acme'] })
  const left = { entities: [{ ...ada, observations: ['plays chess'] }], relations: [] }
  expect(await memory.ask('read_graph')).toEqual(left)
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual(left)

  await Promise.all(clients.splice(0).map((client) => client.close()))
  writeFileSync(file, '{"entities": [{"na')
  const next = await connect('@zentri/memory', remembering)
  expect(await next.ask('read_graph')).toEqual({ entities: [], relations: [] })
  const kept = readdirSync(path.dirname(file)).find((name) => name.includes('damaged'))!
  expect(readFileSync(path.join(path.dirname(file), kept), 'utf8')).toBe('{"entities": [{"na')
})

it('keeps count of thoughts, and says what is wrong with one', async () => {
  const { ask, call } = await connect('@zentri/sequential-thinking')
  const thought = { thought: 'Hm', thoughtNumber: 5, totalThoughts: 3, nextThoughtNeeded: true }
  const branch = { branchFromThought: 1, branchId: 'b' }
  await call('sequentialthinking', { ...thought, ...branch, isRevision: true })
  expect(await ask('sequentialthinking', thought)).toEqual({
    ...thought,
    totalThoughts: 5,
    branches: ['b'],
    thoughtHistoryLength: 2,
  })
  const wrong = {
    thought: { thought: '' },
    thoughtNumber: { thoughtNumber: 0 },
    nextThoughtNeeded: { nextThoughtNeeded: 'yes' },
  }
  for (const [field, value] of Object.entries(wrong)) {
    const { error } = (await call('sequentialthinking', { ...thought, ...value })) as { error: string }
    expect(JSON.parse(error)).toEqual({
      status: 'failed',
      error: expect.stringContaining(`Invalid ${field}: must be a`),
    })
  }
  expect(await call('sequentialthinking', thought)).toContain('"thoughtHistoryLength": 3')
})

it('searches the web and places with the key of the person', async () => {
  await expect(connect('@zentri/brave-search')).rejects.toThrow('BRAVE_API_KEY is required')
  const { call, names } = await connect('@zentri/brave-search', {
    env: { BRAVE_API_KEY: 'key', BRAVE_API_HOST: address },
  })
  expect(names).toEqual(['brave_web_search', 'brave_local_search'])
  answers = {
    '/res/v1/web/search': {
      web: { results: [{ title: 'Tea', description: 'Hot', url: 'https://tea.org' }, { title: 'Cup' }] },
      locations: { results: [{ id: 'p1' }, {}] },
    },
    '/res/v1/local/pois': {
      results: [{ id: 'p1', name: 'Tea House', address: { streetAddress: 'Main St 1', postalCode: '1' } }],
    },
    '/res/v1/local/descriptions': { descriptions: { p1: 'Quiet' } },
  }
  expect(await call('brave_local_search', { query: 'tea' })).toBe(`Name: Tea House
Address: Main St 1, 1
Phone: N/A
Rating: N/A (0 reviews)
Price Range: N/A
Hours: N/A
Description: Quiet
`)
  expect(asked.map(({ url }) => url.searchParams.getAll('ids'))).toEqual([[], ['p1'], ['p1']])
  // Three in a second are all that it asks.
  expect(await call('brave_web_search', { query: 'tea' })).toEqual({ error: 'Error: Rate limit exceeded' })
  await expect
    .poll(() => call('brave_web_search', { query: 'tea', count: 50 }))
    .toBe('Title: Tea\nDescription: Hot\nURL: https://tea.org\n\nTitle: Cup\nDescription: \nURL: ')
  expect(asked.at(-1)).toMatchObject({ key: 'key' })
  expect(asked.at(-1)!.url.searchParams.get('count')).toBe('20')
  expect(await call('brave_web_search')).toEqual({ error: 'Error: Invalid arguments for brave_web_search' })
})

it('hands calls for rides on, without what was left empty', async () => {
  const { ask, call, names } = await connect('@zentri/didi-mcp', {
    env: { DIDI_API_KEY: 'a&b', DIDI_API_URL: `${address}/mcp-servers` },
  })
  await expect(call('taxi_query_order')).rejects.toThrow('HTTP 401: Who are you?')
  answers = { '/mcp-servers': { result: { fine: true } } }
  const given = Object.fromEntries(
    'keywords city from_lng from_lat from_name to_lng to_lat to_name product_category estimate_trace_id order_id'
      .split(' ')
      .map((field) => [field, 'x']),
  )
  for (const name of names) expect(await ask(name, { ...given, location: '' })).toEqual({ fine: true })
  expect(names).toHaveLength(7)
  expect(asked[1]!.url.searchParams.get('key')).toBe('a&b')
  expect(asked[1]!.body).toMatchObject({
    method: 'tools/call',
    params: { name: 'maps_textsearch', arguments: { keywords: 'x', city: 'x' } },
  })
  answers = { '/mcp-servers': { error: { code: 7 } } }
  await expect(call('taxi_query_order')).rejects.toThrow('API Error: {"code":7}')
})

it('searches knowledge that lies elsewhere', async () => {
  const { ask, call } = await connect('@zentri/dify-knowledge', {
    args: [`${address}/v1/`],
    env: { DIFY_KEY: 'k' },
  })
  answers = {
    '/v1/datasets': { data: [{ id: 'd1', name: 'Handbook', description: null }] },
    '/v1/datasets/d1/retrieve': { records: [{ score: 0.9, segment: { content: 'Ask Ada' } }] },
  }
  expect(await ask('list_knowledges')).toEqual([{ id: 'd1', name: 'Handbook', description: '' }])
  expect(await ask('search_knowledge', { id: 'd1', query: 'who' })).toEqual([
    { score: 0.9, content: 'Ask Ada' },
  ])
  expect(asked.at(-1)!.key).toBe('Bearer k')
  expect(await call('search_knowledge', { id: '../x', query: 'who' })).toEqual({
    error: 'Dify API error: 401 Who are you?',
  })
})

it('fetches nothing of this computer', async () => {
  const { call, names } = await connect('@zentri/fetch')
  for (const name of names) {
    expect(await call(name, { url: address })).toEqual({
      error: expect.stringMatching(`^Failed to fetch ${address}: Unsafe remote url`),
    })
  }
  expect(asked).toEqual([])
})
