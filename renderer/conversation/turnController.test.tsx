import { mainProcess } from '@renderer/services/testing'

import type { StreamAcknowledgement } from '@shared/ipc/aiStream'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'

import { toast } from '@renderer/components/kit'

import type { StreamRequest } from './stream/StreamDispatchService'

import { useConversationTurnController } from './useConversationTurnController'

const reserved = [{ id: 'q' }] as never
const started: StreamAcknowledgement = { mode: 'started', reservedMessages: reserved }

const sent = vi.fn((_request: StreamRequest): unknown => started)
mainProcess.answer('ai.stream.open', sent)
const historyAdapter = {
  seedReservedMessages: vi.fn(() => Promise.resolve()),
  rollback: vi.fn(() => Promise.resolve()),
}
const ensureConversation = vi.fn((topicId: string): Promise<string | undefined> => Promise.resolve(topicId))
const shownError = vi.spyOn(toast, 'error')
const refreshMetadata = vi.fn(() => Promise.reject(new Error('not now')))

const renderController = (scopeKey = 't') =>
  renderHook(
    (scope = scopeKey) =>
      useConversationTurnController({
        scopeKey: scope,
        historyAdapter,
        ensureConversation,
        refreshMetadata,
        buildStreamRequest: (_input: string, topicId: string) => ({
          topicId,
          trigger: 'submit-message' as const,
        }),
      }),
    { initialProps: scopeKey },
  )

beforeEach(() => {
  vi.clearAllMocks()
  mainProcess.logged.length = 0
})

describe('a turn', () => {
  it.each<[string, () => void, { outcome?: unknown; phase: string; seeded?: number; rolledBack?: number }]>([
    ['that begins', () => {}, { outcome: started, phase: 'streaming', seeded: 1 }],
    [
      'whose messages can not be shown at once, and that runs all the same',
      () => historyAdapter.seedReservedMessages.mockRejectedValueOnce(new Error('no list')),
      { outcome: started, phase: 'streaming', seeded: 1 },
    ],
    [
      'without a conversation',
      () => ensureConversation.mockResolvedValueOnce(undefined),
      { outcome: undefined, phase: 'draft' },
    ],
    [
      'that is refused',
      () => sent.mockReturnValueOnce({ mode: 'blocked', reason: 'paused' }),
      { outcome: { mode: 'blocked', reason: 'paused' }, phase: 'ready' },
    ],
    [
      'that fails, and whose traces can not be removed',
      () => {
        sent.mockImplementationOnce(() => Promise.reject(new Error('no model')))
        historyAdapter.rollback.mockRejectedValueOnce(new Error('no list'))
      },
      { outcome: expect.objectContaining({ message: 'no model' }), phase: 'draft', rolledBack: 1 },
    ],
  ])('%s', async (_name, prepare, { outcome, phase, seeded = 0, rolledBack = 0 }) => {
    prepare()
    const { result, act } = await renderController()
    await act(async () => {
      expect(await result.current.send('t').catch((error: unknown) => error)).toEqual(outcome)
    })
    expect(result.current).toMatchObject({ phase, layout: phase === 'draft' ? 'draft' : 'docked' })
    expect(historyAdapter.seedReservedMessages).toHaveBeenCalledTimes(seeded)
    expect(historyAdapter.rollback).toHaveBeenCalledTimes(rolledBack)
    expect(sent.mock.calls.length).toBeLessThanOrEqual(1)
    expect(shownError).toHaveBeenCalledTimes(phase === 'ready' ? 1 : 0)
  })

  it('says nothing about the next topic', async () => {
    const { promise, resolve } = Promise.withResolvers<StreamAcknowledgement>()
    sent.mockReturnValueOnce(promise)
    const { result, rerender, act } = await renderController('one')
    let turn: Promise<unknown> | undefined
    await act(() => void (turn = result.current.send('one')))
    await vi.waitFor(() => expect(result.current.phase).toBe('opening'))
    await rerender('two')
    expect(result.current.phase).toBe('draft')
    resolve(started)
    await act(() => turn)
    expect(result.current.phase).toBe('draft')
    expect(historyAdapter.seedReservedMessages).toHaveBeenCalledWith(reserved)
  })
})
