import { readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { describe, expect, it } from 'vitest'

import type { MessagePart } from '@shared/data/message'

import { fileEntryTable } from '../../db/schema'
import { testDatabase, testFolder } from '../../db/testDatabase'
import type { LegacyBlock } from './legacyBlocks'
import { transformMessage } from './legacyMessage'
import { legacyChatModelToUniqueId, legacyModelToUniqueId } from './legacyModel'
import { estimateLegacyRequestCount, mergeStats } from './legacyStats'
import { buildMessageTree } from './legacyTree'

const PIXEL =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkYPhfDwAChwGA60e6kgAAAABJRU5ErkJggg=='

function fileStore() {
  const db = testDatabase()
  const store = {
    database: {
      getDb: () => db,
      withWriteTx: <T>(work: Parameters<typeof db.transaction<T>>[0]) => db.transaction(work),
    },
    filesFolder: testFolder(),
  }
  return { db, store }
}

async function partsOf(blocks: LegacyBlock[], message = {}): Promise<MessagePart[]> {
  const row = await transformMessage({ role: 'assistant', ...message }, { blocks }, fileStore().store)
  return row.data.parts
}

it('takes for an answer what an agent or a tool has said', async () => {
  const roles = ['user', 'agent', 'tool', undefined].map(
    async (role) => (await transformMessage({ role }, { blocks: [] }, fileStore().store)).role,
  )
  expect(await Promise.all(roles)).toEqual(['user', 'assistant', 'assistant', 'user'])
})

it.each<[string, LegacyBlock, unknown[]]>([
  ['a text', { type: 'main_text', content: 'Hi' }, [{ type: 'text', text: 'Hi' }]],
  ['an empty text', { type: 'main_text', content: '' }, []],
  [
    'a text under another name',
    { type: 'main_text', id: 'a-very-long-id', body: 'Hi', messageId: 'another-long-id' },
    [{ type: 'text', text: 'Hi' }],
  ],
  ['an unknown type with a text', { type: 'poem', content: 'Rose' }, [{ type: 'text', text: 'Rose' }]],
  ['an unknown type without one', { type: 'poem', lines: 5 }, []],
  [
    'thoughts with their time',
    { type: 'thinking', content: 'Hm', thinking_millsec: 900 },
    [{ type: 'reasoning', text: 'Hm', providerMetadata: { zentri: { thinkingMs: 900 } } }],
  ],
  [
    'code',
    { type: 'code', content: 'x = 1', language: 'python' },
    [{ type: 'data-code', data: { content: 'x = 1', language: 'python' } }],
  ],
  [
    'a translation',
    { type: 'translation', content: 'Salut', targetLanguage: 'fr-fr' },
    [{ type: 'data-translation', data: { content: 'Salut', targetLanguage: 'fr-fr' } }],
  ],
  [
    'a call whose record lies inside, with an input that is a text',
    {
      type: 'tool',
      id: 'b1',
      metadata: {
        call: { tool: { name: 'read file', type: 'mcp' }, arguments: '{"a":1}', response: 'text' },
      },
    },
    [
      expect.objectContaining({
        toolCallId: 'b1',
        toolName: 'read_file',
        input: { a: 1 },
        state: 'output-available',
        output: 'text',
      }),
    ],
  ],
  [
    'a call that never ended',
    { type: 'tool', id: 'b1', toolName: 'read', arguments: {} },
    [expect.objectContaining({ toolName: 'read', state: 'output-error' })],
  ],
  [
    'a failure that repeats a key',
    {
      type: 'error',
      error: { name: 'Refused', message: 'Wrong key sk-1234567890abcdef', headers: { key: 'x' } },
    },
    [
      {
        type: 'data-error',
        data: expect.objectContaining({ name: 'Refused', message: 'Wrong key ***' }),
      },
    ],
  ],
  [
    'pages of the web, numbered with those that are none',
    {
      type: 'citation',
      response: { results: [{ url: 'https://a.example', title: 'A' }, 'text', { url: 'https://b.example' }] },
    },
    [
      { type: 'source-url', sourceId: 'citation-0', url: 'https://a.example', title: 'A' },
      { type: 'source-url', sourceId: 'citation-2', url: 'https://b.example' },
    ],
  ],
])('takes over %s', async (_, block, parts) => {
  expect(await partsOf([block])).toEqual(parts)
})

it('notes sources on the first text alone, and puts what followed a tool into a step of its own', async () => {
  const parts = await partsOf([
    { type: 'tool', id: 'b1', toolName: 'search', response: [] },
    { type: 'main_text', content: 'One [1]' },
    { type: 'main_text', content: 'Two' },
    { type: 'citation', memories: [{ id: 1, memory: 'Likes tea', secret: 1 }] },
  ])
  const references = [
    { category: 'citation', citationType: 'memory', content: [{ id: 1, memory: 'Likes tea' }] },
  ]
  expect(parts.slice(1)).toEqual([
    { type: 'step-start' },
    { type: 'text', text: 'One [1]', providerMetadata: { zentri: { references } } },
    { type: 'text', text: 'Two' },
  ])
})

describe('pictures', () => {
  const block = {
    type: 'image',
    url: `data:image/png;base64,${PIXEL}`,
    createdAt: '2024-05-01T00:00:00.000Z',
    metadata: { generateImageResponse: { type: 'base64', images: [PIXEL, 5] } },
  }

  it('go into the store of files once, also when the migration begins anew', async () => {
    const { db, store } = fileStore()
    for (let run = 0; run < 2; run += 1) {
      const { data } = await transformMessage({ role: 'assistant' }, { blocks: [block] }, store)
      expect(data.parts).toHaveLength(1)
      const [picture] = data.parts as { url: string; filename: string }[]
      expect(readFileSync(fileURLToPath(picture!.url)).toString('base64')).toBe(PIXEL)
      expect(picture!.filename).toBe('Image.png')
    }
    const entries = db.select().from(fileEntryTable).all()
    expect(entries).toEqual([expect.objectContaining({ ext: 'png', createdAt: Date.parse(block.createdAt) })])
  })

  it('and files are found where the store keeps them now, not where they once were', async () => {
    const { db, store } = fileStore()
    db.insert(fileEntryTable)
      .values({ id: 'f1', origin: 'internal', name: 'Plan', ext: 'pdf', size: 1 })
      .run()
    const file = { id: 'f1', path: 'C:\\Old place\\f1.pdf', ext: '.pdf', origin_name: 'Plan 100%.pdf' }
    const blocks = [
      { type: 'file', file },
      { type: 'file', file: { ...file, id: 'gone' } },
    ]
    const { data } = await transformMessage({ role: 'user' }, { blocks }, store)
    expect(data.parts).toEqual([
      {
        type: 'file',
        mediaType: 'application/pdf',
        url: `file://${store.filesFolder}/f1.pdf`,
        filename: 'Plan 100%.pdf',
        providerMetadata: { zentri: { fileEntryId: 'f1' } },
      },
      expect.objectContaining({ url: 'file:///C:/Old%20place/f1.pdf' }),
    ])
  })
})

it.each([
  ['padded', { provider: ' openai ', id: ' gpt-4o ' }, undefined, 'openai::gpt-4o'],
  ['already whole', { provider: 'p', id: 'x::y' }, undefined, 'x::y'],
  ['an odd provider', { provider: 'a::b', id: 'm' }, undefined, null],
  ['a character that ids no longer have', { provider: 'p', id: 'm#1' }, undefined, null],
  ['without a provider', { id: 'm' }, 'p::m', 'p::m'],
  ['a bare name', null, 'gpt-4o', null],
])('names a model: %s', (_, model, fallback, id) => {
  expect(legacyModelToUniqueId(model, fallback)).toBe(id)
})

it.each([
  [{ provider: 'zentriai', id: 'long gone' }, undefined],
  [null, 'zentriai::other'],
])('knows one model of the managed service', (model, fallback) => {
  expect(legacyChatModelToUniqueId(model, fallback)).toBe('zentriai::zentriai-default')
})

it('counts tokens, costs and calls, and leaves out figures that can not be', () => {
  const requests = estimateLegacyRequestCount(['tool', 'tool', 'main_text', 'tool'].map((type) => ({ type })))
  expect(requests).toBe(2)
  const counted = { requestCount: 2, estimatedRequestCount: 2 }
  expect(mergeStats({ prompt_tokens: 10, total_tokens: -1, completion_tokens: 1.5 }, null, requests)).toEqual(
    {
      ...counted,
      inputTokens: 10,
      outputTokens: 2,
      unpricedRequestCount: 2,
    },
  )
  expect(mergeStats({ cost: 0.5 }, { time_completion_millsec: 70 }, requests)).toEqual({
    ...counted,
    unpricedRequestCount: 0,
    timeCompletionMs: 70,
    costs: [{ currency: 'USD', amount: 0.5, providerReportedRequestCount: 2, computedRequestCount: 0 }],
  })
  expect(mergeStats(undefined, {})).toBeNull()
})

describe('a flat list becomes a tree', () => {
  /** "A1 <U1 *" is an answer to U1 that was shown. */
  const read = (messages: string) =>
    messages.split(', ').map((message) => {
      const [id = '', ...marks] = message.split(' ')
      const askId = marks.find((mark) => mark.startsWith('<'))?.slice(1)
      return { id, foldSelected: marks.includes('*'), ...(askId && { askId }) }
    })

  it.each([
    ['a chain', 'U1, A1 <U1, U2', '-U1, U1-A1, A1-U2', 'U2'],
    [
      'below the answer that was shown',
      'U1, A1 <U1, A2 <U1 *, A3 <U1, U2',
      '-U1, U1-A1, U1-A2, U1-A3, A2-U2',
      'U2',
    ],
    ['below the last of several', 'U1, A1 <U1, A2 <U1, clear', '-U1, U1-A1, U1-A2, A2-clear', 'clear'],
    ['at an answer that was shown', 'U1, A1 <U1 *, A2 <U1', '-U1, U1-A1, U1-A2', 'A1'],
    ['without the question', 'U1, A1 <X, A2 <X', '-U1, U1-A1, U1-A2', 'A2'],
    ['answers at the beginning', 'A1 <X, A2 <X', '-A1, -A2', 'A2'],
    ['an answer that came later', 'U1, A1 <U1, U2, A3 <U1', '-U1, U1-A1, A1-U2, U1-A3', 'U2'],
    ['nothing', '', '-', ''],
  ])('%s', (_, messages, edges, end) => {
    const { places, activeNodeId } = buildMessageTree(read(messages))
    expect([...places].map(([id, { parentId }]) => `${parentId ?? ''}-${id}`).join(', ')).toBe(edges)
    expect(activeNodeId).toBe(end)
  })

  it('each group has a number of its own', () => {
    const { places } = buildMessageTree(read('U1, A1 <U1, A2 <U1, U2, B1 <U2, B2 <U2, U3, C1 <U3'))
    expect([...places.values()].map((place) => place.siblingsGroupId)).toEqual([0, 1, 1, 0, 2, 2, 0, 0])
  })
})
