import type { ContentSearchResult, EntitySearchResult, TopicMessageHit } from '@shared/data/search'
import { splitKeywordsToTerms } from '@shared/data/search'
import type { Topic } from '@shared/data/topic'
import { type TestApi, testApi } from '@tests/support/testApi'
import { sql } from 'drizzle-orm'
import { beforeEach, describe, expect, it, vi } from 'vitest'

import { agentSessionMessageTable, agentSessionTable, agentWorkspaceTable, messageTable } from '../db/schema'
import { Upkeep } from '../db/upkeep'
import { knowledgeBaseService } from '../knowledge/KnowledgeBaseService'
import { searchWithCursor } from './searchWithCursor'
import { buildLineSnippet, buildSnippet, toPattern } from './snippet'
import { topicMessages } from './topicMessages'

let api: TestApi
beforeEach(async () => {
  api = await testApi()
})
const dbOf = () => api.app.get('DbService').getDb()

const createTopic = (name: string): Promise<Topic> => api.post('/topics', { body: { name } })

/** Messages by text, one a minute; several in one list have the same time. */
function write(topicId: string, texts: (string | string[])[], start = 0): void {
  const rows = texts.flatMap((group, minute) =>
    [group].flat().map((text, index) => ({
      id: `${String(start + minute).padStart(6, '0')}-${index}`,
      topicId,
      role: 'user' as const,
      status: 'success' as const,
      data: { parts: [{ type: 'text' as const, text }] },
      createdAt: (start + minute + 1) * 60_000,
    })),
  )
  for (let at = 0; at < rows.length; at += 500) {
    dbOf()
      .insert(messageTable)
      .values(rows.slice(at, at + 500))
      .run()
  }
}

async function searchTopics(
  q: string,
  query: object = {},
): Promise<{ items: TopicMessageHit[]; nextCursor?: string }> {
  const { groups }: ContentSearchResult = await api.get('/search/messages', {
    query: { q, sources: ['topic-message'], ...query },
  })
  return groups[0] as { items: TopicMessageHit[]; nextCursor?: string }
}

async function searchAllPages(q: string, limitPerSource: number, query: object = {}): Promise<string[]> {
  const ids: string[] = []
  let cursor: string | undefined
  do {
    const page = await searchTopics(q, { limitPerSource, cursors: { 'topic-message': cursor }, ...query })
    if (page.nextCursor) expect(page.items).toHaveLength(limitPerSource)
    ids.push(...page.items.map((item) => item.messageId))
    cursor = page.nextCursor
  } while (cursor)
  return ids
}

