import { mainProcess } from '@renderer/services/testing'

import type { StreamAcknowledgement } from '@shared/ipc/aiStream'
import { beforeEach, expect, it, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'

import { toast } from '@renderer/components/kit'

import { useConversationRuntime } from './useConversationRuntime'

const reserved = [{ id: 'q' }] as never
const started: StreamAcknowledgement = { mode: 'started', reservedMessages: reserved }
const refused: StreamAcknowledgement = { mode: 'blocked', reason: 'paused' }

const open = vi.fn((_request: unknown): unknown => started)
mainProcess.answer('ai.stream.open', open)
const historyAdapter = {
  seedReservedMessages: vi.fn(() => Promise.resolve()),
  rollback: vi.fn(() => Promise.resolve()),
}
const shownError = vi.spyOn(toast, 'error')

beforeEach(() => void vi.clearAllMocks())

it.each<[string, () => void, { outcome: unknown; seeded?: number; rolledBack?: number; errors?: number }]>([
  ['that begins', () => {}, { outcome: started, seeded: 1 }],
  [
    'whose messages can not be shown at once, and that runs all the same',
    () => historyAdapter.seedReservedMessages.mockRejectedValueOnce(new Error('no list')),
    { outcome: started, seeded: 1 },
  ],
  ['that is refused', () => open.mockReturnValueOnce(refused), { outcome: refused, errors: 1 }],
  [
    'that fails, and whose traces can not be removed',
    () => {
      open.mockImplementationOnce(() => Promise.reject(new Error('no model')))
      historyAdapter.rollback.mockRejectedValueOnce(new Error('no list'))
    },
    { outcome: expect.objectContaining({ message: 'no model' }), rolledBack: 1 },
  ],
])('sends a turn %s', async (_name, prepare, { outcome, seeded = 0, rolledBack = 0, errors = 0 }) => {
  prepare()
  const { result } = await renderHook(() => useConversationRuntime('t', historyAdapter))
  expect(await result.current.send({ text: 'Hello' }).catch((error: unknown) => error)).toEqual(outcome)
  expect(open).toHaveBeenCalledExactlyOnceWith({
    topicId: 't',
    trigger: 'submit-message',
    userMessageParts: [{ type: 'text', text: 'Hello' }],
  })
  expect(historyAdapter.seedReservedMessages.mock.calls).toEqual(Array(seeded).fill([reserved]))
  expect(historyAdapter.rollback).toHaveBeenCalledTimes(rolledBack)
  expect(shownError).toHaveBeenCalledTimes(errors)
})
