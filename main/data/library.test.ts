import type { CursorPage } from '@shared/data/api/define'
import type { Note } from '@shared/data/note'
import type { Painting } from '@shared/data/painting'
import type { Prompt } from '@shared/data/prompt'
import type { TranslateHistory, TranslateLanguage } from '@shared/data/translate'
import { type TestApi, testApi } from '@tests/support/testApi'
import { beforeEach, describe, expect, it } from 'vitest'

import { fileEntryTable } from './db/schema'

let api: TestApi
beforeEach(async () => {
  api = await testApi()
})

describe('prompts', () => {
  const create = (title: string, content = '…'): Promise<Prompt> =>
    api.post('/prompts', { body: { title, content } })
  const titles = async (search?: string): Promise<string[]> => {
    const prompts: Prompt[] = await api.get('/prompts', { query: { search } })
    return prompts.map((prompt) => prompt.title)
  }

  it('are found by what they say, sign for sign, in any letter case', async () => {
    for (const [title, content] of [['50%'], ['50'], ['Приветствие'], ['x', 'a_b'], ['y', 'axb']]) {
      await create(title!, content)
    }
    expect(await titles('50%')).toEqual(['50%'])
    expect(await titles('A_B')).toEqual(['x'])
    expect(await titles('ПРИВЕТ')).toEqual(['Приветствие'])
  })

  it('are moved together or not at all', async () => {
    const [a, b, c] = [await create('a'), await create('b'), await create('c')]
    const moves = [
      { id: a.id, anchor: { position: 'last' } },
      { id: c.id, anchor: { before: 'nobody' } },
    ]
    await expect(api.patch('/prompts/order:batch', { body: { moves } })).rejects.toMatchObject({
      details: { resource: 'Prompt', id: 'nobody' },
    })
    expect(await titles()).toEqual(['a', 'b', 'c'])
    await api.patch(`/prompts/${c.id}/order`, { body: { before: b.id } })
    expect(await titles()).toEqual(['a', 'c', 'b'])
  })

  it('that are gone can neither be changed nor deleted', async () => {
    const { id } = await create('a')
    expect(await api.patch(`/prompts/${id}`, { body: { content: 'new' } })).toMatchObject({
      title: 'a',
      content: 'new',
    })
    await api.delete(`/prompts/${id}`)
    await expect(api.delete(`/prompts/${id}`)).rejects.toMatchObject({ code: 'NOT_FOUND' })
    await expect(api.patch(`/prompts/${id}`, { body: { title: 'b' } })).rejects.toMatchObject({
      code: 'NOT_FOUND',
    })
  })
})

describe('paintings', () => {
  const create = (id: string, files?: object): Promise<Painting> =>
    api.post('/paintings', { body: { id, providerId: 'p', prompt: id, files } })

  it('keep their files in order and forget those that no longer exist', async () => {
    const entry = (id: string) => ({ id, origin: 'internal' as const, name: id, size: 1 })
    api.app.get('DbService').getDb().insert(fileEntryTable).values(['x', 'y', 'z'].map(entry)).run()
    const painting = await create('a', { output: ['z', 'gone', 'x', 'y', 'x'], input: ['x'] })
    expect(painting.files).toEqual({ output: ['z', 'x', 'y'], input: ['x'] })
    const update = (body: object): Promise<Painting> => api.patch('/paintings/a', { body })
    expect(await update({ prompt: 'new' })).toMatchObject({ prompt: 'new', files: painting.files })
    expect(await update({ files: { output: [], input: [] } })).toMatchObject({
      files: { output: [], input: [] },
    })
  })

  it('are listed newest first, at once or page by page', async () => {
    for (const id of ['a', 'b', 'c']) await create(id)
    const list = (query: object): Promise<CursorPage<Painting> & { total: number }> =>
      api.get('/paintings', { query: { ...query } })
    const all = await list({ providerId: 'p' })
    expect(all).toMatchObject({ total: 3, items: [{ id: 'c' }, { id: 'b' }, { id: 'a' }] })
    expect(all.nextCursor).toBeUndefined()
    const { items, nextCursor: cursor } = await list({ limit: 2 })
    expect([items, (await list({ limit: 2, cursor })).items].flat()).toEqual(all.items)
    expect((await list({ limit: 3 })).nextCursor).toBeUndefined()
  })
})