describe('the search for messages', () => {
  it('gives each hit once, newest first, whatever finds it', async () => {
    const { id } = await createTopic('old')
    // "rare" lies behind what is read at first, so the index finds it, and "ой" is too short for the index.
    const filler = Array.from({ length: 2500 }, (_, i) => (i % 3 ? 'nothing' : 'a common word'))
    write(id, ['rare ой', ['Rare', 'RARE ОЙ', 'rare'], 'a rare word', 'Ой, rare!', ...filler])
    const expected = ['000003-0', '000002-0', '000001-2', '000001-1', '000001-0', '000000-0']
    for (const limit of [1, 2, 5, 6, 7]) expect(await searchAllPages('rare', limit)).toEqual(expected)
    expect(await searchAllPages('ой', 2)).toEqual(['000003-0', '000001-1', '000000-0'])
    const common = await searchAllPages('common', 200)
    expect(common).toHaveLength(834)
    expect(new Set(common).size).toBe(834)
    expect(common).toEqual(common.toSorted().reverse())
  })

  it.each([
    ['ПРИВЕТ', 'Ну, привет!'],
    ['école', 'À L’ÉCOLE'],
    ['E\u0301cole', 'À l’école'],
    ['école né', 'l’e\u0301cole ne\u0301e'],
    ["l'oeuvre", 'Pour l’Œuvre, donc'],
    ['d’œufs', "pas d'oeufs"],
    ['schlossstrasse', 'Schlossstraße 5'],
    ['Straße', 'BAHNHOFSTRASSE'],
    ['ΟΔΟΣ', 'η οδός; οδος'],
    ['İstanbul', 'bir gün İstanbul'],
    ['İndirim', 'yüzde on indirim'],
    ['toplantı', 'TOPLANTI GÜNDEMİ'],
    ['ΓΗΠΕΔΩΝ', 'Ώρες γηπέδων'],
    ['eleve', 'un ÉLÈVE'],
    ['mau do', 'Còn MÀU ĐỎ không?'],
    ['uỷ "hoá đơn"', 'Hóa đơn của Ủy ban'],
    ['ve', 'đi Về'],
    ['[*', 'x[*] ?'],
    ['量子', '解释量子'],
    ['яД', 'Яд'],
    ['100%', 'at 100% now'],
    ['a_b', 'call a_b()'],
    ['"neural net"', 'Deep Neural Net'],
    ["it's fine", "fine, it's done"],
    ['[0](next)', 'run handlers[0](next)'],
  ])('finds %s in "%s"', async (q, text) => {
    const { id } = await createTopic('')
    write(id, ['100, axb, ecole, neural and net', text])
    expect((await searchTopics(q)).items.map((item) => item.messageId)).toEqual(['000001-0'])
  })

  it('finds short words through the index however their letters are written', async () => {
    const { id } = await createTopic('')
    // So many newer ones that the index is asked.
    write(id, [
      'after 5 µs',
      'at 3 µA',
      'Ça va?',
      'όπως ας',
      'un e\u0301te\u0301',
      ...Array<string>(2500).fill('nothing'),
    ])
    for (const [index, q] of ['µs', 'µA', 'ÇA', 'ας', 'té', 'ÉTÉ'].entries()) {
      expect(await searchAllPages(q, 2), q).toEqual([`00000${Math.min(index, 4)}-0`])
    }
  })

  it('finds words through the index without their accents', async () => {
    const { id } = await createTopic('')
    const texts = [
      'Ώρες γηπέδων',
      'un ÉLÈVE',
      'un e\u0301le\u0300ve',
      'bún chả ở Hà Nội',
      'khăn màu đỏ',
      'Schlossstraße',
      'hóa đơn',
    ]
    write(id, [...texts, ...Array<string>(2500).fill('nothing')])
    expect(await searchAllPages('γηπεδων ΩΡΕΣ', 2)).toEqual(['000000-0'])
    expect(await searchAllPages('eleve', 2)).toEqual(['000002-0', '000001-0'])
    expect(await searchAllPages('cha noi', 2)).toEqual(['000003-0'])
    expect(await searchAllPages('mau do', 2)).toEqual(['000004-0'])
    expect(await searchAllPages('schlossstrasse', 2)).toEqual(['000005-0'])
    expect(await searchAllPages('hoá', 2)).toEqual(['000006-0'])
  })

  it('finds Japanese in kana and widths other than those that were typed', async () => {
    const { id } = await createTopic('')
    write(id, ['パスポート申請', 'メモ', '２０２７年', '飛ばす', ...Array<string>(2500).fill('nothing')])
    for (const [index, q] of ['ぱすぽーと', 'めも', '2027年', 'ばす'].entries()) {
      expect(await searchAllPages(q, 2), q).toEqual([`00000${index}-0`])
    }
    expect(await searchAllPages('バス', 2)).toEqual([])
  })

  it('leaves out what nobody sees: addresses behind links, topics that only a view holds', async () => {
    const { id } = await createTopic('')
    write(id, ['[the docs](https://example.com/secret-page)'])
    const held: Topic = await api.post('/temporary/topics', { body: {} })
    write(held.id, ['secret'], 5)
    expect((await searchTopics('secret')).items).toEqual([])
    expect((await searchTopics('docs')).items).toHaveLength(1)
    const said =
      '<referenced-conversation type="topic" name="Trip">\n[user]\nwhere to\n</referenced-conversation>'
    write(id, [`As in ${said} again`], 8)
    expect((await searchTopics('where')).items).toEqual([])
    expect((await searchTopics('trip again')).items).toMatchObject([{ snippet: 'As in Trip again' }])
    write(id, ['It is so [cite:3f-1][cite:3f-2].'], 9)
    expect((await searchTopics('3f')).items).toEqual([])
    expect((await searchTopics('so')).items).toMatchObject([{ snippet: 'It is so.' }])
  })

  it('can be narrowed to a topic and a time', async () => {
    const [a, b] = [await createTopic('a'), await createTopic('b')]
    write(a.id, ['word', 'word'])
    write(b.id, ['word'], 5)
    expect(await searchAllPages('word', 1, { topicId: a.id })).toEqual(['000001-0', '000000-0'])
    const createdAtFrom = new Date(2 * 60_000).toISOString()
    expect(await searchAllPages('word', 1, { createdAtFrom })).toEqual(['000005-0', '000001-0'])
  })

  it('goes on where it stopped at its limit', async () => {
    const { id } = await createTopic('')
    write(id, ['ok', ...Array.from({ length: 300 }, () => 'no')])
    const first = await searchWithCursor(dbOf(), topicMessages(), { q: 'ok', maxCandidates: 1 })
    expect(first).toEqual({ items: [], nextCursor: expect.any(String) })
    expect(
      await searchWithCursor(dbOf(), topicMessages(), { q: 'ok', cursor: first.nextCursor }),
    ).toMatchObject({
      items: [{ messageId: '000000-0', snippet: 'ok' }],
    })
  })

  it('finds what was copied and changed before the index knows of it, and loses nothing afterwards', async () => {
    const say = async (topicId: string, text: string): Promise<string> => {
      const body = { role: 'user', data: { parts: [{ type: 'text', text }] } }
      const message: { id: string } = await api.post(`/topics/${topicId}/messages`, { body })
      return message.id
    }
    const source = await createTopic('source')
    await say(source.id, 'first')
    const nodeId = await say(source.id, 'second')
    const copy: Topic = await api.post(`/topics/${source.id}/duplicate`, { body: { nodeId } })
    await api.delete(`/topics/${source.id}`)
    const data = { parts: [{ type: 'text', text: 'changed' }] }
    await api.patch(`/messages/${copy.activeNodeId}`, { body: { data } })
    // So many newer ones that the index is asked.
    const later = Math.ceil(Date.now() / 60_000) + 1
    write(copy.id, Array(2500).fill('nothing'), later)

    const count = async (q: string) => (await searchTopics(q)).items.length
    const counts = () => Promise.all(['first', 'second', 'changed'].map(count))
    expect(await counts()).toEqual([1, 0, 1])
    await new Upkeep(dbOf()).run()
    expect(await counts()).toEqual([1, 0, 1])
    dbOf().run(sql`INSERT INTO message_fts(message_fts, rank) VALUES ('integrity-check', 1)`)
  })

  it('also looks through the sessions of agents, with pages of their own', async () => {
    const db = dbOf()
    const orderKey = 'a0'
    db.insert(agentWorkspaceTable).values({ id: 'w', name: 'w', path: '/w', type: 'user', orderKey }).run()
    db.insert(agentSessionTable).values({ id: 's', name: 'Work', workspaceId: 'w', orderKey }).run()
    const data = { parts: [{ type: 'text' as const, text: 'word' }] }
    db.insert(agentSessionMessageTable)
      .values({ sessionId: 's', role: 'assistant', status: 'success', data })
      .run()
    write((await createTopic('')).id, ['word'])
    expect(await api.get('/search/messages', { query: { q: 'word' } })).toMatchObject({
      groups: [
        { sourceType: 'topic-message', items: [{ sourceType: 'topic' }] },
        { sourceType: 'session-message', items: [{ sourceType: 'session', sessionName: 'Work' }] },
      ],
    })
    const query = { q: 'word', cursors: { 'session-message': 'nonsense' } }
    await expect(api.get('/search/messages', { query })).rejects.toMatchObject({
      code: 'VALIDATION_ERROR',
      details: { fieldErrors: { 'cursors.session-message': [expect.any(String)] } },
    })
  })
})

