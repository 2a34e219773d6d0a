import { mainProcess } from '@renderer/services/testing'

import type { KnowledgeItem, ListedKnowledgeBase } from '@shared/data/knowledge'
import { describe, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'

import { toast } from '@renderer/components/kit'
import { renderPage } from '@renderer/shell/testing'

import {
  buildKnowledgeRagConfigPatch,
  createKnowledgeRagConfigFormValues,
  getKnowledgeRagConfigFormState,
  resolveEmbeddingModelChangeRoute,
} from './config/ragConfig'
import { KnowledgePage } from './KnowledgePage'
import { buildKnowledgeBaseGroupSections } from './navigator/baseSections'
import { toUrlInputs } from './sources/sourceInputs'

const base: ListedKnowledgeBase = {
  id: 'b',
  name: 'Village',
  groupId: null,
  status: 'completed',
  error: null,
  embeddingModelId: null,
  dimensions: null,
  rerankModelId: null,
  fileProcessorId: null,
  chunkSize: 1000,
  chunkOverlap: 200,
  chunkStrategy: 'structured',
  chunkSeparator: '\\n\\n',
  createdAt: '2026-01-01T00:00:00.000Z',
  updatedAt: '2026-01-01T00:00:00.000Z',
  itemCount: 1,
}
const item = (id: string, more: Partial<KnowledgeItem> = {}) =>
  ({
    id,
    baseId: 'b',
    groupId: null,
    type: 'file',
    data: { source: `/home/${id}`, relativePath: id },
    status: 'completed',
    error: null,
    createdAt: base.createdAt,
    updatedAt: base.updatedAt,
    ...more,
  }) as KnowledgeItem

const broken = { ...base, id: 'broken', name: 'Broken', status: 'failed', error: 'The index is damaged' }
const items = [
  item('recipes', { type: 'directory' }),
  item('scan.pdf', { status: 'failed', error: 'scan.pdf: No text found.' }),
  item('plan.md'),
]
mainProcess.serve('GET', '/knowledge-bases', () => ({ items: [base, broken], total: 2, page: 1 }))
mainProcess.serve('GET', '/groups', () => [])
mainProcess.serve('GET', '/knowledge-bases/b/items', () => ({ items, total: items.length }))
mainProcess.serve('GET', '/knowledge-bases/broken/items', () => ({ items: [], total: 0 }))

const add = async (type: string) => {
  await page.getByRole('button', { name: 'Add', exact: true }).click()
  await page.getByRole('menuitem', { name: type, exact: true }).click()
}

it('asks what to do with a page that the base holds, and keeps what was typed when nobody answers', async () => {
  const asked: unknown[] = []
  mainProcess.answer<{ conflictStrategy: string }>('knowledge.add_items', ({ conflictStrategy }) => {
    asked.push(conflictStrategy)
    return conflictStrategy === 'detect'
      ? { status: 'conflicts', conflicts: [{ type: 'url', title: 'Harbour' }] }
      : { status: 'added' }
  })
  await renderPage(KnowledgePage, { url: '/app/knowledge' })
  await add('Web page')
  const field = page.getByRole('textbox')
  await field.fill('example.com/harbour')
  await userEvent.keyboard('{Enter}')
  const question = page.getByRole('dialog', { name: 'Already there' })
  await expect.element(question.getByText('Harbour')).toBeVisible()
  await question.getByRole('button', { name: 'Cancel' }).click()
  await expect.element(field).toHaveValue('example.com/harbour')
  await userEvent.keyboard('{Enter}')
  await page.getByRole('button', { name: 'Replace' }).click()
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  expect(asked).toEqual(['detect', 'detect', 'replace'])
})

it('says why an item failed, and indexes all that failed anew', async () => {
  const reindexed = vi.fn()
  mainProcess.answer('knowledge.reindex_items', reindexed)
  await renderPage(KnowledgePage, { url: '/app/knowledge' })
  await expect.element(page.getByText('No text found.', { exact: true })).toBeVisible()
  await page.getByRole('button', { name: 'Try failed ones again' }).click()
  await vi.waitFor(() =>
    expect(reindexed).toHaveBeenCalledExactlyOnceWith({ baseId: 'b', itemIds: ['scan.pdf'] }),
  )
})

it('says that a folder is gone, and leaves what is indexed of it', async () => {
  window.api.file = { get: () => Promise.resolve(null) } as unknown as typeof window.api.file
  const told = vi.spyOn(toast, 'info')
  const reindexed = vi.fn()
  mainProcess.answer('knowledge.reindex_items', reindexed)
  await renderPage(KnowledgePage, { url: '/app/knowledge' })
  await page.getByText('recipes', { exact: true }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Read again' }).click()
  await vi.waitFor(() => expect(told).toHaveBeenCalledExactlyOnceWith(expect.stringContaining('is gone')))
  expect(reindexed).not.toHaveBeenCalled()
})

it('offers a failed base nothing but to be restored', async () => {
  await renderPage(KnowledgePage, { url: '/app/knowledge?base=broken' })
  await expect.element(page.getByText('The index is damaged')).toBeVisible()
  expect(page.getByRole('button', { name: /^(Add|Test search|Settings)$/ }).elements()).toEqual([])
  await page.getByRole('button', { name: 'Rebuild' }).click()
  await expect.element(page.getByRole('textbox', { name: 'Name' })).toHaveValue('Broken 2')
})

describe('the settings of a base', () => {
  const initial = createKnowledgeRagConfigFormValues(base)
  it.each([
    [{ chunkSize: '0' }, { chunkSize: 'knowledge.rag.chunk_size_invalid' }],
    [{ chunkOverlap: 'abc' }, { chunkOverlap: 'knowledge.rag.chunk_overlap_invalid' }],
    [{ chunkOverlap: '1000' }, { chunkOverlap: 'knowledge.rag.chunk_overlap_must_be_smaller' }],
    [
      { chunkStrategy: 'delimiter', chunkSeparator: '' } as const,
      { chunkSeparator: 'knowledge.rag.chunk_separator_required' },
    ],
    [{ chunkSize: '' }, {}],
    [{}, {}],
  ])('can not be saved with %j', (change, faults) => {
    const state = getKnowledgeRagConfigFormState(initial, { ...initial, ...change })
    expect(state).toMatchObject({ faults, canSave: false })
  })

  it('store only what has changed, and another embedding model by its own way', () => {
    const values = { ...initial, threshold: 0.5, chunkSize: '1.500', embeddingModelId: 'a::b' }
    expect(getKnowledgeRagConfigFormState(initial, values).canSave).toBe(true)
    expect(buildKnowledgeRagConfigPatch(initial, values)).toEqual({ threshold: 0.5, chunkSize: 1500 })
    const routes = [resolveEmbeddingModelChangeRoute(0, 'a::b'), resolveEmbeddingModelChangeRoute(3, null)]
    expect([...routes, resolveEmbeddingModelChangeRoute(3, 'a::b')]).toEqual([
      'update',
      'enable-in-place',
      'restore',
    ])
  })
})

it('puts bases below their groups, also one whose group is gone', () => {
  const named = (name: string, groupId: string | null) => ({ name, groupId })
  const all = [named('Law', 'gone'), named('Garden', null), named('Lawn', 'work')]
  const sections = (search?: string) =>
    buildKnowledgeBaseGroupSections(all, [{ id: 'work' }, { id: 'empty' }], search).map(
      ({ groupId, items: [first] }) => [groupId, first?.name],
    )
  expect(sections()).toEqual([
    [null, 'Garden'],
    ['work', 'Lawn'],
    ['empty', undefined],
    ['gone', 'Law'],
  ])
  expect(sections(' LAW ')).toEqual([
    ['work', 'Lawn'],
    ['gone', 'Law'],
  ])
})

it.each([
  ['example.com/a  http://localhost:80/', ['https://example.com/a', 'http://localhost/']],
  ['https：//a.example/x，http://b.example/', ['https://a.example/x', 'http://b.example/']],
  ['ftp://example.com', undefined],
  ['words', undefined],
  ['  ', undefined],
])('reads the addresses of "%s"', (text, urls) => {
  expect(toUrlInputs(text)?.map(({ data }) => data.source)).toEqual(urls)
})
