import { expect, it } from 'vitest'

import { getMessageListItemModelName, toMessageListItem, type UiMessage } from './messageListItem'

const place = { assistantId: 'a', topicId: 't' }
const snapshotOf = (id: string, name = id) => ({ model: { id, name, provider: 'p' } })
const answer = (id: string, metadata: UiMessage['metadata']) =>
  toMessageListItem({ id, role: 'assistant', parts: [], metadata }, place)

it('makes list items of whatever is known of a message', () => {
  expect(answer('1', undefined)).toEqual({
    id: '1',
    role: 'assistant',
    ...place,
    parentId: null,
    createdAt: '',
    status: 'pending',
  })
  expect(answer('1', { messageSnapshot: snapshotOf('m'), totalTokens: 7 })).toMatchObject({
    modelId: 'p::m',
    stats: { totalTokens: 7 },
  })
  expect(answer('1', { modelId: 'p::a/b' }).model).toEqual({
    id: 'a/b',
    name: 'a/b',
    provider: 'p',
    group: '',
  })
  expect(getMessageListItemModelName(answer('1', { modelId: 'old-name' }))).toBe('old-name')
  // No model of today has such an id, and the message must still be shown.
  expect(answer('1', { messageSnapshot: snapshotOf('what?') })).toMatchObject({ modelId: undefined })

  const question: UiMessage = { id: '2', role: 'user', parts: [{ type: 'data-clear', data: {} }] }
  expect(toMessageListItem({ ...question, metadata: { status: 'pending' } }, place)).toMatchObject({
    status: 'success',
    isContextBoundary: true,
  })
})