describe('the search for names', () => {
  it('asks the service of each type and says which one failed', async () => {
    const { id: topicId } = await createTopic('Größe')
    const ask = (query: Record<string, unknown>): Promise<EntitySearchResult> =>
      api.get('/search/entities', { query })
    expect(await ask({ q: 'GRÖ', types: ['topic', 'assistant'] })).toEqual({
      query: 'GRÖ',
      groups: [
        { type: 'assistant', items: [] },
        { type: 'topic', items: [expect.objectContaining({ title: 'Größe', target: { topicId } })] },
      ],
    })
    vi.spyOn(knowledgeBaseService, 'search').mockImplementation(() => {
      throw new Error('gone')
    })
    await expect(ask({ q: '' })).rejects.toThrow('entity search type knowledge-base')
  })
})

it.each([
  ['  deep "Neural Net" \'last one', ['deep', 'neural net', 'last one']],
  ['don\'t say"so"', ["don't", 'say"so"']],
  [' "" \' ', []],
])('reads the terms of %s', (keywords, terms) => {
  expect(splitKeywordsToTerms(keywords)).toEqual(terms)
})

it('shows where the rare words of a search stand, not where its small ones do', () => {
  const common = 'The bus in Dunmore was late in May and in June, as in all the years before. '.repeat(3)
  const text = `In short: yes.\n${common}The car park in Westbay is full. ${common}`
  const snippet = buildSnippet(text, ['car', 'park', 'in', 'westbay'].map(toPattern))
  expect(snippet).toMatch(/^\.\.\..{0,24}The car park in Westbay is full\..{0,24}\.\.\.$/)
})

it('shortens long lines to what was searched', () => {
  const words = (length: number) => 'lorem ipsum '.repeat(Math.ceil(length / 12)).slice(0, length)
  const shorten = (line: string, ...terms: string[]) => buildLineSnippet(line, terms.map(toPattern))
  expect(shorten(words(160), 'x')).toBe(words(160))
  expect(shorten(words(161), 'x')).toBe(`${words(160)}...`)
  const ends = `First${words(300)}last`
  expect(shorten(ends, 'first', 'LAST')).toBe(`${ends.slice(0, 29)} ... ${ends.slice(-28)}`)
  const middle = `${words(200)}word${words(200)}`
  expect(shorten(middle, 'word')).toBe(`...${middle.slice(176, 228)}...`)
  const many = Array.from({ length: 5 }, () => `word${words(100)}`).join('')
  expect(shorten(many, 'word')).toMatch(/^word.* \.\.\. .*word.* \.\.\. .*word.*\.{6}$/)
  expect(shorten(`${'🙂'.repeat(100)}word${'🙂'.repeat(100)}`, 'word').isWellFormed()).toBe(true)
})