describe('translations', () => {
  it('know the languages in the order in which they were added', async () => {
    const add = (langCode: string): Promise<TranslateLanguage> =>
      api.post('/translate/languages', { body: { langCode, value: langCode, emoji: '🏳️' } })
    expect(await add('LA')).toMatchObject({ langCode: 'la' })
    await add('eo')
    await expect(add('La')).rejects.toMatchObject({ message: "TranslateLanguage 'la' already exists" })
    await expect(add('klingon')).rejects.toMatchObject({ code: 'VALIDATION_ERROR' })
    expect(await api.patch('/translate/languages/la', { body: { value: 'Latin' } })).toMatchObject({
      value: 'Latin',
    })
    await expect(api.delete('/translate/languages/LA')).rejects.toMatchObject({ code: 'NOT_FOUND' })
    expect(await api.get('/translate/languages')).toMatchObject([{ langCode: 'la' }, { langCode: 'eo' }])
  })

  it('are found again by either text, starred or not, until all are cleared', async () => {
    const add = (sourceText: string, targetText: string): Promise<TranslateHistory> =>
      api.post('/translate/histories', { body: { sourceText, targetText, sourceLanguage: null } })
    const first = await add('Мир', 'world')
    for (let i = 0; i < 4; i += 1) await add(`text ${i}`, 'МИРНЫЙ')
    await api.patch(`/translate/histories/${first.id}`, { body: { star: true } })
    const list = (query: object): Promise<CursorPage<TranslateHistory> & { total: number }> =>
      api.get('/translate/histories', { query: { ...query } })
    const pages = [await list({ search: 'мир', limit: 3 })]
    pages.push(await list({ search: 'мир', limit: 3, cursor: pages[0]!.nextCursor }))
    expect(pages).toMatchObject([{ total: 5 }, { total: 5 }])
    expect(pages[1]!.nextCursor).toBeUndefined()
    expect(new Set(pages.flatMap((page) => page.items.map((item) => item.id))).size).toBe(5)
    expect(await list({ star: true })).toMatchObject({ total: 1, items: [{ id: first.id, star: true }] })
    await api.delete('/translate/histories')
    expect(await list({})).toEqual({ items: [], total: 0 })
  })
})

it('notes keep their marks when a folder moves, and lose them with it', async () => {
  const rootPath = '/notes'
  const mark = (path: string, body: object) => api.patch('/notes', { body: { rootPath, path, ...body } })
  const marked = async () => {
    const notes: Note[] = await api.get('/notes', { query: { rootPath } })
    return notes.map((note) => `${note.path}${note.isStarred ? '*' : ''}${note.isExpanded ? '+' : ''}`)
  }
  await mark('/notes/a', { isExpanded: true })
  await mark('/notes/a/1.md', { isStarred: true })
  await mark('/notes/a b.md', { isStarred: true })
  await mark('/notes/c/1.md', {})
  await mark('/notes/a', { isStarred: false })
  const move = { rootPath, fromPath: '/notes/a', toPath: '/notes/c', recursive: true }
  await api.patch('/notes/path', { body: move })
  expect(await marked()).toEqual(['/notes/a b.md*', '/notes/c+', '/notes/c/1.md*'])
  await api.delete('/notes', { query: { rootPath, path: '/notes/c', recursive: true } })
  await api.delete('/notes', { query: { rootPath, path: '/notes/unknown' } })
  expect(await marked()).toEqual(['/notes/a b.md*'])
})
