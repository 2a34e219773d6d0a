import type { Group } from '@shared/data/group'
import type { Pin } from '@shared/data/pin'
import type { Tag } from '@shared/data/tag'
import { type TestApi, testApi } from '@tests/support/testApi'
import { beforeEach, describe, expect, it } from 'vitest'

import { decodePinnedListCursor, FIRST_PAGE_CURSOR } from './pin/pinnedList'
import { tagService } from './tag/TagService'

let api: TestApi
beforeEach(async () => {
  api = await testApi()
})

const uuid = (digit: number) => `00000000-0000-4000-8000-00000000000${digit}`

describe('pins', () => {
  const pin = (entityType: string, entityId: string): Promise<Pin> =>
    api.post('/pins', { body: { entityType, entityId } })

  it('stay where they are when an entity is pinned again', async () => {
    const [first] = [await pin('topic', uuid(1)), await pin('topic', uuid(2))]
    expect(await pin('topic', uuid(1))).toEqual(first)
  })

  it('are never moved across entity types', async () => {
    const pins = [await pin('topic', uuid(1)), await pin('topic', uuid(2)), await pin('model', 'p::a/b')]
    const moves = [pins[1]!, pins[2]!].map(({ id }) => ({ id, anchor: { position: 'first' } }))
    await expect(api.patch('/pins/order:batch', { body: { moves } })).rejects.toMatchObject({
      code: 'VALIDATION_ERROR',
      message: expect.stringContaining('batch spans multiple scopes'),
    })
    expect(await api.get('/pins', { query: { entityType: 'topic' } })).toEqual(pins.slice(0, 2))
  })
})

it('groups are renamed, moved and deleted by their own', async () => {
  const create = (name: string): Promise<Group> =>
    api.post('/groups', { body: { entityType: 'assistant', name } })
  const [a, b] = [await create(' a '), await create('b')]
  await api.patch(`/groups/${b.id}/order`, { body: { before: a.id } })
  await api.patch(`/groups/${a.id}`, { body: { name: 'A' } })
  const names = async () => {
    const groups: Group[] = await api.get('/groups', { query: { entityType: 'assistant' } })
    return groups.map((group) => group.name)
  }
  expect(await names()).toEqual(['b', 'A'])
  await api.delete(`/groups/${b.id}`)
  await expect(api.patch(`/groups/${b.id}`, { body: {} })).rejects.toMatchObject({ code: 'NOT_FOUND' })
  expect(await names()).toEqual(['A'])
})

describe('tags', () => {
  const create = (name: string): Promise<Tag> => api.post('/tags', { body: { name } })

  it('have names of their own', async () => {
    const [, b] = [await create('a'), await create('b')]
    const conflict = { code: 'CONFLICT', message: "Tag with name 'a' already exists" }
    await expect(create('a')).rejects.toMatchObject(conflict)
    await expect(api.patch(`/tags/${b.id}`, { body: { name: 'a' } })).rejects.toMatchObject(conflict)
  })

  it('of an entity become what they are set to, or stay as they were', async () => {
    const [a, b, c] = [await create('a'), await create('b'), await create('c')]
    const path = '/entity-tags/model/p::org/model'
    const set = (tagIds: string[]) => api.put(path, { body: { tagIds } })
    const read = () => tagService.getTagIdsByEntities('model', ['p::org/model']).get('p::org/model')
    await set([c.id, b.id])
    await set([a.id, a.id, b.id])
    expect(read()).toEqual([b.id, a.id])
    await expect(set([c.id, 'x', 'y'])).rejects.toMatchObject({ details: { resource: 'Tag', id: 'x, y' } })
    expect(read()).toEqual([b.id, a.id])

    const entity = { entityType: 'topic', entityId: uuid(1) }
    await api.put(`/tags/${a.id}/entities`, { body: { entities: [entity, entity] } })
    expect(read()).toEqual([b.id])
    expect(await api.get(`/entity-tags/topic/${uuid(1)}`)).toEqual([a])
  })
})

it.each([
  ['', FIRST_PAGE_CURSOR],
  ['pin:a0:id', { section: 'pin', orderKey: 'a0', id: 'id' }],
  ['entity:', { section: 'entity', orderKey: null, id: null }],
  ['entity:a0:p::m', { section: 'entity', orderKey: 'a0', id: 'p::m' }],
  ['pin:', FIRST_PAGE_CURSOR],
  ['pin:a0', FIRST_PAGE_CURSOR],
  ['pin::id', FIRST_PAGE_CURSOR],
  ['entity:a0:', FIRST_PAGE_CURSOR],
  ['page:2:x', FIRST_PAGE_CURSOR],
  ['nonsense', FIRST_PAGE_CURSOR],
])('reads the list cursor "%s"', (raw, cursor) => {
  expect(decodePinnedListCursor(raw, 'topic')).toEqual(cursor)
})
