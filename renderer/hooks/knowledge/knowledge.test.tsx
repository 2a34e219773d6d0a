import { mainProcess } from '@renderer/services/testing'

import type { IpcRoute } from '@shared/ipc'
import { beforeEach, expect, it, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'

import { useQuery } from '../dataApi'
import { useCreateKnowledgeBase, useDeleteKnowledgeBase, useRestoreKnowledgeBase } from '.'

const answer = (route: string, handler: (input: unknown) => unknown) =>
  mainProcess.answer(route as IpcRoute, handler)

beforeEach(() => {
  mainProcess.requests.length = 0
  mainProcess.serve('GET', '/assistants', () => ({ items: [], total: 0, page: 1 }))
})

it('creates a base from what is filled in, and refuses one without a name before anything starts', async () => {
  const created = vi.fn(() => ({ id: 'b' }))
  answer('knowledge.create_base', created)
  const { result } = await renderHook(useCreateKnowledgeBase)
  await result.current.createBase({ name: ' Notes ', embeddingModelId: ' ', dimensions: 3 })
  expect(created).toHaveBeenCalledExactlyOnceWith({ base: { name: 'Notes' } })
  await expect(result.current.createBase({ name: '  ' })).rejects.toThrow('Knowledge base name is required')
  expect(result.current).toMatchObject({ isCreating: false, createError: undefined })
})

it.each([
  ['m', null, 'together'],
  [' ', 5, 'together'],
  ['m', 1.5, 'received "1.5"'],
  [' ', null, undefined],
])(
  'restores with the model "%s" and %s dimensions or says why not',
  async (embeddingModelId, dimensions, refusal) => {
    const restored = vi.fn(() => ({ base: { id: 'new' }, skippedMissingSourceCount: 0 }))
    answer('knowledge.restore_base', restored)
    const { result } = await renderHook(useRestoreKnowledgeBase)
    const input = { sourceBaseId: 'old', name: 'Copy', embeddingModelId, dimensions }
    if (refusal) {
      await expect(result.current.restoreBase(input)).rejects.toThrow(refusal)
      return
    }
    await result.current.restoreBase(input)
    expect(restored).toHaveBeenCalledExactlyOnceWith({ ...input, embeddingModelId: null })
  },
)

it('reads what refers to a base again, also when deleting it failed', async () => {
  answer('knowledge.delete_base', () => Promise.reject(new Error('locked')))
  const { result } = await renderHook(() => {
    useQuery('/assistants')
    return useDeleteKnowledgeBase()
  })
  const reads = () => mainProcess.requests.filter(({ path }) => path === '/assistants').length
  await vi.waitFor(() => expect(reads()).toBe(1))
  await expect(result.current.deleteBase('b')).rejects.toThrow('locked')
  await vi.waitFor(() => expect(result.current.deleteError?.message).toContain('locked'))
  expect(reads()).toBe(2)
})
